import { z } from 'zod';
import type {
  ArrivalFeedFilter,
  ArrivalFeedPage,
  ArrivalInput,
  ArrivalPost,
  ArrivalSettings,
} from '../arrivals.ts';
import type { ImageUploadInput, MediaAsset } from '../media.ts';
import { countSchema, idSchema, idsSchema, nothingSchema, textSchema } from './inputs.ts';
import { recordOf } from './record.ts';
import { byShell } from './row.ts';

const uploadSchema = recordOf<ImageUploadInput>({
  scope: z.enum(['product', 'new-arrival']),
  fileName: textSchema,
  contentType: z.enum(['image/jpeg', 'image/png', 'image/webp']),
  bytes: textSchema,
});

const feedFilterSchema = recordOf<ArrivalFeedFilter>({
  cursor: textSchema.optional(),
  limit: countSchema.optional(),
  daysAgo: countSchema.optional(),
  marketplace: textSchema.optional(),
  category: textSchema.optional(),
});

const arrivalSchema = recordOf<ArrivalInput>({
  id: idSchema.optional(),
  body: recordOf<ArrivalInput['body']>({
    title: textSchema,
    description: textSchema.optional(),
    marketplace: textSchema.optional(),
    category: textSchema.optional(),
    shopAddress: textSchema.optional(),
    clientRequestId: textSchema.optional(),
    mediaAssetIds: idsSchema,
  }),
});

export const IMAGE_OPERATIONS = {
  signImages: byShell<(ids: readonly string[]) => readonly MediaAsset[]>(z.tuple([idsSchema])),
  uploadImage: byShell<(input: ImageUploadInput) => MediaAsset>(z.tuple([uploadSchema])),
};

export const ARRIVAL_OPERATIONS = {
  arrivalFeed: byShell<(filter: ArrivalFeedFilter) => ArrivalFeedPage>(z.tuple([feedFilterSchema])),
  myArrivals: byShell<(cursor?: string) => ArrivalFeedPage>(z.tuple([textSchema.optional()])),
  arrivalDetail: byShell<(id: string) => ArrivalPost>(z.tuple([idSchema])),
  saveArrival: byShell<(input: ArrivalInput) => ArrivalPost>(z.tuple([arrivalSchema])),
  deleteArrival: byShell<(id: string) => void>(z.tuple([idSchema])),
  arrivalSettings: byShell<() => ArrivalSettings>(nothingSchema),
  setArrivalVisibility: byShell<(visibleToPeers: boolean) => ArrivalSettings>(z.tuple([z.boolean()])),
};
