/*
 * Keeps the prices at which a supplier sells, per product and per SKU, in step with a purchase.
 * Callers first fetch the links that exist and then pass them to the matching builder, which
 * returns new versions for changed quotes, new links where there were none, and nothing for the
 * rest. A link that is left out of that list is taken as missing, and a second one is made for the
 * same goods.
 */
import { type Database, eq, generateId, type RowOf } from '@marwinto/object-store';
import { isFiniteNumber } from '@marwinto/shared/money';
import type { LinePackFields } from '@marwinto/shared/units';
import { fetchByTenantAndFieldChunks, ProductSkuSupplier, ProductSupplier } from '../database/index.ts';
import { firstHeadVersion, prepareNewRow } from '../documents/index.ts';
import {
  buildSupplierLinkQuotePayload,
  prepareNextSkuSupplierVersion,
  prepareNextSupplierVersion,
  type SupplierLinkQuote,
  supplierLinkQuoteChanged,
} from '../products/index.ts';
import { pickCanonicalSkuSupplierLinksBySku } from '../reads/index.ts';

/** The fields of a purchase line that tell the supplier's price. */
export interface SupplierLinkItem extends LinePackFields {
  readonly productBusinessId: string;
  readonly skuBusinessId: string;
  /**
   * A line whose price is not a finite number leaves the links alone.
   */
  readonly unitPrice: number;
}

interface SupplierLinkUpserts<Link> {
  readonly tenantId: string;
  readonly supplierId: string;
  readonly items: readonly SupplierLinkItem[];
  /**
   * Must belong to the same tenant and supplier, as the builders match them by product or SKU
   * alone.
   */
  readonly existingLinks: readonly Link[];
}

export function fetchLatestSupplierLinksForUpsert(
  database: Database,
  tenantId: string,
  supplierId: string,
  items: readonly SupplierLinkItem[],
): RowOf<ProductSupplier>[] {
  const ids = items.map(({ productBusinessId }) => productBusinessId);
  return fetchByTenantAndFieldChunks(
    database,
    ProductSupplier,
    tenantId,
    'product_business_id',
    ids,
    liveOf(supplierId),
  );
}

/** The links to update, one for each SKU, though devices that worked apart may have made several. */
export function fetchLatestSkuSupplierLinksForUpsert(
  database: Database,
  tenantId: string,
  supplierId: string,
  items: readonly SupplierLinkItem[],
): RowOf<ProductSkuSupplier>[] {
  const ids = items.map(({ skuBusinessId }) => skuBusinessId);
  return pickCanonicalSkuSupplierLinksBySku(
    fetchByTenantAndFieldChunks(
      database,
      ProductSkuSupplier,
      tenantId,
      'sku_business_id',
      ids,
      liveOf(supplierId),
    ),
  );
}

/**
 * Shared by both fetches. A deleted link is not found, so buying the goods again starts a new link
 * instead of reviving the old one.
 */
function liveOf(supplierId: string) {
  return [eq('supplier_id', supplierId), eq('is_latest', true), eq('is_deleted', false)] as const;
}

/** Records the supplier's current price of each product. The last line of a product decides. */
export function buildSupplierLinkUpsertOpsSync(
  database: Database,
  { tenantId, supplierId, items, existingLinks }: SupplierLinkUpserts<RowOf<ProductSupplier>>,
): ProductSupplier[] {
  // If several links are on one product, the last in the list is the one that gets updated.
  const links = new Map(existingLinks.map((link) => [link.product_business_id, link]));
  const last = lastItemsBy(items, ({ productBusinessId }) => productBusinessId);
  return last.flatMap((item) => {
    const link = links.get(item.productBusinessId);
    const quote = quoteFromUpsertItem(item);
    if (link) {
      // An unchanged quote adds no version; flatMap drops the empty list.
      if (!supplierLinkQuoteChanged(link, quote)) return [];
      return prepareNextSupplierVersion(database, link, { eventType: 'price_updated', updates: quote });
    }
    const { productBusinessId } = item;
    return prepareNewRow(database, ProductSupplier, {
      ...newLink(tenantId, supplierId, quote),
      productBusinessId,
    });
  });
}

/** Records the supplier's current price of each SKU. */
export function buildSkuSupplierLinkUpsertOpsSync(
  database: Database,
  { tenantId, supplierId, items, existingLinks }: SupplierLinkUpserts<RowOf<ProductSkuSupplier>>,
): ProductSkuSupplier[] {
  // Keyed by SKU, so two sizes of one product can have different prices, such as 10 and 11, where
  // the product's link has only the last.
  const links = new Map(existingLinks.map((link) => [link.sku_business_id, link]));
  const last = lastItemsBy(items, ({ skuBusinessId }) => skuBusinessId);
  return last.flatMap((item) => {
    const link = links.get(item.skuBusinessId);
    const quote = quoteFromUpsertItem(item);
    if (link) {
      // As for products, buying again at the same quote writes nothing.
      if (!supplierLinkQuoteChanged(link, quote)) return [];
      return prepareNextSkuSupplierVersion(database, link, { eventType: 'price_updated', updates: quote });
    }
    const { productBusinessId, skuBusinessId } = item;
    return prepareNewRow(database, ProductSkuSupplier, {
      ...newLink(tenantId, supplierId, quote),
      productBusinessId,
      skuBusinessId,
    });
  });
}

/**
 * Setting a key again in a Map replaces its value but not its place: lines A at 10, B at 5, A at
 * 12 give A at 12, then B at 5. Unpriced lines are dropped first, so one at the end can't hide an
 * earlier price.
 */
function lastItemsBy(
  items: readonly SupplierLinkItem[],
  keyOf: (item: SupplierLinkItem) => string,
): readonly SupplierLinkItem[] {
  const priced = items.filter(({ unitPrice }) => isFiniteNumber(unitPrice));
  return [...new Map(priced.map((item) => [keyOf(item), item])).values()];
}

/**
 * The line's unit price becomes the supplier's price; the pack fields go along, as they say what
 * unit it is for.
 */
function quoteFromUpsertItem({ unitPrice, ...pack }: SupplierLinkItem): SupplierLinkQuote {
  return buildSupplierLinkQuotePayload({ ...pack, supplierPrice: unitPrice });
}

/**
 * The quote is spread first, so the fields below win over any of the same name. Each new link gets
 * an id of its own and is marked as default.
 */
function newLink(tenantId: string, supplierId: string, quote: SupplierLinkQuote) {
  return {
    ...quote,
    ...firstHeadVersion(),
    tenantId,
    supplierId,
    businessId: generateId(),
    isDefault: true,
  };
}
