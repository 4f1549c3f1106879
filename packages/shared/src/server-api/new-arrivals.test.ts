/*
 * Checks what the new-arrivals schemas accept, refuse and change: the two list queries, a new post
 * and a feed item.
 */
import { expect, it } from 'vitest';
import {
  newArrivalFeedItemSchema,
  newArrivalsCreatePostSchema,
  newArrivalsFeedQuerySchema,
  newArrivalsMineQuerySchema,
} from './new-arrivals.ts';
import { ID, mediaAsset } from './testing/samples.ts';

// Query values arrive as text, so '100' must become 100. An empty limit is refused, not read as 0
// or as the default of 20. The expected undefined stands for refusal, since a failed `safeParse`
// has no data.
it.each([
  [{}, { limit: 20 }],
  [
    { limit: '100', daysAgo: '7', marketplace: '' },
    { limit: 100, daysAgo: 7, marketplace: '' },
  ],
  [{ limit: 101 }, undefined],
  [{ limit: '' }, undefined],
  [{ limit: [5] }, undefined],
  [{ daysAgo: 366 }, undefined],
  [{ marketplace: 'x'.repeat(101) }, undefined],
])('reads the feed query %j', (query, expected) => {
  expect(newArrivalsFeedQuerySchema.safeParse(query).data).toEqual(expected);
});

it("takes no other field in the query of one's own posts", () => {
  expect(newArrivalsMineQuerySchema.safeParse({ category: '女装' }).success).toBe(false);
});

it('trims a new post, and leaves out what is then empty', () => {
  const post = {
    title: ' 春款 ',
    description: ' ',
    category: ' 女装',
    shopAddress: ' ',
    mediaAssetIds: [ID],
  };
  // The blank description goes, but the blank address stays as ''. `toEqual` treats a key holding
  // undefined like a missing one.
  expect(newArrivalsCreatePostSchema.parse(post)).toEqual({
    title: '春款',
    category: '女装',
    shopAddress: '',
    mediaAssetIds: [ID],
  });
});

it.each([
  [{ title: '  ' }, '标题不能为空'],
  [{ mediaAssetIds: [] }, '最少需要上传1张图片'],
  [{ mediaAssetIds: [ID, ID, ID, ID] }, '最多只能上传3张图片'],
])('refuses the post %j', (fault, message) => {
  // The fault is spread last to override one valid field, so exactly one message may appear.
  const { error } = newArrivalsCreatePostSchema.safeParse({ title: '春款', mediaAssetIds: [ID], ...fault });
  expect(error?.issues.map((issue) => issue.message)).toEqual([message]);
});

it('needs a cover, if only a null one', () => {
  const item = { id: ID, title: '春款', shopName: '一号店', publishedAt: '2026-01-01' };
  expect(newArrivalFeedItemSchema.safeParse(item).success).toBe(false);
  expect(newArrivalFeedItemSchema.safeParse({ ...item, cover: null }).success).toBe(true);
  expect(newArrivalFeedItemSchema.safeParse({ ...item, cover: mediaAsset }).success).toBe(true);
});
