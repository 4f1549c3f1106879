import type { Database, ModelClass } from '@marwinto/object-store';
import {
  detectProductCodeIdentityPullConflict,
  detectProductSkuIdentityPullConflict,
  detectProductSkuSupplierIdentityPullConflict,
  type IdentityConflict,
  indexRecordsByTrimmedField,
  listActiveIncomingProductAggregateRows,
  readSyncRecordField,
  type SyncChangeSet,
  type SyncRecord,
} from '@marwinto/shared/sync';
import { Product, ProductSku, ProductSkuSupplier } from '../../../database/index.ts';
import { readPendingRows } from '../../../sync/index.ts';

type RowsByKey = ReadonlyMap<string, readonly SyncRecord[]>;

/** The products of a tenant that wait here to be pushed: only they can clash with what a pull brings. */
export interface ProductPullLocalSnapshot {
  /** Includes deleted products, which still hold their code. */
  readonly productsByCode: RowsByKey;
  readonly skusByProduct: RowsByKey;
  readonly skuLinksBySupplier: RowsByKey;
}

export function loadProductPullLocalSnapshot(database: Database, tenantId: string): ProductPullLocalSnapshot {
  const pending = (model: ModelClass): SyncRecord[] =>
    readPendingRows(database, model).filter((row) => row.tenant_id === tenantId && row.is_latest === true);
  const isLive = ({ is_deleted }: SyncRecord) => is_deleted !== true;
  return {
    productsByCode: indexRecordsByTrimmedField(pending(Product), 'code'),
    skusByProduct: indexRecordsByTrimmedField(pending(ProductSku).filter(isLive), 'productBusinessId'),
    skuLinksBySupplier: indexRecordsByTrimmedField(pending(ProductSkuSupplier).filter(isLive), 'supplierId'),
  };
}

/** Finds the row that was created here for the same thing as the pulled one, under another business id. */
export function detectProductPullConflicts({
  table,
  incomingRecord,
  changes,
  localSnapshot,
}: {
  readonly table: string;
  readonly incomingRecord: SyncRecord;
  /** All changes that the pull brings. */
  readonly changes: SyncChangeSet;
  /** The snapshot of the row's tenant. */
  readonly localSnapshot: ProductPullLocalSnapshot;
}): IdentityConflict[] {
  const candidates = (rows: RowsByKey, ...fields: readonly string[]) =>
    rows.get(readSyncRecordField(incomingRecord, ...fields)) ?? [];
  const detect = (): IdentityConflict | undefined => {
    switch (table) {
      case 'products': {
        const localProducts = candidates(localSnapshot.productsByCode, 'code');
        if (localProducts.length === 0) return undefined;
        return detectProductCodeIdentityPullConflict({
          incomingRecord: enrichProductIncomingRecord(changes, incomingRecord),
          localProducts,
        });
      }
      case 'product_skus': {
        const localSkus = candidates(localSnapshot.skusByProduct, 'product_business_id');
        return detectProductSkuIdentityPullConflict({ incomingRecord, localSkus });
      }
      case 'product_sku_suppliers': {
        const localLinks = candidates(localSnapshot.skuLinksBySupplier, 'supplier_id');
        return detectProductSkuSupplierIdentityPullConflict({ incomingRecord, localLinks });
      }
      default:
        return undefined;
    }
  };
  const conflict = detect();
  return conflict ? [conflict] : [];
}

/** The pulled product with the pulled rows that hang on it. */
function enrichProductIncomingRecord(changes: SyncChangeSet, incomingRecord: SyncRecord): SyncRecord {
  const businessId = readSyncRecordField(incomingRecord, 'business_id');
  if (!businessId) return incomingRecord;
  const heads = {
    sku_heads: listActiveIncomingProductAggregateRows(changes, 'product_skus', businessId),
    supplier_heads: listActiveIncomingProductAggregateRows(changes, 'product_suppliers', businessId),
    sku_supplier_heads: listActiveIncomingProductAggregateRows(changes, 'product_sku_suppliers', businessId),
  };
  return {
    ...incomingRecord,
    ...Object.fromEntries(Object.entries(heads).filter(([, rows]) => rows.length > 0)),
  };
}
