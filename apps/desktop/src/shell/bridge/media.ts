import type {
  ArrivalFeedFilter,
  ArrivalInput,
  ArrivalOperations,
  ImageOperations,
  ImageUploadInput,
} from '@marwinto/shared/bridge';
import { z } from 'zod';
import {
  arrivalDetailInSession,
  arrivalSettingsInSession,
  deleteArrivalInSession,
  myArrivalsInSession,
  peerArrivalFeedInSession,
  saveArrivalInSession,
  setArrivalVisibilityInSession,
  signImagesInSession,
  uploadImageInSession,
} from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import { countSchema, idSchema, idsSchema, nothingSchema, textSchema } from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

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

export function imageOperations(session: DesktopSession): Served<ImageOperations> {
  return {
    signImages: {
      input: z.tuple([idsSchema]),
      serve: (ids) => signImagesInSession(session.createMediaAiHost(), ids),
    },
    uploadImage: {
      input: z.tuple([uploadSchema]),
      serve: (input) => uploadImageInSession(session.createMediaAiHost(), input),
    },
  };
}

/** What peer shops have newly in stock. */
export function arrivalOperations(session: DesktopSession): Served<ArrivalOperations> {
  return {
    arrivalFeed: {
      input: z.tuple([feedFilterSchema]),
      serve: (filter) => peerArrivalFeedInSession(session.createMediaAiHost(), filter),
    },
    myArrivals: {
      input: z.tuple([textSchema.optional()]),
      serve: (cursor) => myArrivalsInSession(session.createMediaAiHost(), cursor),
    },
    arrivalDetail: {
      input: z.tuple([idSchema]),
      serve: (id) => arrivalDetailInSession(session.createMediaAiHost(), id),
    },
    saveArrival: {
      input: z.tuple([arrivalSchema]),
      serve: (input) => saveArrivalInSession(session.createMediaAiHost(), input),
    },
    deleteArrival: {
      input: z.tuple([idSchema]),
      serve: (id) => deleteArrivalInSession(session.createMediaAiHost(), id),
    },
    arrivalSettings: {
      input: nothingSchema,
      serve: () => arrivalSettingsInSession(session.createMediaAiHost()),
    },
    setArrivalVisibility: {
      input: z.tuple([z.boolean()]),
      serve: (visible) => setArrivalVisibilityInSession(session.createMediaAiHost(), visible),
    },
  };
}
