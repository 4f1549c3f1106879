/*
 * Looks up facts about given products in a few set-based queries instead of one query per product.
 * describeProducts reads the products, supplier links and balances at once and returns a function
 * that puts them together from maps in memory. loadProductFacts is the smaller lookup, for codes
 * and spec modes alone. Both pass the ids as one JSON array, so the SQL text doesn't grow with the
 * list.
 */
import type { Database } from '@marwinto/object-store';
import { quantityFromTicks, sqlRoundHalfUpQuantityTicks } from '@marwinto/shared/money';
import { SUPPLIER_NAME } from '../reads/index.ts';
import type { StockScope } from './stock-values.ts';

export interface LinkedSupplier {
  /** Null where the supplier's own row is missing. */
  readonly supplierName: string | null;
  readonly supplierPrice: number | null;
  readonly isDefault: boolean;
}

export interface ProductDescription {
  readonly categoryName: string | null;
  readonly costPrice: number | null;
  readonly measureUnit: string | null;
  /** The stock in the shop, or in all. */
  readonly inventory: number;
  /** The suppliers in the order in which they were linked. */
  readonly suppliers: readonly LinkedSupplier[];
}

/**
 * The base of each description, so that a product without a current row still gets a complete
 * object.
 */
const UNKNOWN: ProductDescription = {
  categoryName: null,
  costPrice: null,
  measureUnit: null,
  inventory: 0,
  suppliers: [],
};

/** Describes the few products of a list. Their balances are up to date. */
export function describeProducts(
  { storage }: Database,
  { tenantId, shopId }: StockScope,
  productBusinessIds: readonly string[],
): (productBusinessId: string) => ProductDescription {
  // An empty list becomes [], for which json_each yields no rows, so the queries find nothing.
  const ids = JSON.stringify(productBusinessIds);
  // In SQLite, cross join fixes the order of the loops: the wanted ids come first, and each is
  // looked up in products. The unary plus keeps the other conditions from being used for an index,
  // which leaves business_id to drive the lookup.
  const products = storage.all<Omit<ProductDescription, 'inventory' | 'suppliers'> & { id: string }>(
    `select p.business_id as id, c.name as categoryName, p.cost_price as costPrice, p.measure_unit as measureUnit
    from json_each(?) wanted cross join products p on p.business_id = wanted.value
      and +p.tenant_id = ? and +p.is_latest = 1 and +p.is_deleted = 0
    left join product_categories c on c.id = p.category_id`,
    [ids, tenantId],
  );
  // The order by rowid matters: Map.groupBy keeps it within each product, which gives the
  // suppliers their order of linking.
  const links = storage.all<Omit<LinkedSupplier, 'isDefault'> & { id: string; isDefault: 0 | 1 }>(
    `select l.product_business_id as id, ${SUPPLIER_NAME} as supplierName, l.supplier_price as supplierPrice,
      l.is_default as isDefault
    from json_each(?) wanted cross join product_suppliers l on l.product_business_id = wanted.value
      and +l.tenant_id = ? and +l.is_latest = 1 and +l.is_deleted = 0
    left join suppliers s on s.id = l.supplier_id order by l.rowid`,
    [ids, tenantId],
  );
  // The shop condition and its parameter depend on the same test and must change together.
  // Quantities are summed as whole ticks, so fractions don't drift.
  const balances = storage.all<{ id: string; ticks: number }>(
    `select b.product_business_id as id, sum(${sqlRoundHalfUpQuantityTicks('b.total_quantity')}) as ticks
    from json_each(?) wanted cross join product_inventory_balances b on b.product_business_id = wanted.value
      and +b.tenant_id = ? ${shopId ? 'and +b.shop_id = ?' : ''} group by b.product_business_id`,
    [ids, tenantId, ...(shopId ? [shopId] : [])],
  );
  const productsById = new Map(products.map(({ id, ...product }) => [id, product]));
  const linksById = Map.groupBy(links, ({ id }) => id);
  const stock = new Map(balances.map(({ id, ticks }) => [id, quantityFromTicks(ticks)]));
  return (id) => ({
    ...UNKNOWN,
    ...productsById.get(id),
    inventory: stock.get(id) ?? 0,
    suppliers: (linksById.get(id) ?? []).map(({ supplierName, supplierPrice, isDefault }) => ({
      supplierName,
      supplierPrice,
      isDefault: isDefault === 1,
    })),
  });
}

/** The codes that the products have now. */
export function loadProductFacts(
  { storage }: Database,
  tenantId: string,
  productBusinessIds: Iterable<string>,
): ReadonlyMap<string, { readonly code: string; readonly specMode: string | null }> {
  // Repeated ids are dropped first, as json_each would join the product once for each. An id
  // without a current row is absent from the map.
  const products = storage.all<{ id: string; code: string; specMode: string | null }>(
    `select p.business_id as id, p.code, p.spec_mode as specMode from json_each(?) wanted
    cross join products p on p.business_id = wanted.value
      and +p.tenant_id = ? and +p.is_latest = 1 and +p.is_deleted = 0`,
    [JSON.stringify([...new Set(productBusinessIds)]), tenantId],
  );
  return new Map(products.map(({ id, ...product }) => [id, product]));
}
