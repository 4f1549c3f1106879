import type { Database, RowOf } from '@marwinto/object-store';
import { SettlementAllocation } from '../../../database/index.ts';
import { readPendingRows } from '../../../sync/index.ts';

export type AllocationRow = RowOf<SettlementAllocation>;

/** One document that money is allocated to. */
export interface SettledOrder {
  readonly table: string;
  readonly tenantId: string;
  readonly billNo: string;
}

/** The allocations that wait to be pushed. Few rows wait at any time, so they are found first and then sifted. */
export function fetchActiveUnsyncedLedgerRows(database: Database, order?: SettledOrder): AllocationRow[] {
  return readPendingRows(database, SettlementAllocation).filter(
    (row) =>
      !row.is_deleted &&
      (!order ||
        (row.order_table === order.table &&
          row.order_bill_no === order.billNo &&
          row.tenant_id === order.tenantId)),
  );
}
