/*
 * Describes the new-arrivals feed: posts, their short form in the feed, the tenant's settings, and
 * the queries and bodies that clients send. Data schemas are wrapped into response schemas, and
 * from these come the parsers that clients run on an answer. Input schemas also clean up: they
 * trim text, turn numeric text into numbers and drop optional texts left empty.
 */
import { z } from 'zod';
import {
  createApiSuccessSchema,
  createDataParser,
  createPageLimitSchema,
  limitedText,
  numericInputSchema,
  trimmedText,
} from '../fields/fields.ts';
import { mediaAssetDtoSchema } from './media.ts';

export const newArrivalContactSchema = z.object({
  phone: z.string().optional(),
  mobile: z.string().optional(),
});

export const newArrivalPostSchema = z.object({
  id: z.guid(),
  tenantId: z.guid(),
  shopId: z.guid(),
  createdBy: z.guid(),
  title: z.string().min(1),
  description: z.string().optional(),
  mediaAssets: z.array(mediaAssetDtoSchema),
  authorRegion: z.string().optional(),
  authorCity: z.string().optional(),
  marketplace: z.string().optional(),
  category: z.string().optional(),
  status: z.enum(['published', 'draft']),
  publishedAt: z.string(),
  createdAt: z.string(),
  shopName: z.string().min(1),
  shopAddress: z.string().optional(),
  contact: newArrivalContactSchema,
  viewCount: z.int().min(0),
});
export type NewArrivalPost = z.infer<typeof newArrivalPostSchema>;

/**
 * A feed item carries one cover in place of the post's whole media list. The cover may be null but
 * not missing, so a server without a picture has to say so.
 */
export const newArrivalFeedItemSchema = z.object({
  id: z.guid(),
  title: z.string().min(1),
  cover: mediaAssetDtoSchema.nullable(),
  shopName: z.string().min(1),
  authorCity: z.string().optional(),
  marketplace: z.string().optional(),
  category: z.string().optional(),
  shopAddress: z.string().optional(),
  publishedAt: z.string(),
  isSameCity: z.boolean().optional(),
});
export type NewArrivalFeedItem = z.infer<typeof newArrivalFeedItemSchema>;

/** `nextCursor` goes back unchanged as the next query's `cursor`; null ends the feed. */
export const newArrivalsFeedDataSchema = z.object({
  items: z.array(newArrivalFeedItemSchema),
  nextCursor: z.string().nullable(),
  viewerCity: z.string().optional(),
});
export type NewArrivalsFeedData = z.infer<typeof newArrivalsFeedDataSchema>;

export const newArrivalViewDataSchema = z.object({ viewCount: z.int().min(0) });

/** The tenant decides on `visibleToPeers`, the server on `canPublish`. */
export const newArrivalsTenantSettingsSchema = z.object({
  visibleToPeers: z.boolean(),
  canPublish: z.boolean(),
});
export type NewArrivalsTenantSettings = z.infer<typeof newArrivalsTenantSettingsSchema>;

export const createNewArrivalResponseSchema = createApiSuccessSchema(newArrivalPostSchema);
export const newArrivalDetailResponseSchema = createApiSuccessSchema(newArrivalPostSchema);
export const updateNewArrivalResponseSchema = createApiSuccessSchema(newArrivalPostSchema);
export const newArrivalsFeedResponseSchema = createApiSuccessSchema(newArrivalsFeedDataSchema);
export const recordNewArrivalViewResponseSchema = createApiSuccessSchema(newArrivalViewDataSchema);
export const newArrivalsTenantSettingsResponseSchema = createApiSuccessSchema(
  newArrivalsTenantSettingsSchema,
);

/**
 * These parsers take the enveloped answer and return its data alone.
 */
export const parseNewArrivalsFeedResponse = createDataParser(newArrivalsFeedResponseSchema);
export const parseNewArrivalDetailResponse = createDataParser(newArrivalDetailResponseSchema);
export const parseCreateNewArrivalResponse = createDataParser(createNewArrivalResponseSchema);
export const parseUpdateNewArrivalResponse = createDataParser(updateNewArrivalResponseSchema);
export const parseRecordNewArrivalViewResponse = createDataParser(recordNewArrivalViewResponseSchema);
export const parseNewArrivalsTenantSettingsResponse = createDataParser(
  newArrivalsTenantSettingsResponseSchema,
);

/**
 * `daysAgo` is first read as a number and then checked, so '7' gives 7 while 366 is refused.
 * Unknown fields are dropped silently here.
 */
export const newArrivalsFeedQuerySchema = z.object({
  limit: createPageLimitSchema(20),
  cursor: z.string().optional(),
  daysAgo: numericInputSchema.pipe(z.int().min(1).max(365)).optional(),
  marketplace: limitedText(100).optional(),
  category: limitedText(50).optional(),
});

/**
 * Strict, unlike the feed query: a filter such as `category` is refused instead of being ignored.
 */
export const newArrivalsMineQuerySchema = z.strictObject({
  limit: createPageLimitSchema(20),
  cursor: z.string().optional(),
});

/**
 * '  ' is trimmed to '' and then becomes undefined. `optional` stands outermost, so a missing
 * field skips the trimming.
 */
const textOrAbsent = (maxLength: number) =>
  trimmedText(maxLength)
    .transform((text) => text || undefined)
    .optional();

/**
 * `shopAddress` does without `textOrAbsent`, so an address sent blank arrives as '' and can be
 * told from one not sent. The title is checked after trimming, so one of spaces only is refused.
 * Repeated asset ids each count towards the limit of three.
 */
export const newArrivalsCreatePostSchema = z.object({
  title: trimmedText(200).min(1, '标题不能为空'),
  description: textOrAbsent(500),
  marketplace: textOrAbsent(100),
  category: textOrAbsent(50),
  shopAddress: trimmedText(200).optional(),
  clientRequestId: z.guid().optional(),
  mediaAssetIds: z.array(z.guid()).min(1, '最少需要上传1张图片').max(3, '最多只能上传3张图片'),
});

/** An update carries the whole post again. */
export const newArrivalsUpdatePostSchema = newArrivalsCreatePostSchema;

/**
 * `canPublish` is left out of the input: a client that sends it has it stripped, not refused.
 */
export const updateNewArrivalsTenantSettingsSchema = newArrivalsTenantSettingsSchema.pick({
  visibleToPeers: true,
});
