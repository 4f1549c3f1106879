import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { MediaReference } from '@marwinto/shared/server-api';
import type { Assets } from '../media/assets.ts';
import type { Randomness } from '../randomness.ts';

/** The drawing for each kind of goods, which is found by the product's name. */
const DRAWINGS = [
  ['coat', /大衣|外套|羽绒服/],
  ['hoodie', /卫衣|毛衣|运动套装/],
  ['jeans', /裤/],
  ['scarf', /围巾/],
  ['shirt', /衬衫/],
  ['skirt', /裙/],
  ['tee', /T恤|打底衫/],
] as const;

export type FindDrawing = (productCode: string) => MediaReference | undefined;

/** Stores the drawings as pictures of the tenant, and returns how to find the one for a product. */
export function storeDrawings(assets: Assets, tenantId: string, random: Randomness): FindDrawing {
  const drawings = DRAWINGS.map(([name, goods]) => {
    const id = random.id();
    const originalKey = `product/${tenantId}/${id}`;
    const bytes = readFileSync(join(import.meta.dirname, 'pictures', `${name}.svg`));
    assets.store({ id, tenantId, scope: 'product', mimeType: 'image/svg+xml', originalKey }, bytes);
    return { goods, reference: { assetId: id, originalKey } };
  });
  return (code) => drawings.find(({ goods }) => goods.test(code))?.reference;
}
