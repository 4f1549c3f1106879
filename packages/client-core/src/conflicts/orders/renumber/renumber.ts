/*
 * Moves an unsynced document to a free number and stores the result. The tenant is settled first,
 * because the new number is drawn for it; then the rows are collected, planned and committed
 * within one sync write. The commit is shared with the renumbering of money, so both change rows,
 * command attempt and notice in the same way.
 */
import { type Database, eq, type Model, notEq } from '@marwinto/object-store';
import { generateFreeBillNo, renumberOwnVoids } from '../../../documents/index.ts';
import {
  commitPreparedMutationBatch,
  type DbMutationPlan,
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

/**
 * Here tenantId is the one that was found, which callers need when they had none to give.
 */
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
  await runSyncMutationWrite(database, () => {
    // Collected inside the write, so that the rows are as they stand now and not as they were when
    // the conflict came in.
    const aggregate = collectRowsNamingOrder(database, { orderTable, billNo: oldBillNo, tenantId });
    const [first] = aggregate.headerRecords;
    // Without a waiting header there is no document to keep, and the error ends the write before
    // anything is changed.
    if (!first) throw new Error(`[OrderAggregate] no unsynced header for ${orderTable}/${oldBillNo}`);
    commitNewBillNo(first, planRenumberOrderAggregate(aggregate, newBillNo), oldBillNo, newBillNo);
  });
  return { oldBillNo, newBillNo, tenantId };
}

/** Stores a document's new number, and tells the user, whose ticket has the old one. */
export function commitNewBillNo(
  { collection, raw }: Model,
  plan: DbMutationPlan,
  oldBillNo: string,
  newBillNo: string,
): void {
  const { database, table } = collection;
  const reason = `单号 ${oldBillNo} 已被其他设备使用，本单已改为 ${newBillNo}`;
  // The row still holds the old number at this point, so the notice is made from a copy with the
  // new one.
  const notice = noticeOfRow(table.name, { ...raw, bill_no: newBillNo }, reason);
  // Rows without a shop_id are placed by their source_shop_id, as the attempt is looked up by
  // tenant and shop.
  const scope = { tenantId: String(raw.tenant_id), shopId: String(raw.shop_id ?? raw.source_shop_id) };
  writeWithSyncNotices(database, [notice], () =>
    commitPreparedMutationBatch(database, prepareDbMutationPlanUpdateOps(plan), () => {
      // Stored in the same write, so that the document's form finds it by its number even if the program is killed now.
      renumberCommandAttempt(database, scope, oldBillNo, newBillNo);
      // Voids made here that refer to the old number have to follow within the same write too.
      renumberOwnVoids(database, table.name, oldBillNo, newBillNo);
    }),
  );
}

function resolveOrderAggregateTenantId(
  database: Database,
  orderTable: string,
  billNo: string,
  tenantId = '',
): string {
  // A tenant given by the caller is taken as it is, trimmed, without a look at the rows.
  if (tenantId.trim()) return tenantId.trim();
  // Otherwise the waiting header with this number tells the tenant. Synced rows are skipped, since
  // they may be the other document that has the number.
  const header = database
    .collectionNamed(orderTable)
    .query(eq('bill_no', billNo), notEq('_status', 'synced'))
    .first();
  const found = header ? readModelTenantId(header) : '';
  if (!found) throw new Error(`[OrderAggregate] tenant_id missing for ${orderTable}/${billNo}`);
  return found;
}
