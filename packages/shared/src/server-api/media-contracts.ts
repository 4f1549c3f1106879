import { z } from 'zod';
import { idParamSchema } from './accounts.ts';
import { defineV2Command, defineV2Query } from './envelopes.ts';
import {
  batchMediaAccessUrlsRequestSchema,
  createMediaUploadSessionRequestSchema,
  mediaAssetDataSchema,
  mediaAssetListDataSchema,
  mediaUploadSessionDataSchema,
} from './media.ts';
import {
  newArrivalPostSchema,
  newArrivalsCreatePostSchema,
  newArrivalsFeedDataSchema,
  newArrivalsFeedQuerySchema,
  newArrivalsMineQuerySchema,
  newArrivalsUpdatePostSchema,
  newArrivalViewDataSchema,
} from './new-arrivals.ts';

const inShop = { auth: 'user', shopScoped: true } as const;
const command = { ...inShop, idempotency: 'none', transactional: false } as const;

/** The answer's `upload` takes the file's bytes; `media.completeUpload` ends the upload. */
export const mediaCreateUploadSessionContract = defineV2Command({
  name: 'media.createUploadSession',
  ...command,
  permission: null,
  input: createMediaUploadSessionRequestSchema,
  output: mediaUploadSessionDataSchema,
});

export const mediaCompleteUploadContract = defineV2Command({
  name: 'media.completeUpload',
  ...command,
  permission: null,
  input: idParamSchema,
  output: mediaAssetDataSchema,
});

export const mediaGetAccessUrlsContract = defineV2Query({
  name: 'media.getAccessUrls',
  ...inShop,
  permission: null,
  input: idParamSchema,
  output: mediaAssetDataSchema,
});

/** Posted, because fifty ids are too many for a URL. */
export const mediaGetAccessUrlsBatchContract = defineV2Query({
  name: 'media.getAccessUrlsBatch',
  transport: 'post',
  ...inShop,
  permission: null,
  input: batchMediaAccessUrlsRequestSchema,
  output: mediaAssetListDataSchema,
});

const BROWSE = 'new_arrivals.view';
const PUBLISH = 'new_arrivals.create';

export const newArrivalsGetFeedContract = defineV2Query({
  name: 'newArrivals.getFeed',
  ...inShop,
  permission: BROWSE,
  input: newArrivalsFeedQuerySchema,
  output: newArrivalsFeedDataSchema,
});

export const newArrivalsGetMineContract = defineV2Query({
  name: 'newArrivals.getMine',
  ...inShop,
  permission: PUBLISH,
  input: newArrivalsMineQuerySchema,
  output: newArrivalsFeedDataSchema,
});

export const newArrivalsGetByIdContract = defineV2Query({
  name: 'newArrivals.getById',
  ...inShop,
  permission: BROWSE,
  input: idParamSchema,
  output: newArrivalPostSchema,
});

export const newArrivalsGetMediaAccessUrlContract = defineV2Query({
  name: 'newArrivals.getMediaAccessUrl',
  ...inShop,
  permission: BROWSE,
  input: idParamSchema.extend({ assetId: z.guid() }),
  output: mediaAssetDataSchema,
});

export const newArrivalsRecordViewContract = defineV2Command({
  name: 'newArrivals.recordView',
  ...command,
  permission: BROWSE,
  input: idParamSchema,
  output: newArrivalViewDataSchema,
});

export const newArrivalsCreatePostContract = defineV2Command({
  name: 'newArrivals.createPost',
  ...command,
  permission: PUBLISH,
  input: newArrivalsCreatePostSchema,
  output: newArrivalPostSchema,
});

export const newArrivalsUpdatePostContract = defineV2Command({
  name: 'newArrivals.updatePost',
  ...command,
  permission: PUBLISH,
  input: idParamSchema.extend(newArrivalsUpdatePostSchema.shape),
  output: newArrivalPostSchema,
});

export const newArrivalsDeletePostContract = defineV2Command({
  name: 'newArrivals.deletePost',
  ...command,
  permission: PUBLISH,
  input: idParamSchema,
  output: z.object({ deleted: z.literal(true) }),
});
