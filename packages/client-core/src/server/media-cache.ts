import {
  MAX_MEDIA_ACCESS_URLS_BATCH_SIZE,
  type MediaAssetDto,
  type V2EndpointInput,
} from '@marwinto/shared/server-api';
import type { V2Client } from './command-client.ts';

/** Far shorter than the lifetime of any signature. */
const LIFETIME_MS = 300_000;

interface CachedAsset {
  readonly asset: MediaAssetDto;
  readonly expires: number;
}

/** Keeps signed addresses of pictures, so that lists of goods don't have them signed on every look. */
export class MediaAccessCache {
  private readonly entries = new Map<string, CachedAsset>();

  get(id: string): MediaAssetDto | null {
    const entry = this.entries.get(id);
    if (entry && Date.now() < entry.expires) return entry.asset;
    this.entries.delete(id);
    return null;
  }

  set(asset: MediaAssetDto): void {
    this.entries.set(asset.id, { asset, expires: Date.now() + LIFETIME_MS });
  }

  delete(id: string): void {
    this.entries.delete(id);
  }

  clear(): void {
    this.entries.clear();
  }

  /** The assets in the order of their ids. One that the server doesn't know is left out. */
  async batch(
    ids: readonly string[],
    fetch: (missingIds: readonly string[]) => Promise<readonly MediaAssetDto[]>,
  ): Promise<MediaAssetDto[]> {
    const found = new Map<string, MediaAssetDto | null>(ids.map((id) => [id, this.get(id)]));
    const missing = [...found.keys()].filter((id) => !found.get(id));
    for (let start = 0; start < missing.length; start += MAX_MEDIA_ACCESS_URLS_BATCH_SIZE) {
      const assets = await fetch(missing.slice(start, start + MAX_MEDIA_ACCESS_URLS_BATCH_SIZE));
      for (const asset of assets) {
        this.set(asset);
        found.set(asset.id, asset);
      }
    }
    return ids.flatMap((id) => found.get(id) ?? []);
  }
}

/** Names for a new product, as the model words them. */
export async function requestProductNameSuggestions(
  client: V2Client,
  request: V2EndpointInput<'ai.suggestProductNames'>,
): Promise<readonly string[]> {
  const { candidates } = await client.command('ai.suggestProductNames', request);
  return candidates;
}
