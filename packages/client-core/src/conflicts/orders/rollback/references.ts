/*
 * Plans field updates for standalone receipts and payments whose documents are rolled back. It
 * picks the documents that will be gone, finds the money that names them, and rewrites the
 * reference list and, where it was generated, the remark. Nothing is destroyed here: the plan
 * holds field updates alone.
 */
import type { Database, Model } from '@marwinto/object-store';
import { parseCommaSeparatedBillNos } from '@marwinto/shared/documents';
import {
  allocationRemarkPrefix,
  buildFinanceLinkedPaymentDisplayRemark,
  buildFinanceLinkedReceiptDisplayRemark,
  formatBoundedLinkedReferenceNo,
} from '@marwinto/shared/finance';
import { textOf } from '@marwinto/shared/text';
import { type DbMutationPlan, emptyDbMutationPlan, type RecordAssignments } from '../../../sync/index.ts';
import { financeSourceBillNo, type OrderAggregateKey } from '../aggregate/index.ts';
import { collectNamingFinance, hasSyncedOrderCreatedRoot, isStandaloneMoney } from '../side-effects/index.ts';

/** Takes the rolled back documents out of the receipts and payments that had paid them, and that stay. */
export function planReferencesWithout(
  database: Database,
  keys: readonly OrderAggregateKey[],
): DbMutationPlan {
  // A document whose created row the server has will still exist after the rollback, so money may
  // go on naming it.
  const gone = keys.filter(
    ({ orderTable, billNo, tenantId }) => !hasSyncedOrderCreatedRoot(database, orderTable, billNo, tenantId),
  );
  const billNos = new Set(gone.map(({ billNo }) => billNo));
  // Money that names two of the documents needs one update without both numbers, hence the set.
  const money = new Set(gone.flatMap((key) => collectNamingFinance(database, key)));
  // Rows that aren't standalone are left to the rollback of their document, and money that the
  // server already has isn't rewritten.
  const fieldUpdates = [...money]
    .filter(({ raw }) => isStandaloneMoney(raw) && raw._status === 'created')
    .map((record) => ({ record, assignments: referencesWithout(record, billNos) }));
  return { ...emptyDbMutationPlan(), fieldUpdates };
}

function referencesWithout(
  { raw, collection }: Model,
  billNos: ReadonlySet<string>,
): RecordAssignments['assignments'] {
  const { name: table } = collection.table;
  const isReceipt = table === 'receipts';
  // With a list of SO1 and SO2 and SO1 rolled back, SO2 is left.
  const left = parseCommaSeparatedBillNos(textOf(raw.reference_no)).filter((billNo) => !billNos.has(billNo));
  const referenceNo = formatBoundedLinkedReferenceNo(left, financeSourceBillNo(textOf(raw.bill_no), table));
  const isOwnRemark = !textOf(raw.remark).startsWith(
    allocationRemarkPrefix(isReceipt ? 'receipt' : 'payment'),
  );
  // A remark without the generated prefix is kept as it is, because rebuilding it would lose its
  // text.
  if (isOwnRemark) return { referenceNo };
  const describe = isReceipt
    ? buildFinanceLinkedReceiptDisplayRemark
    : buildFinanceLinkedPaymentDisplayRemark;
  // When no document is left there is nothing to describe, so the remark is cleared.
  return { referenceNo, remark: left.length > 0 ? describe(left) : null };
}
