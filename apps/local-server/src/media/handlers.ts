import type { Backend } from '../backend.ts';
import type { Handlers } from '../http/call.ts';
import { Refusal } from '../http/refusal.ts';
import { type Assets, NO_PICTURE } from './assets.ts';

const MOST_BYTES = 20 * 1024 * 1024;

export function mediaHandlers({ random }: Backend, assets: Assets) {
  return {
    'media.createUploadSession': ({ scope, contentType, sizeBytes }, { user }) => {
      if (!contentType.startsWith('image/')) throw new Refusal(422, 'VALIDATION_FAILED', NO_PICTURE);
      if (sizeBytes > MOST_BYTES) throw new Refusal(413, 'LIMIT_FILE_SIZE', '上传文件超出大小限制');
      const id = random.id();
      const originalKey = `${scope}/${user.tenantId}/${id}`;
      const file = { scope, mimeType: contentType, sizeBytes, originalKey };
      const asset = { id, tenantId: user.tenantId, status: 'pending', ...file } as const;
      assets.save(asset);
      return {
        asset: assets.describe(asset),
        upload: {
          method: 'PUT',
          url: assets.addressOf(id, 'write'),
          headers: { 'Content-Type': contentType },
        },
      };
    },
    'media.completeUpload': ({ id }, { user }) => {
      const asset = { ...assets.find(id, user.tenantId), status: 'ready' } as const;
      if (!assets.isUploaded(id)) throw new Refusal(409, 'CONFLICT', '图片尚未上传完成');
      assets.save(asset);
      return { asset: assets.describe(asset) };
    },
    'media.getAccessUrls': ({ id }, { user }) => ({ asset: assets.describe(assets.find(id, user.tenantId)) }),
    'media.getAccessUrlsBatch': ({ assetIds }, { user }) => ({
      // A picture that is gone is left out, so that the others are still shown.
      assets: assetIds.flatMap((id) => {
        const asset = assets.lookUp(id);
        return asset?.tenantId === user.tenantId ? assets.describe(asset) : [];
      }),
    }),
  } satisfies Handlers;
}
