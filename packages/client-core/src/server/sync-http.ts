/*
 * Sends pull, push and conflict archive requests through a post function supplied by the caller. A
 * request is parsed first, so one that breaks the contract fails before post is called, and the
 * answer is parsed before it is returned. In between, send adds headers for the shop and the
 * device where they are known. The transport itself, with its errors, belongs to the post
 * function.
 */
import {
  API_ENDPOINTS,
  parseSyncConflictArchiveRequest,
  parseSyncConflictArchiveStatus,
  parseSyncPullRequest,
  parseSyncPullResponse,
  parseSyncPushRequest,
  parseSyncPushResponse,
  type SyncChangeSet,
  type SyncConflictArchiveRequest,
  type SyncConflictArchiveStatus,
  type SyncPullRequest,
  type SyncPullResponse,
  type SyncPushResponse,
} from '@marwinto/shared/sync';

export interface SyncPostOptions {
  readonly signal?: AbortSignal | undefined;
  readonly headers?: Readonly<Record<string, string>> | undefined;
}

/** Gives the parsed body of a successful answer, and throws otherwise. */
export type SyncPost = (path: string, body: unknown, options: SyncPostOptions) => Promise<unknown>;

/** Everything that waits on the device, in wire form. */
export interface SyncPushMessage {
  readonly changes: SyncChangeSet;
  readonly schemaVersion: number;
}

export interface AppSyncApiOptions {
  /**
   * May answer at once or with a promise. It is called for each request that is sent, so a device
   * id that becomes known later is used from the next request on. If it fails, the request fails
   * before post is called.
   */
  readonly getDeviceId?: () => string | undefined | Promise<string | undefined>;
}

/** The sync endpoints. Requests and answers are checked against the contract of client and server. */
export class AppSyncApi {
  private readonly post: SyncPost;
  private readonly getDeviceId: AppSyncApiOptions['getDeviceId'];

  constructor(post: SyncPost, { getDeviceId }: AppSyncApiOptions = {}) {
    this.post = post;
    this.getDeviceId = getDeviceId;
  }

  async pull(request: SyncPullRequest, signal?: AbortSignal): Promise<SyncPullResponse> {
    // The flag stands after the spread so that it wins over the caller's value: false goes in and
    // true is sent.
    const body = parseSyncPullRequest({ ...request, supportsAutoReceiptCancellation: true });
    return parseSyncPullResponse(await this.send(API_ENDPOINTS.SYNC.PULL, body, signal));
  }

  async push(request: SyncPushMessage, signal?: AbortSignal, shopId?: string): Promise<SyncPushResponse> {
    const body = parseSyncPushRequest(request);
    return parseSyncPushResponse(await this.send(API_ENDPOINTS.SYNC.PUSH, body, signal, shopId));
  }

  async conflictArchive(
    request: SyncConflictArchiveRequest,
    signal?: AbortSignal,
  ): Promise<SyncConflictArchiveStatus> {
    const body = parseSyncConflictArchiveRequest(request);
    return parseSyncConflictArchiveStatus(await this.send(API_ENDPOINTS.SYNC.CONFLICT_ARCHIVE, body, signal));
  }

  private async send(path: string, body: unknown, signal?: AbortSignal, shopId?: string): Promise<unknown> {
    const headers = await this.extraHeaders(shopId);
    // Without extra headers the property is left out altogether, since spreading undefined adds
    // nothing.
    return await this.post(path, body, { signal, ...(headers && { headers }) });
  }

  private async extraHeaders(shopId?: string): Promise<Record<string, string> | undefined> {
    const deviceId = (await this.getDeviceId?.())?.trim();
    // Empty text counts as absent for both values. A device id of '  ' is trimmed to '' and,
    // without a shop, leaves no headers.
    if (!shopId && !deviceId) return undefined;
    return { ...(shopId && { 'x-shop-id': shopId }), ...(deviceId && { 'x-device-id': deviceId }) };
  }
}
