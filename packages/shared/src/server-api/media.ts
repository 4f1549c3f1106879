/*
 * Checks media assets and stored product image fields, and turns them into URLs that can be shown.
 * The schemas describe the upload and access calls, and the response parsers unwrap an answer down
 * to the bare asset or list. A stored images field goes through `parseProductImagesField`; its
 * references are then either signed anew by a signer that the caller supplies, or reduced to the
 * three display fields of the mini-program. The older URL lists have a reader of their own, tried
 * only when no valid reference turns up.
 */
import { z } from 'zod';
import { createApiSuccessSchema, createDataParser, uuidSchema } from '../fields/fields.ts';
import { parseJson } from '../text/values.ts';

/**
 * 604,800 seconds, or seven days, which is also the longest life that S3's Signature Version 4
 * allows a presigned URL.
 */
export const MAX_MEDIA_SIGNED_URL_EXPIRES_SECONDS = 7 * 24 * 60 * 60;
export const MAX_MEDIA_ACCESS_URLS_BATCH_SIZE = 50;

export const mediaScopeSchema = z.enum(['product', 'new-arrival']);
export const mediaAssetStatusSchema = z.enum(['pending', 'ready', 'failed']);
export const mediaProviderSchema = z.enum(['minio', 'oss', 's3']);

/** One picture in a product's images field. The keys stay valid, while the URLs are signed and expire. */
export const mediaReferenceSchema = z.object({
  assetId: z.guid(),
  originalKey: z.string().min(1),
  thumbnailKey: z.string().min(1).optional(),
  originalUrl: z.url().optional(),
  thumbnailUrl: z.url().optional(),
});
export type MediaReference = z.infer<typeof mediaReferenceSchema>;

export const mediaAssetDtoSchema = z.object({
  id: z.guid(),
  scope: mediaScopeSchema,
  provider: mediaProviderSchema,
  bucket: z.string().min(1),
  status: mediaAssetStatusSchema,
  mimeType: z.string().min(1),
  sizeBytes: z.int().min(0),
  width: z.int().positive().optional(),
  height: z.int().positive().optional(),
  originalKey: z.string().min(1),
  thumbnailKey: z.string().min(1).optional(),
  originalUrl: z.url(),
  thumbnailUrl: z.url().optional(),
});
export type MediaAssetDto = z.infer<typeof mediaAssetDtoSchema>;

export const createMediaUploadSessionRequestSchema = z.object({
  scope: mediaScopeSchema,
  fileName: z.string().min(1),
  contentType: z.string().min(1),
  sizeBytes: z.int().positive(),
});
export const completeMediaUploadRequestSchema = z.object({ assetId: z.guid() });
/**
 * Takes 1 to 50 ids. Duplicates pass, and count towards the limit.
 */
export const batchMediaAccessUrlsRequestSchema = z.object({
  assetIds: z.array(z.guid()).min(1).max(MAX_MEDIA_ACCESS_URLS_BATCH_SIZE),
});

export const mediaAssetDataSchema = z.object({ asset: mediaAssetDtoSchema });
export const mediaAssetListDataSchema = z.object({ assets: z.array(mediaAssetDtoSchema) });
/**
 * The asset's id arrives together with the upload target, and completing the upload asks for just
 * such an id.
 */
export const mediaUploadSessionDataSchema = mediaAssetDataSchema.extend({
  upload: z.object({
    method: z.literal('PUT'),
    url: z.url(),
    headers: z.record(z.string(), z.string()),
  }),
});

export const createMediaUploadSessionResponseSchema = createApiSuccessSchema(mediaUploadSessionDataSchema);
export const completeMediaUploadResponseSchema = createApiSuccessSchema(mediaAssetDataSchema);
export const mediaAccessUrlsResponseSchema = createApiSuccessSchema(mediaAssetDataSchema);
export const batchMediaAccessUrlsResponseSchema = createApiSuccessSchema(mediaAssetListDataSchema);

export const parseCreateMediaUploadSessionResponse = createDataParser(createMediaUploadSessionResponseSchema);

/**
 * Throws a `ZodError` if the envelope or the asset does not fit, so a caller never sees a
 * half-valid asset.
 */
export function parseCompleteMediaUploadResponse(answer: unknown): MediaAssetDto {
  return completeMediaUploadResponseSchema.parse(answer).data.asset;
}

export function parseMediaAccessUrlsResponse(answer: unknown): MediaAssetDto {
  return mediaAccessUrlsResponseSchema.parse(answer).data.asset;
}

/**
 * The schema sets no length for the list, so it may be empty; match assets by `id`, not by their
 * position in the request.
 */
export function parseBatchMediaAccessUrlsResponse(answer: unknown): MediaAssetDto[] {
  return batchMediaAccessUrlsResponseSchema.parse(answer).data.assets;
}

export function buildPublicAssetUrl(baseUrl: string, objectKey: string): string {
  // Splitting comes before encoding, since `encodeURIComponent` would turn the slashes into %2F.
  // The key 'a//b c/d.png' gives 'a/b%20c/d.png'. `toWellFormed` replaces lone surrogates, on
  // which `encodeURIComponent` would throw.
  const path = objectKey
    .split('/')
    .filter((segment) => segment !== '')
    .map((segment) => encodeURIComponent(segment.toWellFormed()));
  return `${withoutTrailingSlashes(baseUrl)}/${path.join('/')}`;
}

function withoutTrailingSlashes(url: string): string {
  let end = url.length;
  // For an empty or all-slash text the index reaches -1, which reads undefined and ends the loop.
  while (url[end - 1] === '/') end--;
  return url.slice(0, end);
}

