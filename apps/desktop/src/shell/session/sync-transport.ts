import { AppSyncApi, type V2Client, type V2CommandName } from '@marwinto/client-core/server';
import type { SyncConflictArchiveRequest, SyncPullRequest, SyncPushRequest } from '@marwinto/shared/sync';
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
 * The worker's road to the server during one run. Requests take the login of the moment in which they leave, so none
 * may leave once it is another one: the sales of one shop would be pushed into the next.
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
    // What the worker asks for is checked against the contract there.
    pull: (request, signal) => api.pull(request as SyncPullRequest, signal),
    push: (request, signal, shopId) => api.push(request as SyncPushRequest, signal, shopId),
    conflictArchive: (request, signal) => api.conflictArchive(request as SyncConflictArchiveRequest, signal),
    v2Command: (name, input, options) =>
      whileCurrent(() => v2Client.command(name as V2CommandName, input as never, options)),
  };
}
