/*
 * Deletes products without removing their rows: each affected row gets a next version that records
 * the event. `loadProductSoftDeleteEntries` collects a product with its SKUs and supplier links,
 * and `prepareProductSoftDeleteOps` turns these entries into new versions and a log entry.
 * `partitionDeletableProductIds` is a separate step that sets protected products aside; the other
 * two don't check for them, so it has to be applied to the ids beforehand. The prepared rows are
 * returned for the caller to write.
 */
import {
  type AnyRow,
  type Database,
  eq,
  type Model,
  type ModelClass,
  type RowOf,
} from '@marwinto/object-store';
import { isInventorySaleProductCode } from '@marwinto/shared/tenant';
import {
  fetchByTenantAndFieldChunks,
  type Product,
  ProductSku,
  ProductSkuSupplier,
  ProductSupplier,
} from '../database/index.ts';
import type { OperationLogService } from '../master-data/index.ts';
import { fetchProductsByBusinessIds } from '../reads/index.ts';
import {
  prepareNextProductVersion,
  prepareNextSkuSupplierVersion,
  prepareNextSkuVersion,
  prepareNextSupplierVersion,
} from './heads.ts';

/**
 * The columns that the shared lookup below filters and groups by. A table must have them all to be
 * loaded through `fetchOwn`.
 */
type OwnedRow = AnyRow & {
  tenant_id: string;
  is_latest: boolean;
  is_deleted: boolean;
  product_business_id: string;
};

/**
 * Older versions and rows deleted before are left out, so they don't get another version.
 */
const LIVE = [eq('is_latest', true), eq('is_deleted', false)] as const;

/** A product with all rows that are deleted with it. */
export interface ProductSoftDeleteEntry {
  readonly productBusinessId: string;
  readonly current: RowOf<Product>;
  readonly skus: readonly RowOf<ProductSku>[];
  readonly suppliers: readonly RowOf<ProductSupplier>[];
  readonly skuSuppliers: readonly RowOf<ProductSkuSupplier>[];
}

export interface ProductSoftDeleteEntries {
  /** The products in the order in which they were asked for. */
  readonly found: readonly ProductSoftDeleteEntry[];
  /**
   * The ids for which no product was found. They are reported and not thrown, so the caller
   * decides whether the rest goes ahead.
   */
  readonly missing: readonly string[];
}

export function loadProductSoftDeleteEntries(
  database: Database,
  tenantId: string,
  productBusinessIds: readonly string[],
): ProductSoftDeleteEntries {
  // An id that is given twice would otherwise yield two entries, and with them two next versions
  // of the same row. The set keeps the order of first appearance.
  const ids = [...new Set(productBusinessIds)];
  const products = new Map(
    fetchProductsByBusinessIds(database, tenantId, ids).map((product) => [product.business_id, product]),
  );
  // One query by the ids of the found products serves them all, and the rows are then grouped by
  // product. This avoids a lookup per product and table.
  const fetchOwn = <M extends Model<OwnedRow>>(model: ModelClass<M>): Map<string, RowOf<M>[]> =>
    Map.groupBy(
      fetchByTenantAndFieldChunks(
        database,
        model,
        tenantId,
        'product_business_id',
        [...products.keys()],
        LIVE,
      ),
      (row) => row.product_business_id,
    );
  const skus = fetchOwn(ProductSku);
  const suppliers = fetchOwn(ProductSupplier);
  const skuSuppliers = fetchOwn(ProductSkuSupplier);
  return {
    found: ids.flatMap((productBusinessId) => {
      const current = products.get(productBusinessId);
      if (!current) return [];
      // A product without rows in a table has no group there, and gets an empty list so that the
      // entry can be mapped without checks.
      return {
        productBusinessId,
        current,
        skus: skus.get(productBusinessId) ?? [],
        suppliers: suppliers.get(productBusinessId) ?? [],
        skuSuppliers: skuSuppliers.get(productBusinessId) ?? [],
      };
    }),
    missing: ids.filter((id) => !products.has(id)),
  };
}

export function prepareProductSoftDeleteOps(
  database: Database,
  log: OperationLogService,
  { tenantId, userId }: { readonly tenantId: string; readonly userId: string },
  entries: readonly ProductSoftDeleteEntry[],
): Model[] {
  // The product and its SKUs are marked as deleted, while the links to suppliers are archived.
  const deleted = { eventType: 'deleted' };
  const archived = { eventType: 'archived' };
  // Each entry gives its rows in a fixed order, ending with one log entry per product however many
  // SKUs it has. The ops of a product should be written together, or links would outlive it.
  return entries.flatMap(({ productBusinessId, current, skus, suppliers, skuSuppliers }) => [
    prepareNextProductVersion(database, current, deleted),
    ...skus.map((sku) => prepareNextSkuVersion(database, sku, deleted)),
    ...suppliers.map((link) => prepareNextSupplierVersion(database, link, archived)),
    ...skuSuppliers.map((link) => prepareNextSkuSupplierVersion(database, link, archived)),
    log.prepareLogOp({
      tenantId,
      userId,
      operationType: 'delete',
      module: 'product',
      action: 'delete_product',
      resourceType: 'product',
      resourceId: productBusinessId,
    }),
  ]);
}

/** Sets the system's own product apart from those that may be deleted. */
export function partitionDeletableProductIds(
  database: Database,
  tenantId: string,
  productBusinessIds: readonly string[],
): { readonly candidateIds: readonly string[]; readonly hasSystemProtected: boolean } {
  const isProtected = ({ code }: RowOf<Product>) => isInventorySaleProductCode(code);
  // The codes have to be read from the stored products, since an id alone doesn't show whether a
  // product is protected.
  const products = fetchProductsByBusinessIds(database, tenantId, productBusinessIds);
  const protectedIds = new Set(products.filter(isProtected).map((product) => product.business_id));
  // Filtering the original list keeps its order, its duplicates and ids that match no product.
  // Unknown ids thus remain candidates, and `loadProductSoftDeleteEntries` reports them as
  // missing.
  return {
    candidateIds: productBusinessIds.filter((id) => !protectedIds.has(id)),
    hasSystemProtected: protectedIds.size > 0,
  };
}
