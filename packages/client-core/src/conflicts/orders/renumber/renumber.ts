import { type Database, eq, type Model, notEq } from '@marwinto/object-store';
import { generateFreeBillNo } from '../../../documents/index.ts';
import {
  commitPreparedMutationBatch,
  noticeOfRow,
  prepareDbMutationPlanUpdateOps,
  readModelTenantId,
  runSyncMutationWrite,
  writeWithSyncNotices,
} from '../../../sync/index.ts';
import { renumberCommandAttempt } from '../../../trading/index.ts';
import { billNoPrefixForOrderTable, isOrderTable } from '../aggregate/index.ts';
import { collectRowsNamingOrder } from '../side-effects/index.ts';
import { planRenumberOrderAggregate } from './plan.ts';

export interface RenumberedOrder {
  readonly oldBillNo: string;
  readonly newBillNo: string;
  readonly tenantId: string;
}

/** Keeps a document whose number another device has used first: it gets a new one and is pushed again. */
export async function renumberUnsyncedOrderAggregate(
  database: Database,
  params: { readonly orderTable: string; readonly oldBillNo: string; readonly tenantId: string },
): Promise<RenumberedOrder> {
  const { orderTable, oldBillNo } = params;
  if (!isOrderTable(orderTable)) throw new Error(`[OrderAggregate] ${orderTable} is not an order table`);
  const tenantId = resolveOrderAggregateTenantId(database, orderTable, oldBillNo, params.tenantId);
  const newBillNo = generateFreeBillNo(database, {
    table: orderTable,
    tenantId,
    prefix: billNoPrefixForOrderTable(orderTable),
  });
  const reason = reasonOfNewBillNo(oldBillNo, newBillNo);
  await runSyncMutationWrite(database, () => {
    const aggregate = collectRowsNamingOrder(database, { orderTable, billNo: oldBillNo, tenantId });
    const [first] = aggregate.headerRecords;
    if (!first) throw new Error(`[OrderAggregate] no unsynced header for ${orderTable}/${oldBillNo}`);
    const notice = noticeOfRow(orderTable, { ...first.raw, bill_no: newBillNo }, reason);
    writeWithSyncNotices(database, [notice], () =>
      commitPreparedMutationBatch(
        database,
        prepareDbMutationPlanUpdateOps(planRenumberOrderAggregate(aggregate, newBillNo)),
        () => moveAttempts(database, first, oldBillNo, newBillNo),
      ),
    );
  });
  return { oldBillNo, newBillNo, tenantId };
}

/** What the user is told: the ticket has the old number. */
export function reasonOfNewBillNo(oldBillNo: string, newBillNo: string): string {
  return `单号 ${oldBillNo} 已被其他设备使用，本单已改为 ${newBillNo}`;
}

/** Whoever has written the document goes on to look for it by its number, also if the program is killed now. */
function moveAttempts(database: Database, { raw }: Model, oldBillNo: string, newBillNo: string): void {
  const scope = { tenantId: String(raw.tenant_id), shopId: String(raw.shop_id ?? raw.source_shop_id) };
  renumberCommandAttempt(database, scope, oldBillNo, newBillNo);
}

function resolveOrderAggregateTenantId(
  database: Database,
  orderTable: string,
  billNo: string,
  tenantId = '',
): string {
  if (tenantId.trim()) return tenantId.trim();
  const header = database
    .collectionNamed(orderTable)
    .query(eq('bill_no', billNo), notEq('_status', 'synced'))
    .first();
  const found = header ? readModelTenantId(header) : '';
  if (!found) throw new Error(`[OrderAggregate] tenant_id missing for ${orderTable}/${billNo}`);
  return found;
}
