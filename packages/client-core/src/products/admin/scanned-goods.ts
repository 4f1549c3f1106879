import type { Database } from '@marwinto/object-store';
import type { BarcodeLookup, CatalogScope } from '@marwinto/shared/bridge';
import { parseKeyboardWedgeBarcodeInput } from '@marwinto/shared/product-identity';
import { fetchSkusByBarcodes } from '../../reads/index.ts';
import { lookupProductByBarcodeForAdmin } from './reads.ts';
import { hydrateAdminProductsByBusinessIds } from './records.ts';

/**
 * Finds the product of a tag, or one colour and size of it. Sellers have to scan, so it takes no right to the archive;
 * costs, stock and suppliers keep their own rights.
 */
export function lookUpTag(
  database: Database,
  scope: CatalogScope,
  rawCode: string,
  prefix?: string,
): BarcodeLookup {
  const seller = { ...scope, permissions: [...scope.permissions, 'goods.product.view'] };
  const found = lookupProductByBarcodeForAdmin(database, seller, rawCode, { prefix });
  return found.kind === 'miss' ? lookUpSkuTag(database, seller, rawCode, prefix) : found;
}

function lookUpSkuTag(
  database: Database,
  scope: CatalogScope,
  rawCode: string,
  prefix: string | undefined,
): BarcodeLookup {
  const { identity } = parseKeyboardWedgeBarcodeInput(rawCode, { prefix });
  if (!identity) return { kind: 'miss' };
  const skus = fetchSkusByBarcodes(database, scope.tenantId, [identity]);
  const productIds = new Set(skus.map((sku) => sku.product_business_id));
  const [product, ...others] = hydrateAdminProductsByBusinessIds(database, scope, [...productIds]);
  if (!product) return { kind: 'miss' };
  if (others.length > 0) return { kind: 'ambiguous', identity, candidates: [product, ...others] };
  const [sku, another] = skus.filter(({ product_business_id: id }) => id === product.businessId);
  // A tag that all sizes carry names none of them.
  return { kind: 'hit', identity, product, ...(sku && !another && { skuBusinessId: sku.business_id }) };
}
