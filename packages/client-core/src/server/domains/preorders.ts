/*
 * Reads and changes preorders through one V2Client. The shop id travels in the options of each
 * call, beside the signal, and not in the input. Paging works by cursor, and cancel and save drop
 * the server's answer, so a caller who needs the new state has to read it again.
 */
import type {
  PreorderDetail,
  PreorderListPage,
  PreorderPickup,
  V2EndpointInput,
  V2EndpointOutput,
} from '@marwinto/shared/server-api';
import type { V2Client, V2CommandOptions } from '../command-client.ts';

const PAGE_SIZE = 50;

/** Customer preorders, always of the shop that the caller names: he may have switched shops since. */
export class AppPreorderApi {
  private readonly client: V2Client;

  constructor(client: V2Client) {
    this.client = client;
  }

  async fetchCount(shopId: string, signal?: AbortSignal): Promise<number> {
    return (await this.client.query('preorder.count', {}, { shopId, signal })).count;
  }

  list(
    shopId: string,
    { cursor, includeCompleted }: { readonly cursor?: string; readonly includeCompleted?: boolean } = {},
    signal?: AbortSignal,
  ): Promise<PreorderListPage> {
    // The cursor is tested for being non-empty, but includeCompleted for being given, because
    // false is an answer of its own. With an empty cursor and includeCompleted false, the input is
    // { limit: 50, includeCompleted: false }.
    const input = {
      limit: PAGE_SIZE,
      ...(cursor && { cursor }),
      ...(includeCompleted !== undefined && { includeCompleted }),
    };
    return this.client.query('preorder.list', input, { shopId, signal });
  }

  getDetail(shopId: string, requestId: string, signal?: AbortSignal): Promise<PreorderDetail> {
    return this.client.query('preorder.get', { requestId }, { shopId, signal });
  }

  pickup(shopId: string, requestId: string, signal?: AbortSignal): Promise<PreorderPickup> {
    return this.client.command('preorder.pickup', { requestId }, { shopId, signal });
  }

  async cancel(shopId: string, requestId: string, signal?: AbortSignal): Promise<void> {
    await this.client.command('preorder.cancel', { requestId }, { shopId, signal });
  }

  async save(shopId: string, body: V2EndpointInput<'preorder.save'>, signal?: AbortSignal): Promise<void> {
    await this.client.command('preorder.save', body, { shopId, signal });
  }

  /** Needs the caller's key: only a repeat under the same key is sure not to sell twice. */
  checkout(
    shopId: string,
    input: V2EndpointInput<'preorder.checkout'>,
    options: Pick<V2CommandOptions, 'idempotencyKey' | 'signal'> = {},
  ): Promise<V2EndpointOutput<'preorder.checkout'>> {
    // The shop id is spread last, so that no shopId slipped into the options can redirect the
    // sale.
    return this.client.command('preorder.checkout', input, { ...options, shopId });
  }
}