/** The valid references of an images field, in whatever form it was stored; never throws. */
export function parseProductImagesField(field: unknown): MediaReference[] {
  // Some fields hold JSON text of JSON text.
  const entries = readJsonText(readJsonText(field));
  if (!Array.isArray(entries)) return [];
  // A failed `safeParse` has no data, so `flatMap` drops that entry alone; the others keep their
  // order.
  return entries.flatMap((entry) => mediaReferenceSchema.safeParse(entry).data ?? []);
}

/**
 * The first valid reference, which need not be the first entry: broken entries before it are
 * already gone.
 */
export function parseFirstProductImageRef(field: unknown): MediaReference | undefined {
  return parseProductImagesField(field)[0];
}

/**
 * Values that are not text pass through, so a second call on an already parsed list changes
 * nothing.
 */
function readJsonText(value: unknown): unknown {
  return typeof value === 'string' ? parseJson(value) : value;
}

export type MediaKeySigner = (objectKey: string) => Promise<string>;

export function buildRefreshedMediaReferences(
  references: readonly MediaReference[],
  sign: MediaKeySigner,
): Promise<MediaReference[]> {
  // The result keeps the order of the references. All keys are signed concurrently, and one
  // rejected signature rejects the whole call.
  return Promise.all(
    references.map(async ({ assetId, originalKey, thumbnailKey }) => {
      const [originalUrl, thumbnailUrl] = await Promise.all([
        sign(originalKey),
        thumbnailKey ? sign(thumbnailKey) : undefined,
      ]);
      // Built from the keys alone, so an old URL cannot slip through. Spreading undefined adds
      // nothing, which leaves the thumbnail fields out instead of setting them to undefined.
      return {
        assetId,
        originalKey,
        ...(thumbnailKey && { thumbnailKey }),
        originalUrl,
        ...(thumbnailUrl && { thumbnailUrl }),
      };
    }),
  );
}

/** The field's JSON text with newly signed URLs; a text without a valid reference stays as it is. */
export async function refreshProductImagesField(field: unknown, sign: MediaKeySigner): Promise<string> {
  const references = parseProductImagesField(field);
  // This keeps an older list of URLs, stored as text, from being overwritten. Once a single
  // reference is valid, the text is rebuilt from the valid ones only.
  if (references.length === 0) return typeof field === 'string' ? field : '[]';
  return JSON.stringify(await buildRefreshedMediaReferences(references, sign));
}

export type ProductImageVariant = 'thumbnail' | 'original';

export function getProductImageDisplayUrl(
  reference: Pick<MediaReference, 'originalUrl' | 'thumbnailUrl'> | null | undefined,
  variant: ProductImageVariant = 'thumbnail',
): string | undefined {
  const { originalUrl, thumbnailUrl } = reference ?? {};
  // The variant is a preference: if its URL is absent, the other one is used.
  return nonBlankText(
    variant === 'thumbnail' ? (thumbnailUrl ?? originalUrl) : (originalUrl ?? thumbnailUrl),
  );
}

/** Before there were media assets, an images field was a list of URLs, or of records with a URL. */
export function parseLegacyProductImageUrl(field: unknown): string | undefined {
  if (!Array.isArray(field)) return undefined;
  // Only the first entry counts: [{ url: ' a ' }] gives 'a', while a blank first entry gives
  // undefined even if others follow.
  const [first]: readonly unknown[] = field;
  const isRecord = typeof first === 'object' && first !== null && 'url' in first;
  return nonBlankText(isRecord ? first.url : first);
}

function nonBlankText(value: unknown): string | undefined {
  return typeof value === 'string' ? value.trim() || undefined : undefined;
}

/** The images of a product as customers see it in the mini-program. */
export const wechatMiniProductImageFieldsSchema = z.object({
  imageUrl: z.url().nullish(),
  previewImageUrl: z.url().nullish(),
  imageAssetId: uuidSchema.nullish(),
});
export type WechatMiniProductImageFields = z.infer<typeof wechatMiniProductImageFieldsSchema>;

export const EMPTY_WECHAT_MINI_PRODUCT_IMAGE_FIELDS = {
  imageUrl: null,
  previewImageUrl: null,
  imageAssetId: null,
} as const satisfies WechatMiniProductImageFields;

export function buildWechatMiniProductImageFieldsFromRef(
  reference: MediaReference | null | undefined,
): WechatMiniProductImageFields {
  const imageUrl = getProductImageDisplayUrl(reference, 'thumbnail');
  const previewImageUrl = getProductImageDisplayUrl(reference, 'original');
  // Without any URL the asset id is withheld too, so the three fields are null together. The
  // spread hands out a copy, which callers can change without touching the shared constant.
  if (!reference || !(imageUrl || previewImageUrl)) return { ...EMPTY_WECHAT_MINI_PRODUCT_IMAGE_FIELDS };
  return {
    imageUrl: imageUrl ?? null,
    previewImageUrl: previewImageUrl ?? null,
    imageAssetId: reference.assetId,
  };
}

export function buildWechatMiniProductImageFieldsFromImages(field: unknown): WechatMiniProductImageFields {
  const reference = parseFirstProductImageRef(field);
  // A valid reference settles the matter even when it carries no URL; the older form is not tried
  // then.
  if (reference) return buildWechatMiniProductImageFieldsFromRef(reference);
  const url = parseLegacyProductImageUrl(field) ?? null;
  return { imageUrl: url, previewImageUrl: url, imageAssetId: null };
}

export function mergeWechatMiniProductImageFields<Item extends object>(
  item: Item,
  fields?: WechatMiniProductImageFields | null,
) {
  // The image fields come after the spread, so they replace fields of the same name in the item,
  // with null if there is nothing to show.
  return {
    ...item,
    imageUrl: fields?.imageUrl ?? null,
    previewImageUrl: fields?.previewImageUrl ?? null,
    imageAssetId: fields?.imageAssetId ?? null,
  };
}
