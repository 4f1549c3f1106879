/*
 * Wraps the media endpoints as methods over a shared V2Client. A caller opens an upload session,
 * sends the bytes itself, then completes the upload by id; the middle step does not happen here.
 */
import {
  defaultGenerateRequestId,
  type MediaAssetDto,
  type V2EndpointInput,
  type V2EndpointOutput,
} from '@marwinto/shared/server-api';
import type { V2Client } from '../command-client.ts';

/** Uploads a picture in two commands, around a plain PUT of its bytes, and signs the addresses of those stored. */
export class AppMediaApi {
  private readonly client: V2Client;

  constructor(client: V2Client) {
    this.client = client;
  }

  createUploadSession(
    data: V2EndpointInput<'media.createUploadSession'>,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<V2EndpointOutput<'media.createUploadSession'>> {
    // A new key is made for each call that passes none, so a caller who repeats one attempt has to
    // hand in the earlier key.
    return this.client.command('media.createUploadSession', data, { idempotencyKey });
  }

  async completeUpload(id: string, idempotencyKey = defaultGenerateRequestId()): Promise<MediaAssetDto> {
    return (await this.client.command('media.completeUpload', { id }, { idempotencyKey })).asset;
  }

  async getAccessUrls(id: string): Promise<MediaAssetDto> {
    return (await this.client.query('media.getAccessUrls', { id })).asset;
  }

  async batchGetAccessUrls(assetIds: readonly string[]): Promise<MediaAssetDto[]> {
    // The spread gives the request an array of its own, as the caller's list is readonly.
    const { assets } = await this.client.query('media.getAccessUrlsBatch', { assetIds: [...assetIds] });
    return assets;
  }
}
