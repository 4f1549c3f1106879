import type { SyncRecord } from '@marwinto/shared/sync';
import type { RowStore } from '../store/index.ts';

/** A product with the rows that hang on it, because a client that takes its edit back gives up theirs too. */
export function readProductWithHeads(rows: RowStore, tenantId: string, product: SyncRecord): SyncRecord {
  const match = { product_business_id: String(product.businessId) };
  const heads = (table: string) => rows.selectLive(table, tenantId, match);
  return {
    ...product,
    skuHeads: heads('product_skus'),
    supplierHeads: heads('product_suppliers'),
    skuSupplierHeads: heads('product_sku_suppliers'),
  };
}
