export type { MediaAssetDto as MediaAsset } from '../server-api/media.ts';

export interface ImageUploadInput {
  readonly scope: 'product' | 'new-arrival';
  readonly fileName: string;
  /**
   * Just these three formats are accepted, so a GIF has to be converted first.
   */
  readonly contentType: 'image/jpeg' | 'image/png' | 'image/webp';
  /** Base64. */
  readonly bytes: string;
}
