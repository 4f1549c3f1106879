export type {
  NewArrivalFeedItem as ArrivalItem,
  NewArrivalPost as ArrivalPost,
  NewArrivalsFeedData as ArrivalFeedPage,
  NewArrivalsTenantSettings as ArrivalSettings,
} from '../server-api/new-arrivals.ts';

/**
 * All fields are optional, so an empty object is a valid filter.
 */
export interface ArrivalFeedFilter {
  readonly cursor?: string;
  readonly limit?: number;
  readonly daysAgo?: number;
  readonly marketplace?: string;
  readonly category?: string;
}

/**
 * Only the title and the images are required.
 */
export interface ArrivalBody {
  readonly title: string;
  readonly description?: string;
  readonly marketplace?: string;
  readonly category?: string;
  readonly shopAddress?: string;
  readonly clientRequestId?: string;
  /** 1 to 3 uploaded images. */
  readonly mediaAssetIds: readonly string[];
}

export interface ArrivalInput {
  /** The id of the post to change; absent for a new one. */
  readonly id?: string;
  /**
   * Not a partial type: a change to an existing post must carry the title and images too, not just
   * the altered fields.
   */
  readonly body: ArrivalBody;
}
