import { AppSyncApi, type V2Client } from '@marwinto/client-core/server';
import type { SyncTransport } from '../../worker/messages.ts';
import type { JsonRequest } from '../http/index.ts';
import { SessionChangedError } from '../services/index.ts';

export interface SyncTransportOptions {
  readonly requestJson: (request: JsonRequest) => Promise<unknown>;
  readonly v2Client: V2Client;
  readonly deviceId: string;
  /** Whether the user and the shop are still those that the run is for. */
  readonly isCurrent: () => boolean;
}

/**
 * The worker's requests to the server during one run. They carry the present login, so none may leave after a change of
 * the user or shop: the sales of one shop would be pushed into the next.
 */
export function createSyncTransport({
  requestJson,
  v2Client,
  deviceId,
  isCurrent,
}: SyncTransportOptions): SyncTransport {
  async function whileCurrent<Answer>(send: () => Promise<Answer>): Promise<Answer> {
    if (!isCurrent()) throw new SessionChangedError();
    try {
      return await send();
    } catch (error) {
      throw isCurrent() ? error : new SessionChangedError();
    }
  }

  const api = new AppSyncApi(
    (url, data, options) => whileCurrent(() => requestJson({ url, method: 'POST', data, ...options })),
    { getDeviceId: () => deviceId },
  );
  return {
    pull: (request, signal) => api.pull(request, signal),
    push: (request, signal) => api.push(request, signal),
    conflictArchive: (request, signal) => api.conflictArchive(request, signal),
    v2Command: (name, input, options) => whileCurrent(() => v2Client.command(name, input as never, options)),
  };
}
