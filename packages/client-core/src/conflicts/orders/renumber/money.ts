/*
 * Gives a waiting receipt, payment or expense a new number and carries it into the rows that
 * belong to it. The row is read, the number drawn and the changes collected inside one sync write,
 * and commitNewBillNo then stores them with the notice to the user.
 */
import type { Database, Model } from '@marwinto/object-store';
import { emptyDbMutationPlan, runSyncMutationWrite } from '../../../sync/index.ts';
import { type CommandAttemptAction, drawBillNo } from '../../../trading/index.ts';
import { financeSourceBillNo, type MoneyTable } from '../aggregate/index.ts';
import { collectRowsOfMoney } from '../side-effects/index.ts';
import { commitNewBillNo } from './renumber.ts';

/**
 * The action whose numbering a table uses, so that the new number is of the same kind as the old
 * one.
 */
const CREATED_BY: Readonly<Record<MoneyTable, CommandAttemptAction>> = {
  receipts: 'createReceipt',
  payments: 'createPayment',
  expenses: 'createExpense',
};

/** Keeps a receipt, payment or expense whose number another device has used first. */
export async function renumberUnsyncedMoney(
  database: Database,
  table: MoneyTable,
  id: string,
): Promise<void> {
  await runSyncMutationWrite(database, () => {
    const row = database.collectionNamed(table).findOptional(id);
    // Checked inside the write, as the row may have been removed or synced since the conflict was
    // found. Then there is nothing to do, and no error.
    if (row?.raw._status !== 'created') return;
    const oldBillNo = financeSourceBillNo(String(row.raw.bill_no), table);
    const newBillNo = drawBillNo(database, String(row.raw.tenant_id), CREATED_BY[table]);
    const fieldUpdates = [row, ...collectRowsOfMoney(database, row)].map((record) => ({
      record,
      assignments: renamed(record, oldBillNo, newBillNo),
    }));
    commitNewBillNo(row, { ...emptyDbMutationPlan(), fieldUpdates }, oldBillNo, newBillNo);
  });
}

/** The fields in which a row names the money, with the new number. A prefix before the number stays. */
function renamed({ raw }: Model, oldBillNo: string, newBillNo: string): Readonly<Record<string, string>> {
  const changes = ['bill_no', 'reference_no', 'source_bill_no'].flatMap((column) => {
    const text = raw[column];
    // With RC-1 becoming RC-9, 'RCT-RC-1' turns into 'RCT-RC-9'. Columns without the number are
    // left out of the assignments.
    return typeof text === 'string' && text.includes(oldBillNo)
      ? [[column, text.replaceAll(oldBillNo, newBillNo)] as const]
      : [];
  });
  return Object.fromEntries(changes);
}
