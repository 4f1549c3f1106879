import { type Database, eq, type RowOf } from '@marwinto/object-store';
import {
  isExplicitFiniteUnitPrice,
  type PartnerQuoteKeys,
  type PartnerQuoteLookup,
  resolveSupplierHistoryUnitPrice,
  unitPriceValue,
} from '@marwinto/shared/pricing';
import { fetchByTenantAndFieldChunks, ProductSupplier } from '../../database/index.ts';
import { isCorrectedPrice } from '../../products/index.ts';
import { fetchSkuSupplierLinks, isPreferredSupplierLink, skuPricesOf } from '../../reads/index.ts';

/** The prices that are registered for a supplier. */
export interface RegisteredSupplierQuotes {
  readonly bySku: ReadonlyMap<string, number>;
  readonly byProduct: ReadonlyMap<string, number>;
  /** The prices of those SKUs that weren't bought at another one since the price of their product was corrected. */
  readonly corrected: ReadonlyMap<string, number>;
}

export function loadRegisteredSupplierQuotes(
  database: Database,
  tenantId: string,
  { partnerId: supplierId, skuBusinessIds = [], productBusinessIds = [] }: PartnerQuoteKeys,
): RegisteredSupplierQuotes {
  const links = fetchByTenantAndFieldChunks(
    database,
    ProductSupplier,
    tenantId,
    'product_business_id',
    productBusinessIds,
    [eq('supplier_id', supplierId), eq('is_deleted', false), eq('is_latest', true)],
  );
  const preferred = new Map<string, RowOf<ProductSupplier>>();
  for (const link of links) {
    const current = preferred.get(link.product_business_id);
    if (!current || isPreferredSupplierLink(link, current)) {
      preferred.set(link.product_business_id, link);
    }
  }
  const byProduct = new Map<string, number>();
  for (const [productBusinessId, { supplier_price }] of preferred) {
    if (isExplicitFiniteUnitPrice(supplier_price)) byProduct.set(productBusinessId, supplier_price);
  }
  const skuLinks = fetchSkuSupplierLinks({ database, tenantId, supplierId, skuBusinessIds });
  return {
    bySku: skuPricesOf(skuLinks),
    byProduct,
    corrected: skuPricesOf(skuLinks.filter(isCorrectedPrice)),
  };
}

/** A product and those of its SKUs that are quoted. */
export interface QuotedLine {
  readonly productBusinessId: string;
  readonly skuBusinessIds: readonly string[];
}

/** Puts the price that was last paid before the one that is registered, unless that was corrected since. */
export function mergeSupplierHistoryLookup(
  deals: PartnerQuoteLookup,
  registered: RegisteredSupplierQuotes,
  lines: readonly QuotedLine[],
): PartnerQuoteLookup {
  const bySku = new Map<string, number | null>();
  const byProduct = new Map<string, number | null>();
  for (const { productBusinessId, skuBusinessIds } of lines) {
    const spuRegistered = registered.byProduct.get(productBusinessId);
    const isCorrected = skuBusinessIds.some((id) => registered.corrected.has(id));
    // Each purchase and each correction registers its price with the product, so that one is the latest.
    const productDeal = (isCorrected ? spuRegistered : undefined) ?? deals.byProduct.get(productBusinessId);
    const priceOf = (skuBusinessId: string) =>
      resolveSupplierHistoryUnitPrice({
        lastDeal: registered.corrected.get(skuBusinessId) ?? deals.bySku.get(skuBusinessId) ?? productDeal,
        skuRegistered: registered.bySku.get(skuBusinessId),
        spuRegistered,
      });
    const productPrice = resolveSupplierHistoryUnitPrice({ lastDeal: productDeal, spuRegistered });
    byProduct.set(productBusinessId, unitPriceValue(productPrice) ?? null);
    for (const id of skuBusinessIds) bySku.set(id, unitPriceValue(priceOf(id)) ?? null);
  }
  return { bySku, byProduct };
}
