/*
 * Sorts document lines into groups of the same goods, with one description for each group. Gaps in
 * a line are filled from the registered SKU first, because the product found that way decides the
 * spec mode, and the spec mode goes into the grouping key. Callers get their own lines back and do
 * the summing themselves.
 */
import type { Database } from '@marwinto/object-store';
import { buildVirtualSkuKey } from '@marwinto/shared/sku';
import { loadProductFacts } from '../product-descriptions.ts';
import { loadSkuDescriptors } from '../sku-descriptors.ts';

/** The goods that a line of a document names. */
export interface GoodsOfLine {
  readonly skuBusinessId: string;
  readonly productBusinessId: string | null;
  readonly productCode: string | null;
  readonly sku: string | null;
  readonly colorName: string | null;
  readonly sizeName: string | null;
}

export interface DescribedSku {
  readonly skuBusinessId: string;
  readonly virtualSkuKey: string;
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly sku: string;
  readonly colorName: string | null;
  readonly sizeName: string | null;
}

/**
 * Needs the details table under the alias `d`; the column aliases match the fields of
 * `GoodsOfLine`.
 */
export const GOODS_OF_LINE = `d.sku_business_id as skuBusinessId, d.product_business_id as productBusinessId,
  d.product_code as productCode, d.sku, d.color_name as colorName, d.size_name as sizeName`;

/** The lines of each SKU; of a single-spec product, of each colour and size that were registered for it. */
export function groupLinesBySku<Line extends GoodsOfLine>(
  database: Database,
  tenantId: string,
  lines: readonly Line[],
): { readonly sku: DescribedSku; readonly lines: readonly Line[] }[] {
  // Lines without a SKU id are left out, so the groups can hold fewer lines than were passed in.
  const named = lines.filter(({ skuBusinessId }) => skuBusinessId);
  const skus = loadSkuDescriptors(
    database,
    tenantId,
    named.map(({ skuBusinessId }) => skuBusinessId),
  );
  // Colour and size prefer the line, while `sku` prefers the registered value. Blank text counts
  // as missing: a colour of two spaces gives way to a registered red.
  const describe = (line: Line) => {
    const known = skus.get(line.skuBusinessId);
    return {
      skuBusinessId: line.skuBusinessId,
      productBusinessId: line.productBusinessId || known?.productBusinessId || '',
      productCode: line.productCode ?? '',
      sku: known?.sku || line.sku || '',
      colorName: line.colorName?.trim() || known?.colorName || null,
      sizeName: line.sizeName?.trim() || known?.sizeName || null,
    };
  };
  const described = named.map((line) => ({ line, goods: describe(line) }));
  const products = loadProductFacts(
    database,
    tenantId,
    described.map(({ goods }) => goods.productBusinessId),
  );
  const groups = Map.groupBy(described, ({ goods }) =>
    buildVirtualSkuKey({ ...goods, specMode: products.get(goods.productBusinessId)?.specMode }),
  );
  return Array.from(groups, ([virtualSkuKey, ofSku]) => {
    const [first] = ofSku;
    if (!first) throw new Error('Lines are grouped by their SKUs');
    // The first line may lack a code, so the first one found in the group is used: '' and then
    // 'A1' give 'A1'.
    const productCode = ofSku.find(({ goods }) => goods.productCode)?.goods.productCode ?? '';
    return { sku: { ...first.goods, productCode, virtualSkuKey }, lines: ofSku.map(({ line }) => line) };
  });
}
