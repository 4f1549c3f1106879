import type { Database, Model } from '@marwinto/object-store';
import {
  commitPreparedMutationBatch,
  emptyDbMutationPlan,
  noticeOfRow,
  prepareDbMutationPlanUpdateOps,
  runSyncMutationWrite,
  writeWithSyncNotices,
} from '../../../sync/index.ts';
import { drawBillNo, renumberCommandAttempt } from '../../../trading/index.ts';
import { financeSourceBillNo } from '../aggregate/index.ts';
import { collectRowsOfMoney } from '../side-effects/index.ts';
import { reasonOfNewBillNo } from './renumber.ts';

const CREATED_BY = {
  receipts: 'createReceipt',
  payments: 'createPayment',
  expenses: 'createExpense',
} as const;

/** The tables of money that is entered by itself, and not with a document. */
export type MoneyTable = keyof typeof CREATED_BY;

export function isMoneyTable(table: string): table is MoneyTable {
  return Object.hasOwn(CREATED_BY, table);
}

/** Keeps a receipt, payment or expense whose number another device has used first. */
export async function renumberUnsyncedMoney(
  database: Database,
  table: MoneyTable,
  id: string,
): Promise<void> {
  await runSyncMutationWrite(database, () => {
    const row = database.collectionNamed(table).findOptional(id);
    if (row?.raw._status !== 'created') return;
    const scope = { tenantId: String(row.raw.tenant_id), shopId: String(row.raw.shop_id) };
    const oldBillNo = financeSourceBillNo(String(row.raw.bill_no), table);
    const newBillNo = drawBillNo(database, scope.tenantId, CREATED_BY[table]);
    const notice = noticeOfRow(
      table,
      { ...row.raw, bill_no: newBillNo },
      reasonOfNewBillNo(oldBillNo, newBillNo),
    );
    const fieldUpdates = [row, ...collectRowsOfMoney(database, row)].map((record) => ({
      record,
      assignments: renamed(record, oldBillNo, newBillNo),
    }));
    writeWithSyncNotices(database, [notice], () =>
      commitPreparedMutationBatch(
        database,
        prepareDbMutationPlanUpdateOps({ ...emptyDbMutationPlan(), fieldUpdates }),
        () => renumberCommandAttempt(database, scope, oldBillNo, newBillNo),
      ),
    );
  });
}

/** The row's own number is that of the money too, after a prefix. */
function renamed({ raw }: Model, oldBillNo: string, newBillNo: string): Readonly<Record<string, string>> {
  const changes = ['bill_no', 'reference_no', 'source_bill_no'].flatMap((column) => {
    const text = raw[column];
    return typeof text === 'string' && text.includes(oldBillNo)
      ? [[column, text.replaceAll(oldBillNo, newBillNo)] as const]
      : [];
  });
  return Object.fromEntries(changes);
}
