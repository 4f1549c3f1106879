import {
  type SyncTransport,
  TRANSPORT_METHODS,
  type TransportMethod,
  type TransportRequest,
} from '../../worker/messages.ts';

export function isTransportRequest(message: object): message is TransportRequest {
  return 'kind' in message && TRANSPORT_METHODS.includes(message.kind as TransportMethod);
}

/** Performs one request of the worker with the credentials that only this process has. */
export async function dispatchTransportMessage(
  sync: Partial<SyncTransport>,
  request: TransportRequest,
  signal: AbortSignal,
): Promise<unknown> {
  if (!isOffered(sync, request.kind)) throw new Error(`Sync transport missing handler: ${request.kind}`);
  switch (request.kind) {
    case 'pull':
      return await sync.pull(request.payload, signal);
    case 'push':
      return await sync.push(request.payload, signal);
    case 'conflictArchive':
      return await sync.conflictArchive(request.payload, signal);
    case 'v2Command': {
      const { name, input, idempotencyKey } = request.payload;
      const { shopId } = request;
      return await sync.v2Command(name, input, {
        signal,
        ...(shopId !== undefined && { shopId }),
        ...(idempotencyKey !== undefined && { idempotencyKey }),
      });
    }
  }
}

function isOffered(sync: Partial<SyncTransport>, kind: TransportMethod): sync is SyncTransport {
  return TRANSPORT_METHODS.includes(kind) && sync[kind] !== undefined;
}
