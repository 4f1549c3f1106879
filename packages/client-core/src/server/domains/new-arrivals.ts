/*
 * Reads the feed of new arrivals page by page and manages the tenant's own posts and the settings
 * of this section. Reads go out as queries and changes as commands, all through one V2Client. The
 * two feed methods share a private reader that logs a failure before passing it on, while the
 * other methods let errors through untouched.
 */
import {
  defaultGenerateRequestId,
  type MediaAssetDto,
  type SettingsPatch,
  type SettingsValue,
  type V2EndpointInput,
  type V2EndpointOutput,
} from '@marwinto/shared/server-api';
import { createLogger } from '../../diagnostics/index.ts';
import type { V2Client } from '../command-client.ts';

export type NewArrivalsFeedPage = V2EndpointOutput<'newArrivals.getFeed'>;
export type NewArrivalPostInput = V2EndpointInput<'newArrivals.createPost'>;
/**
 * Readonly and all optional: a filter that is left out does not narrow the feed request.
 */
export type NewArrivalsFeedFilters = Partial<
  Readonly<Pick<V2EndpointInput<'newArrivals.getFeed'>, 'daysAgo' | 'marketplace' | 'category'>>
>;

const PAGE_SIZE = 20;
const log = createLogger('NewArrivalsApiClient');

/** The new arrivals of peer shops, and the tenant's own posts among them. */
export class AppNewArrivalsApi {
  private readonly client: V2Client;

  constructor(client: V2Client) {
    this.client = client;
  }

  getFeed(
    cursor?: string,
    { daysAgo, marketplace, category }: NewArrivalsFeedFilters = {},
  ): Promise<NewArrivalsFeedPage> {
    // Spreading a falsy value adds nothing, so an empty cursor, an empty text or a daysAgo of 0 is
    // not sent at all. For example, getFeed('c', { daysAgo: 7 }) asks with { limit: 20, cursor:
    // 'c', daysAgo: 7 }.
    return this.readFeed('getFeed', {
      limit: PAGE_SIZE,
      ...(cursor && { cursor }),
      ...(daysAgo && { daysAgo }),
      ...(marketplace && { marketplace }),
      ...(category && { category }),
    });
  }

  /**
   * Asks the same endpoint as getFeed, but without cursor or filters, so it can only give the
   * first page.
   */
  getFeedPreview(limit = PAGE_SIZE): Promise<NewArrivalsFeedPage> {
    return this.readFeed('getFeedPreview', { limit });
  }

  getDetail(id: string): Promise<V2EndpointOutput<'newArrivals.getById'>> {
    return this.client.query('newArrivals.getById', { id });
  }

  async getMediaAccessUrl(id: string, assetId: string): Promise<MediaAssetDto> {
    return (await this.client.query('newArrivals.getMediaAccessUrl', { id, assetId })).asset;
  }

  recordView(id: string): Promise<V2EndpointOutput<'newArrivals.recordView'>> {
    return this.client.command('newArrivals.recordView', { id });
  }

  createPost(
    data: NewArrivalPostInput,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<V2EndpointOutput<'newArrivals.createPost'>> {
    return this.client.command('newArrivals.createPost', data, { idempotencyKey });
  }

  getMine(cursor?: string): Promise<V2EndpointOutput<'newArrivals.getMine'>> {
    // Without a cursor, or with an empty one, the request starts at the first page.
    return this.client.query('newArrivals.getMine', { limit: PAGE_SIZE, ...(cursor && { cursor }) });
  }

  updatePost(
    id: string,
    data: NewArrivalPostInput,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<V2EndpointOutput<'newArrivals.updatePost'>> {
    return this.client.command('newArrivals.updatePost', { id, ...data }, { idempotencyKey });
  }

  async deletePost(id: string, idempotencyKey = defaultGenerateRequestId()): Promise<void> {
    await this.client.command('newArrivals.deletePost', { id }, { idempotencyKey });
  }

  getTenantSettings(): Promise<SettingsValue<'new-arrivals'>> {
    return this.client.getSettingsSection('new-arrivals');
  }

  updateTenantSettings(
    patch: SettingsPatch<'new-arrivals'>,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<SettingsValue<'new-arrivals'>> {
    return this.client.patchSettings({ section: 'new-arrivals', patch }, { idempotencyKey });
  }

  private async readFeed(
    operation: string,
    input: V2EndpointInput<'newArrivals.getFeed'>,
  ): Promise<NewArrivalsFeedPage> {
    try {
      // The await has to stay: a bare return of the promise would let a rejection pass by the
      // catch, and nothing would be logged.
      return await this.client.query('newArrivals.getFeed', input);
    } catch (error) {
      // The operation only tells the two callers apart in the log; the endpoint is the same for
      // both.
      log.error(`${operation} failed`, { input, error });
      throw error;
    }
  }
}
