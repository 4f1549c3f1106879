import { type Database, eq, type Model } from '@marwinto/object-store';
import { safeAdd, toCents } from '@marwinto/shared/money';
import { SettlementAllocation } from '../../../database/index.ts';
import { type DbMutationPlan, emptyDbMutationPlan, mergeDbMutationPlans } from '../../../sync/index.ts';
import type { AllocationRow } from './ledger.ts';

/** Takes dropped allocations out of the pending rows that would take them back. */
export function planReversalsWithout(database: Database, dropped: readonly AllocationRow[]): DbMutationPlan {
  const given = dropped.filter(({ action }) => action === 'allocate');
  const byLink = Map.groupBy(given, (row) => JSON.stringify([row.source_bill_no, row.order_bill_no]));
  return mergeDbMutationPlans(...Array.from(byLink.values(), (rows) => planReversal(database, rows)));
}

function planReversal(database: Database, rows: readonly AllocationRow[]): DbMutationPlan {
  const [{ source_bill_no, order_bill_no } = { source_bill_no: '', order_bill_no: '' }] = rows;
  const reversal = database
    .collection(SettlementAllocation)
    .query(eq('source_bill_no', source_bill_no), eq('order_bill_no', order_bill_no))
    .models()
    .find(isPendingReversal);
  const plan = emptyDbMutationPlan();
  if (!reversal) return plan;
  const amount = safeAdd(Number(reversal.raw.amount), ...rows.map((row) => row.amount));
  return toCents(amount) === 0
    ? { ...plan, destroyRecords: [reversal] }
    : { ...plan, fieldUpdates: [{ record: reversal, assignments: { amount } }] };
}

/** Whether the row is a pending reversal by itself. One that is tied to a document's version goes with the version. */
function isPendingReversal({ raw }: Model): boolean {
  return raw._status === 'created' && raw.action !== 'allocate' && raw.order_sequence === null;
}
