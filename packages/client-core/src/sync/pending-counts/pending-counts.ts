import { type Database, quoteIdentifier } from '@marwinto/object-store';
import { ValidationError } from '../../database/index.ts';

export interface PendingCounts {
  readonly pendingSales: number;
  readonly pendingMasterData: number;
  readonly pendingPurchases: number;
  readonly pendingInventory: number;
  readonly pendingFinance: number;
}

export interface PendingScope {
  readonly tenantId: string;
  readonly shopId: string;
}

/** How many rows of the shop the server doesn't have yet. Master data belong to all shops of the tenant. */
export function countPendingChanges(database: Database, { tenantId, shopId }: PendingScope): PendingCounts {
  const ofTenant = (...tables: readonly string[]) =>
    tables.reduce((sum, table) => sum + countUnsynced(database, table, tenantId), 0);
  const ofShop = (...tables: readonly string[]) =>
    tables.reduce((sum, table) => sum + countUnsynced(database, table, tenantId, shopId), 0);
  return {
    pendingSales: ofShop('sales_orders', 'sales_exchanges'),
    pendingMasterData: ofTenant('products', 'product_skus', 'product_suppliers', 'customers', 'suppliers'),
    pendingPurchases: ofShop('purchase_orders', 'purchase_returns'),
    pendingInventory: ofShop('inventory_checks', 'inventory_transfers'),
    pendingFinance: ofShop('receipts', 'payments', 'expenses', 'settlement_allocations'),
  };
}

/** Rows marked as deleted count too: the server still has them. */
export function countUnsynced(
  { storage, collections }: Database,
  table: string,
  tenantId: string,
  shopId?: string,
): number {
  if (!collections.has(table)) return 0;
  // The plus signs keep SQLite on the index of the few pending rows.
  const ofShop = shopId === undefined ? '' : ' and +shop_id = ?';
  const sql = `select count(*) as rows from ${quoteIdentifier(table)} where _status <> 'synced' and +tenant_id = ?${ofShop}`;
  const params = shopId === undefined ? [tenantId] : [tenantId, shopId];
  return storage.first<{ rows: number }>(sql, params)?.rows ?? 0;
}

/** Throws while anything in the database waits to be pushed, whoever wrote it. */
export function assertNoPendingChanges({ storage, collections }: Database): void {
  for (const table of collections.keys()) {
    const sql = `select 1 from ${quoteIdentifier(table)} where _status <> 'synced' limit 1`;
    if (storage.first(sql)) throw new ValidationError('本机还有未上传的数据，请先完成同步');
  }
}
