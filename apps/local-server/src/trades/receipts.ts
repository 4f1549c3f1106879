/*
 * Books top-ups, reversals of receipts and corrections of points. Each trade collects the
 * customer's data, has the shared rules compile a ledger, turns that into rows, saves them and
 * answers with ids taken from the same rows. Receipts can be found under several forms of their
 * number, and a reversal is itself a receipt, with a negative amount.
 */
import { MAY_NOT } from '@marwinto/shared/access';
import { normalizeReceiptSourceBillNo, receiptBillNoAliases } from '@marwinto/shared/documents';
import {
  compileCancelReceiptLedger,
  compilePointsAdjustLedger,
  compileTopUpLedger,
} from '@marwinto/shared/ledger';
import type { V2EndpointInput, V2EndpointOutput } from '@marwinto/shared/server-api';
import type { SyncRecord } from '@marwinto/shared/sync';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { canPerformSyncWrite } from '@marwinto/shared/write-policy';
import type { Backend } from '../backend.ts';
import { businessRefusal } from '../http/refusal.ts';
import { readAssetBalance } from './assets.ts';
import type { Counter } from './counter.ts';
import { readAllocations } from './return-credit.ts';
import { byTheRules } from './rules.ts';

export function topUp(
  counter: Counter,
  input: V2EndpointInput<'retail.topUp'>,
): V2EndpointOutput<'retail.topUp'> {
  // Comes before the bill is made, so a shop without the feature gets no further than this.
  if (!counter.policy.retailEnabled) throw businessRefusal('当前未开启零售储值功能');
  const customer = counter.customer(input.customerId);
  const bill = counter.bill('RC', 'receipts', input.businessDate);
  const { paymentMethod, remark } = input;
  const ledger = byTheRules(() =>
    compileTopUpLedger({
      ...bill,
      customerId: customer.id,
      customerName: customer.name,
      walkIn: customer.walkIn,
      paymentMethod,
      amount: input.amount,
      remark,
    }),
  );
  const rows = counter.write.ledger(bill, ledger);
  counter.save(rows);
  // The row is picked by its table, because a ledger can give rows for other tables too.
  const receipt = rows.find(({ table }) => table === 'receipts');
  return {
    receiptId: String(receipt?.values.id),
    // Answers name a receipt by its number alone, without the prefix that its row has.
    billNo: bill.billNo,
    customerId: customer.id,
    amount: ledger.receipt.amount,
    printSnapshot: {
      billDate: bill.billDate.toISOString(),
      customerName: customer.name,
      paymentMethod,
      remark: remark ?? null,
    },
  };
}

/** Voids a receipt. The stored value that it has brought lapses with it. */
export function cancelReceipt(
  counter: Counter,
  { billNo, remark }: V2EndpointInput<'retail.cancelReceipt'>,
  permissions: readonly string[],
): V2EndpointOutput<'retail.cancelReceipt'> {
  const { backend } = counter;
  const { receipt, reversal } = findReceipt(backend, counter.tenantId, billNo);
  // A receipt that is already reversed gives the same kind of answer as the first cancellation and
  // nothing is written. This comes before the checks of shop and permission, so those don't apply
  // to a repeat.
  if (reversal) return cancellationOf(billNo, reversal.billNo, reversal.id);
  // The optional access lets one test cover two cases: a receipt that wasn't found and one that
  // belongs to another shop. Both get the same words.
  if (receipt?.shopId !== counter.shopId) throw businessRefusal(`未找到收款单 ${billNo}`);
  if (!mayCancel(permissions, receipt)) throw businessRefusal(MAY_NOT.voidReceipts);

  const customerId = String(receipt.customerId);
  // The user may give the number in any of its forms. The entry, the source number and the search
  // for allocations use the normalized one, while the answer repeats what the user gave.
  const entry = counter.entry(normalizeReceiptSourceBillNo(billNo));
  // The present balance of stored value and the bills that the receipt has paid go in, so the
  // rules can judge whether it can be taken back and which payments to undo.
  const ledger = byTheRules(() =>
    compileCancelReceiptLedger({
      ...entry,
      sourceBillNo: entry.billNo,
      customerId,
      customerName: String(receipt.customerName ?? ''),
      paymentMethod: String(receipt.paymentMethod),
      amount: Number(receipt.amount),
      receiptKind: receipt.receiptKind ? String(receipt.receiptKind) : undefined,
      referenceType: String(receipt.referenceType),
      remark,
      storedValueBalance: readAssetBalance(backend, counter.holder(customerId), 'stored_value'),
      deallocations: readAllocations(counter, entry.billNo),
    }),
  );
  const rows = counter.write.ledger(entry, ledger);
  counter.save(rows);
  // The id comes from the first row, so this relies on the ledger's rows starting with the
  // reversal.
  return cancellationOf(billNo, ledger.receipt.billNo, rows[0]?.values.id);
}

/** A receipt under any of its numbers, and the reversal that has taken it back. */
export function findReceipt({ rows }: Pick<Backend, 'rows'>, tenantId: string, billNo: string) {
  // Searches under each form of the number, since the row may be stored under another one than the
  // user typed.
  const found = receiptBillNoAliases(billNo).flatMap((bill_no) =>
    rows.selectLive('receipts', tenantId, { bill_no }),
  );
  // The sign tells the two apart: a receipt of 200 and its reversal of -200 can both turn up under
  // the aliases.
  const isReversal = ({ amount }: SyncRecord) => Number(amount) < 0;
  return { receipt: found.find((row) => !isReversal(row)), reversal: found.find(isReversal) };
}

/** A user who may take top-ups may void them, but not the receipts that others have collected. */
function mayCancel(permissions: readonly string[], { receiptKind }: SyncRecord): boolean {
  // Asks the shared write policy about the record that a cancellation would write, with the kind
  // of the original receipt, since the answer depends on that kind.
  const record = { receiptKind, referenceType: REFERENCE_TYPES.MANUAL_RECEIPT_CANCELLATION };
  return canPerformSyncWrite(permissions, { table: 'receipts', record });
}

function cancellationOf(billNo: string, cancelBillNo: unknown, operationId: unknown) {
  return { billNo, cancelBillNo: String(cancelBillNo), operationId: String(operationId) };
}

/**
 * Changes a customer's points by `delta`, up or down. The bill number doubles as the reference of
 * the points flow and goes back to the client as such.
 */
export function adjustPoints(
  counter: Counter,
  input: V2EndpointInput<'retail.adjustPoints'>,
): V2EndpointOutput<'retail.adjustPoints'> {
  const { backend, policy } = counter;
  const customer = counter.customer(input.customerId);
  const bill = counter.bill('PTS', 'receipts', input.businessDate);
  // The balance is read just before compiling, so the rules can hold the change against the points
  // that the customer has now.
  const ledger = byTheRules(() =>
    compilePointsAdjustLedger({
      ...bill,
      occurredAt: bill.billDate,
      referenceNo: bill.billNo,
      customerId: customer.id,
      walkIn: customer.walkIn,
      pointsEnabled: policy.pointsEnabled,
      currentBalance: readAssetBalance(backend, counter.holder(customer.id), 'points'),
      delta: input.delta,
      reason: input.remark,
    }),
  );
  const rows = counter.write.ledger(bill, ledger);
  counter.save(rows);
  // As with a cancelled receipt, the id is that of the first row, so the order of the ledger's
  // rows matters.
  return {
    flowId: String(rows[0]?.values.id),
    customerId: customer.id,
    delta: ledger.assetFlow.delta,
    referenceNo: bill.billNo,
  };
}
