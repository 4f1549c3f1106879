import { account } from '../../account.ts';
import { Store } from '../../state/index.ts';
import type { PickerProduct } from '../lines/index.ts';

const BATCH = 50;

/** The pictures of products, by the id of their first image. */
export class Covers {
  readonly store = new Store<{ readonly urls: Readonly<Record<string, string>> }>({ urls: {} });
  private readonly asked = new Set<string>();

  /** Fetches the pictures that weren't asked for yet. If that fails, the products are shown without. */
  async load(products: readonly Pick<PickerProduct, 'cover'>[]): Promise<void> {
    const ids = [...new Set(products.flatMap(({ cover }) => cover?.assetId ?? []))]
      .filter((id) => !this.asked.has(id))
      .slice(0, BATCH);
    if (ids.length === 0) return;
    for (const id of ids) this.asked.add(id);
    const assets = await account.signImages(ids).catch(() => []);
    const urls = assets.map(({ id, thumbnailUrl, originalUrl }) => [id, thumbnailUrl ?? originalUrl]);
    this.store.set({ urls: { ...this.store.get().urls, ...Object.fromEntries(urls) } });
  }
}
