import type { ImageUploadInput, MediaAsset } from '@marwinto/shared/bridge';
import type { MediaReference } from '@marwinto/shared/server-api';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { account } from '../account.ts';
import { formatDesktopFriendlyError, Images } from '../controls/index.ts';

export interface MediaImagesProps {
  readonly images: readonly MediaReference[];
  readonly scope: ImageUploadInput['scope'];
  readonly busy: boolean;
  /** Marks the owner busy while a picture is sent. */
  readonly setBusy?: (isBusy: boolean) => void;
  /** Called with the changed pictures. Without it they are only shown. */
  readonly onChange?: ((images: readonly MediaReference[]) => void) | undefined;
  /** False where another picture would be refused. */
  readonly canAdd?: boolean;
  /** True when there are more pictures than may stay, so that the user must choose one. */
  readonly mustChoose?: boolean;
  readonly onError: (message: string) => void;
  /** Told why a picture was not added, and of nothing once the next one is tried. Without it `onError` is. */
  readonly onLost?: (reason: string) => void;
}

export const NO_PICTURE = '这不是照片，请选择 JPG、PNG 或 WebP 图片';

/** A post shows no more pictures than these. */
const MOST_OF_A_POST = 3;

/** The pictures of a product or of a post, to add to and to remove from. */
export function MediaImages(props: MediaImagesProps) {
  const { images, scope, busy, setBusy, onChange, canAdd = true, mustChoose, onError } = props;
  const { onLost = onError } = props;
  const latest = useRef(images);
  const addresses = useAddresses(scope === 'product' ? images : NONE, onError);

  // Keeps the latest pictures, because others may change them while one is sent.
  useLayoutEffect(() => {
    latest.current = images;
  });

  async function add(file: File | undefined): Promise<void> {
    if (busy || !onChange) return;
    if (!file) return onLost(NO_PICTURE);
    setBusy?.(true);
    onLost('');
    try {
      const asset = await account.uploadImage({
        scope,
        fileName: file.name,
        contentType: file.type as ImageUploadInput['contentType'],
        bytes: await readBase64(file),
      });
      onChange([...latest.current, referenceOf(asset)]);
    } catch (cause) {
      onLost(formatDesktopFriendlyError(cause, '上传失败'));
    } finally {
      setBusy?.(false);
    }
  }

  const hasRoom = canAdd && (scope === 'product' || images.length < MOST_OF_A_POST);
  return (
    <Images
      sources={images.map(
        ({ assetId, thumbnailUrl, originalUrl }) => addresses[assetId] ?? thumbnailUrl ?? originalUrl ?? '',
      )}
      disabled={busy}
      onAdd={onChange && hasRoom ? (file) => void add(file) : undefined}
      onRemove={onChange && ((removed) => onChange(images.filter((_, index) => index !== removed)))}
      onKeep={mustChoose && onChange ? (kept) => onChange(images.slice(kept, kept + 1)) : undefined}
    />
  );
}

const NONE: readonly MediaReference[] = [];

/** The addresses that products store expire: they are asked for anew. */
function useAddresses(
  images: readonly MediaReference[],
  onError: (message: string) => void,
): Readonly<Record<string, string>> {
  const [addresses, setAddresses] = useState<Readonly<Record<string, string>>>({});
  const ids = images.map(({ assetId }) => assetId).join(' ');

  // biome-ignore lint/correctness/useExhaustiveDependencies: only other pictures need other addresses.
  useEffect(() => {
    if (!ids) return;
    let isCurrent = true;
    account.signImages(ids.split(' ')).then(
      (assets) => {
        const signed = assets.map(({ id, thumbnailUrl, originalUrl }) => [id, thumbnailUrl ?? originalUrl]);
        if (isCurrent) setAddresses(Object.fromEntries(signed));
      },
      (cause: unknown) => {
        if (isCurrent) onError(formatDesktopFriendlyError(cause, '读取商品图片失败'));
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [ids]);

  return addresses;
}

export function referenceOf(asset: MediaAsset): MediaReference {
  const { id: assetId, originalKey, thumbnailKey, originalUrl, thumbnailUrl } = asset;
  return {
    assetId,
    originalKey,
    originalUrl,
    ...(thumbnailKey && { thumbnailKey }),
    ...(thumbnailUrl && { thumbnailUrl }),
  };
}

function readBase64(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onerror = () => reject(reader.error ?? new Error());
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ''));
    reader.readAsDataURL(file);
  });
}
