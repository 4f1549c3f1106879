import type { AnyRow, Database, Model } from '@marwinto/object-store';
import { evaluateProductSkuSupplierParentIntegrity } from '@marwinto/shared/write-policy';
import { refusedForSync } from './errors.ts';
import { operationOf } from './prepared-models.ts';
import { Product, ProductSku, ProductSkuSupplier } from './schema/catalogue.ts';
import { Supplier } from './schema/partners.ts';

/** A row that a link names, as far as the link depends on it. */
interface Parent {
  readonly id: string;
  readonly tenantId: string;
  /** The product of a SKU. */
  readonly productBusinessId?: string;
}

/** The queries for parents read only the columns that count, since a delivery can name many SKUs. */
const PARENTS = {
  product: {
    model: Product,
    key: 'business_id',
    sql: `select business_id as id, tenant_id as tenantId from products where is_latest = 1`,
  },
  sku: {
    model: ProductSku,
    key: 'business_id',
    sql: `select business_id as id, tenant_id as tenantId, product_business_id as productBusinessId
      from product_skus where is_latest = 1`,
  },
  supplier: { model: Supplier, key: 'id', sql: 'select id, tenant_id as tenantId from suppliers where true' },
} as const;

/** Refuses to link a SKU to a supplier when the product, the SKU or the supplier is not there. */
export function assertSupplierLinkParents(database: Database, tenantId: string, ops: readonly Model[]): void {
  const links = ops.filter((op) => op instanceof ProductSkuSupplier);
  if (links.length === 0) return;

  const tenantOps = ops.filter(({ raw }) => (raw as AnyRow).tenant_id === tenantId);
  const find = (kind: keyof typeof PARENTS, ids: readonly string[]) =>
    findParents(database, tenantId, tenantOps, kind, ids);
  const products = find(
    'product',
    links.map((link) => link.productBusinessId),
  );
  const skus = find(
    'sku',
    links.map((link) => link.skuBusinessId),
  );
  const suppliers = find(
    'supplier',
    links.map((link) => link.supplierId),
  );

  for (const { productBusinessId, skuBusinessId, supplierId, isDeleted } of links) {
    const verdict = evaluateProductSkuSupplierParentIntegrity({
      tenantId,
      refs: { productBusinessId, skuBusinessId, supplierId },
      resolved: {
        product: products.get(productBusinessId),
        sku: skus.get(skuBusinessId),
        supplier: suppliers.get(supplierId),
      },
      linkIsDeleted: isDeleted,
    });
    if (!verdict.ok) throw refusedForSync(verdict.message);
  }
}

/** A parent may come or go in the same write, so its rows are asked before the stored ones. */
function findParents(
  { storage }: Database,
  tenantId: string,
  ops: readonly Model[],
  kind: keyof typeof PARENTS,
  ids: readonly string[],
): ReadonlyMap<string, Parent | null> {
  const { model, key, sql } = PARENTS[kind];
  const parents = new Map<string, Parent | null>();
  for (const op of ops) {
    if (!(op instanceof model)) continue;
    const raw: AnyRow = op.raw;
    const id = String(raw[key]);
    const isDeleted = raw.is_deleted === true || operationOf(op) === 'delete';
    if (isDeleted) parents.set(id, null);
    else if (raw.is_latest !== false) {
      parents.set(id, { id, tenantId, productBusinessId: String(raw.product_business_id) });
    }
  }
  const missing = [...new Set(ids)].filter((id) => !parents.has(id));
  const stored = storage.all<Parent>(
    `${sql} and is_deleted = 0 and _status <> 'deleted' and tenant_id = ?
    and ${key} in (select value from json_each(?))`,
    [tenantId, JSON.stringify(missing)],
  );
  for (const parent of stored) parents.set(parent.id, parent);
  return parents;
}
