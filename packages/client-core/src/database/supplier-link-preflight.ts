import { type AnyRow, type Database, eq, type Model, type ModelClass } from '@marwinto/object-store';
import { evaluateProductSkuSupplierParentIntegrity } from '@marwinto/shared/write-policy';
import { refusedForSync } from './errors.ts';
import { operationOf } from './prepared-models.ts';
import { findLatestByBusinessId } from './queries.ts';
import { Product, ProductSku, ProductSkuSupplier } from './schema/catalogue.ts';
import { Supplier } from './schema/partners.ts';

type ParentRow = AnyRow & { tenant_id: string; is_deleted: boolean };

/** Refuses to link a SKU to a supplier when the product, the SKU or the supplier is not there. */
export function assertSupplierLinkParents(database: Database, tenantId: string, ops: readonly Model[]): void {
  const links = ops.filter((op) => op instanceof ProductSkuSupplier);
  if (links.length === 0) return;

  const tenantOps = ops.filter(({ raw }) => (raw as AnyRow).tenant_id === tenantId);
  const findProduct = parentFinder(tenantOps, Product, 'business_id', (id) =>
    findLatestByBusinessId(database, Product, tenantId, id),
  );
  const findSku = parentFinder(tenantOps, ProductSku, 'business_id', (id) =>
    findLatestByBusinessId(database, ProductSku, tenantId, id),
  );
  const findSupplier = parentFinder(tenantOps, Supplier, 'id', (id) =>
    database
      .collection(Supplier)
      .query(eq('id', id), eq('tenant_id', tenantId), eq('is_deleted', false))
      .firstRow(),
  );

  for (const { productBusinessId, skuBusinessId, supplierId, isDeleted } of links) {
    const sku = findSku(skuBusinessId);
    const verdict = evaluateProductSkuSupplierParentIntegrity({
      tenantId,
      refs: { productBusinessId, skuBusinessId, supplierId },
      resolved: {
        product: findProduct(productBusinessId),
        sku: sku && { productBusinessId: sku.product_business_id },
        supplier: { tenantId: findSupplier(supplierId)?.tenant_id },
      },
      linkIsDeleted: isDeleted,
    });
    if (!verdict.ok) throw refusedForSync(verdict.message);
  }
}

/** A parent may come or go in the same write, so its rows are asked before the stored ones, and each only once. */
function parentFinder<Row extends ParentRow>(
  ops: readonly Model[],
  model: ModelClass<Model<Row>>,
  key: 'id' | 'business_id',
  read: (id: string) => Readonly<Row> | null,
): (id: string) => Readonly<Row> | null {
  const known = new Map<unknown, Readonly<Row> | null>();
  for (const op of ops.filter((op): op is Model<Row> => op instanceof model)) {
    const isDeleted = op.raw.is_deleted || operationOf(op) === 'delete';
    if (isDeleted) known.set(op.raw[key], null);
    else if (op.raw.is_latest !== false) known.set(op.raw[key], op.raw);
  }
  return (id) => {
    if (!known.has(id)) known.set(id, read(id));
    return known.get(id) ?? null;
  };
}
