import { MediaAccessCache } from '@marwinto/client-core/server';
import type { ImageUploadInput, MediaAsset } from '@marwinto/shared/bridge';
import { mediaScopeSchema } from '@marwinto/shared/server-api';
import { z } from 'zod';
import { runSessionGuardedRequest, SessionChangedError } from './guarded-requests.ts';
import type { MediaAiHost } from './hosts.ts';

const UPLOAD_TIMEOUT_MS = 60_000;
const MAX_SIGNED_IMAGES = 1000;

const uploadSchema = z.object({
  scope: mediaScopeSchema,
  fileName: z.string().min(1).max(255),
  contentType: z.enum(['image/jpeg', 'image/png', 'image/webp']),
  // One set of characters: a pattern in groups of four overflows the stack on a large picture.
  bytes: z.string().regex(/^[A-Za-z0-9+/]+={0,2}$/),
});
const idsSchema = z.array(z.guid()).max(MAX_SIGNED_IMAGES);

export async function uploadImageInSession(host: MediaAiHost, input: ImageUploadInput): Promise<MediaAsset> {
  const generation = host.guard.getGeneration();
  const { bytes: text, scope, fileName, contentType } = uploadSchema.parse(input);
  const bytes = Buffer.from(text, 'base64');
  const permission = scope === 'product' ? 'goods.product.create' : 'new_arrivals.create';
  return await runSessionGuardedRequest(host, permission, '没有发布权限', '上传图片需要联网', async () => {
    const file = { scope, fileName, contentType, sizeBytes: bytes.length };
    const { asset, upload } = await host.clients.mediaApi.createUploadSession(file);
    await putBytes(upload, bytes);
    if (!host.guard.isGenerationCurrent(generation)) throw new SessionChangedError();
    return await host.clients.mediaApi.completeUpload(asset.id);
  });
}

/** The store of pictures is another server: it gets the headers that it asked for, and nothing of the login. */
async function putBytes(
  { url, headers }: { readonly url: string; readonly headers: Record<string, string> },
  body: Buffer<ArrayBuffer>,
): Promise<void> {
  const signal = AbortSignal.timeout(UPLOAD_TIMEOUT_MS);
  const response = await fetch(url, { method: 'PUT', headers, body, redirect: 'error', signal });
  await response.body?.cancel();
  if (!response.ok) throw new Error('上传图片失败');
}

/** Pictures with addresses that can be opened, in the order of their ids. */
export function signImagesInSession(
  host: MediaAiHost,
  ids: readonly string[],
): Promise<readonly MediaAsset[]> {
  return runSessionGuardedRequest(
    host,
    'goods.product.view',
    '没有权限查看商品',
    '查看图片需要联网',
    async () => {
      const cache = cacheOfOwner(host);
      return await cache.batch(idsSchema.parse(ids), (missing) =>
        host.clients.mediaApi.batchGetAccessUrls(missing),
      );
    },
  );
}

function cacheOfOwner(host: MediaAiHost): MediaAccessCache {
  const { tenantId, shopId } = host.getAuthContext() ?? {};
  const scope = JSON.stringify([host.guard.getGeneration(), tenantId, shopId]);
  const slot = host.mediaCache;
  if (slot?.scope === scope) return slot.value;
  const value = new MediaAccessCache();
  host.mediaCache = { scope, value };
  return value;
}
