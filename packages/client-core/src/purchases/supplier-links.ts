import { type Database, eq, generateId, type Model, type RowOf } from '@marwinto/object-store';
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

/** What a line of a purchase says about the supplier's prices. */
export interface SupplierLinkItem extends LinePackFields {
  readonly productBusinessId: string;
  readonly skuBusinessId: string;
  readonly unitPrice: number;
}

interface SupplierLinkUpserts<Link> {
  readonly tenantId: string;
  readonly supplierId: string;
  readonly items: readonly SupplierLinkItem[];
  readonly existingLinks: readonly Link[];
}

/** The links that are missing so far, and the changes of the others, for the turn of the write. */
export interface SupplierLinkOps {
  readonly added: readonly Model[];
  readonly prepareChanges: () => readonly Model[];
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

/** One for each SKU, though devices that worked apart may have made several. */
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

function liveOf(supplierId: string) {
  return [eq('supplier_id', supplierId), eq('is_latest', true), eq('is_deleted', false)] as const;
}

/** Records what the supplier asks for each product now. The last line of a product decides. */
export function buildSupplierLinkUpsertOpsSync(
  database: Database,
  { tenantId, supplierId, items, existingLinks }: SupplierLinkUpserts<RowOf<ProductSupplier>>,
): SupplierLinkOps {
  return upsertLinks({
    items: lastItemsBy(items, ({ productBusinessId }) => productBusinessId),
    links: new Map(existingLinks.map((link) => [link.product_business_id, link])),
    keyOf: ({ productBusinessId }) => productBusinessId,
    add: ({ productBusinessId }, quote) =>
      prepareNewRow(database, ProductSupplier, {
        ...newLink(tenantId, supplierId, quote),
        productBusinessId,
      }),
    change: (link, updates) =>
      prepareNextSupplierVersion(database, link, { eventType: 'price_updated', updates }),
  });
}

/** The same for each SKU. */
export function buildSkuSupplierLinkUpsertOpsSync(
  database: Database,
  { tenantId, supplierId, items, existingLinks }: SupplierLinkUpserts<RowOf<ProductSkuSupplier>>,
): SupplierLinkOps {
  return upsertLinks({
    items: lastItemsBy(items, ({ skuBusinessId }) => skuBusinessId),
    links: new Map(existingLinks.map((link) => [link.sku_business_id, link])),
    keyOf: ({ skuBusinessId }) => skuBusinessId,
    add: ({ productBusinessId, skuBusinessId }, quote) =>
      prepareNewRow(database, ProductSkuSupplier, {
        ...newLink(tenantId, supplierId, quote),
        productBusinessId,
        skuBusinessId,
      }),
    change: (link, updates) =>
      prepareNextSkuSupplierVersion(database, link, { eventType: 'price_updated', updates }),
  });
}

function upsertLinks<Link extends Parameters<typeof supplierLinkQuoteChanged>[0]>({
  items,
  links,
  keyOf,
  add,
  change,
}: {
  readonly items: readonly SupplierLinkItem[];
  readonly links: ReadonlyMap<string, Link>;
  readonly keyOf: (item: SupplierLinkItem) => string;
  readonly add: (item: SupplierLinkItem, quote: SupplierLinkQuote) => Model;
  readonly change: (link: Link, quote: SupplierLinkQuote) => Model;
}): SupplierLinkOps {
  const quoted = items.map((item) => ({
    item,
    link: links.get(keyOf(item)),
    quote: quoteFromUpsertItem(item),
  }));
  return {
    added: quoted.flatMap(({ item, link, quote }) => (link ? [] : add(item, quote))),
    prepareChanges: () =>
      quoted.flatMap(({ link, quote }) =>
        link && supplierLinkQuoteChanged(link, quote) ? change(link, quote) : [],
      ),
  };
}

function lastItemsBy(
  items: readonly SupplierLinkItem[],
  keyOf: (item: SupplierLinkItem) => string,
): readonly SupplierLinkItem[] {
  const priced = items.filter(({ unitPrice }) => isFiniteNumber(unitPrice));
  return [...new Map(priced.map((item) => [keyOf(item), item])).values()];
}

function quoteFromUpsertItem({ unitPrice, ...pack }: SupplierLinkItem): SupplierLinkQuote {
  return buildSupplierLinkQuotePayload({ ...pack, supplierPrice: unitPrice });
}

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
