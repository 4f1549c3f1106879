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
  { kind, payload, shopId }: TransportRequest,
  signal: AbortSignal,
): Promise<unknown> {
  if (!isOffered(sync, kind)) throw new Error(`Sync transport missing handler: ${kind}`);
  switch (kind) {
    case 'pull':
    case 'conflictArchive':
      return await sync[kind](payload, signal);
    case 'push':
      return await sync.push(payload, signal, shopId);
    case 'v2Command': {
      const { name, input, idempotencyKey } = payload as CommandPayload;
      return await sync.v2Command(name, input, {
        signal,
        ...(shopId !== undefined && { shopId }),
        ...(idempotencyKey !== undefined && { idempotencyKey }),
      });
    }
  }
}

interface CommandPayload {
  readonly name: string;
  readonly input: unknown;
  readonly idempotencyKey?: string;
}

function isOffered(sync: Partial<SyncTransport>, kind: TransportMethod): sync is SyncTransport {
  return TRANSPORT_METHODS.includes(kind) && sync[kind] !== undefined;
}
