import type { Database, RowOf } from '@marwinto/object-store';
import { isStockMutatingInventoryCheck } from '@marwinto/shared/stock';
import { InventoryCheck, InventoryCheckDetail, StockMovement } from '../../database/index.ts';
import { readPendingRows } from '../helpers/index.ts';

/** A stock count that was made here and that the server doesn't know yet. */
export interface PendingInventoryCheck {
  readonly header: RowOf<InventoryCheck>;
  readonly details: readonly RowOf<InventoryCheckDetail>[];
  readonly movements: readonly RowOf<StockMovement>[];
}

/** The pending counts that change the stock, in their first version. */
export function fetchPendingChecks(database: Database): PendingInventoryCheck[] {
  const headers = readPendingRows(database, InventoryCheck).filter(isNewVersion);
  if (headers.length === 0) return [];
  const details = Map.groupBy(readPendingRows(database, InventoryCheckDetail).filter(isNewVersion), (row) =>
    billKey(row.tenant_id, row.bill_no),
  );
  const movements = Map.groupBy(
    readPendingRows(database, StockMovement).filter(
      ({ _status, reference_type, is_deleted }) =>
        _status === 'created' && reference_type === 'inventory_check' && !is_deleted,
    ),
    (row) => billKey(row.tenant_id, row.reference_no),
  );
  return headers
    .map((header) => {
      const key = billKey(header.tenant_id, header.bill_no);
      return { header, details: details.get(key) ?? [], movements: movements.get(key) ?? [] };
    })
    .filter(
      (check) =>
        check.details.length > 0 &&
        isStockMutatingInventoryCheck({
          status: check.header.status,
          hasMovements: check.movements.length > 0,
        }),
    );
}

function isNewVersion({
  _status,
  event_type,
  is_latest,
  is_deleted,
}: Pick<RowOf<InventoryCheck>, '_status' | 'event_type' | 'is_latest' | 'is_deleted'>): boolean {
  return _status === 'created' && event_type === 'created' && is_latest && !is_deleted;
}

/** Joins the rows of one bill. */
export function billKey(tenantId: string, billNo: string): string {
  return JSON.stringify([tenantId, billNo]);
}
