/*
 * Judges whether an allocation, which ties money or return credit from a source bill to an order,
 * fits what the rows say now. `readSettlement` runs its checks in turn and returns the first
 * refusal as a message instead of throwing. Order, source and allocations are looked up afresh for
 * each call, so no state is kept between calls. The direction decides the tables: 'receipt' leads
 * to receipts and sales exchanges, anything else to payments and purchase returns. Sums are
 * compared in cents, so that fractions of floating point can't tip a check.
 */
import {
  financeDocumentBillNoAliases,
  isDocumentTerminalCancelled,
  normalizePaymentSourceBillNo,
  normalizeReceiptSourceBillNo,
  tryBuildPaymentBillNo,
  tryBuildReceiptBillNo,
} from '@marwinto/shared/documents';
import {
  buildSettlementBreakdownFromLedger,
  getAllocatablePurchaseReturnCredit,
  getAllocatableSalesExchangeReturnCredit,
  isAllocatableManualSettlement,
  isReturnCreditAllocationSource,
  type SettlementLedgerRow,
  sumHeaderBakedLinked,
} from '@marwinto/shared/finance';
import { safeAdd, safeSubtract, toCents } from '@marwinto/shared/money';
import type { SyncRecord } from '@marwinto/shared/sync';
import type { Backend } from '../backend.ts';
import type { RowStore } from '../store/index.ts';

type LedgerRecord = SyncRecord & SettlementLedgerRow;

export type SettlementVerdict =
  { readonly isCovered: true } | { readonly isCovered: false; readonly message: string };

/**
 * Whether a stored allocation stays within what its bill owes and what its source has to give. An allocation may only
 * be taken back when its source is cancelled.
 */
export function readSettlement(
  { rows }: Pick<Backend, 'rows'>,
  tenantId: string,
  allocation: SyncRecord,
): SettlementVerdict {
  const orderTable = String(allocation.orderTable);
  const billNo = String(allocation.orderBillNo);
  const sourceBillNo = String(allocation.sourceBillNo);
  // Handled before the order is looked up, so taking an allocation back works on a cancelled order
  // too.
  if (allocation.action !== 'allocate') {
    return isSourceCancelled(rows, tenantId, allocation)
      ? { isCovered: true }
      : { isCovered: false, message: `${sourceBillNo} 没有作废，仍然付着单据 ${billNo}` };
  }
  const order = findLatest(rows, tenantId, orderTable, billNo);
  if (!order || isDocumentTerminalCancelled(order)) {
    return { isCovered: false, message: `单据 ${billNo} 已作废，不能核销` };
  }
  const source = readSource(rows, tenantId, allocation);
  // A source that isn't found has amount 0 and no partner. It passes this check and fails at the
  // next one as soon as a positive sum is allocated from it.
  if (source.partnerId && source.partnerId !== partnerOf(order)) {
    return { isCovered: false, message: `${sourceBillNo} 与单据 ${billNo} 的客户或供应商不一致，不能核销` };
  }
  // The sum covers the source's stored allocations together, the judged one among them, and is
  // therefore held against the full amount, not against a remainder. From a source of 100, 60 and
  // 40 pass, while 60 and 50 make 110 and are refused.
  const used = allocatedFrom(rows, tenantId, allocation);
  if (toCents(used) > toCents(source.amount)) {
    return { isCovered: false, message: `核销金额超过 ${sourceBillNo} 的可用余额` };
  }
  // Checked last, because this message tells the user that the money itself is free.
  if (toCents(openAmountOf(rows, tenantId, orderTable, order)) < 0) {
    return { isCovered: false, message: exceedsOpenAmount(billNo) };
  }
  return { isCovered: true };
}

export function exceedsOpenAmount(billNo: string): string {
  return `核销金额超过单据 ${billNo} 的未结金额`;
}

/**
 * The latest version can be a cancelled one, so callers test for that themselves; undefined means
 * that no live row matches.
 */
export function findLatest(
  rows: RowStore,
  tenantId: string,
  table: string,
  billNo: string,
): SyncRecord | undefined {
  return rows.selectLive(table, tenantId, { bill_no: billNo, is_latest: 1 })[0];
}

/** The amount that a document still owes. Later payments may be in its header or in the ledger alone. */
export function openAmountOf(rows: RowStore, tenantId: string, table: string, order: SyncRecord): number {
  const ledger = rows
    .selectLive<LedgerRecord>('settlement_allocations', tenantId, { order_bill_no: String(order.billNo) })
    .filter(({ orderTable }) => orderTable === table);
  // A till that voids money may not know which bills it has paid, so their allocations are left out here.
  const cancelled = ledger.filter((allocation) => isSourceCancelled(rows, tenantId, allocation));
  const cancelledSources = new Set(cancelled.map(({ sourceBillNo }) => sourceBillNo));
  const direction = table === 'purchase_orders' ? 'payment' : 'receipt';
  const { linkedTotal } = buildSettlementBreakdownFromLedger(ledger, direction, { cancelledSources });
  // The header's paid amount may already include allocated money, which `linkedTotal` counts
  // again, so that part is taken out first. With 100 to pay, 60 in the header of which 20 is
  // linked, and a linked total of 30, the sum paid is 40 + 30 and 30 stays open. A negative result
  // means that too much was allocated.
  const paidByItself = safeSubtract(Number(order.paidAmount), sumHeaderBakedLinked(ledger, direction));
  const amount = Number(table === 'sales_exchanges' ? order.netAmount : order.finalAmount);
  return safeSubtract(amount, safeAdd(paidByItself, linkedTotal));
}

export function isSourceCancelled(rows: RowStore, tenantId: string, allocation: SyncRecord): boolean {
  const { direction, sourceType } = allocation;
  const sourceBillNo = String(allocation.sourceBillNo);
  if (isReturnCreditAllocationSource(String(direction), sourceBillNo, String(sourceType ?? ''))) {
    const goodsBack = findLatest(rows, tenantId, returnTableOf(direction), sourceBillNo);
    return goodsBack !== undefined && isDocumentTerminalCancelled(goodsBack);
  }
  // For money the row itself isn't asked; its reversal is looked for instead, under the number
  // built for a cancel. If no such number can be built, the source counts as not cancelled.
  const reversal =
    direction === 'receipt'
      ? tryBuildReceiptBillNo(normalizeReceiptSourceBillNo(sourceBillNo), 'cancel')
      : tryBuildPaymentBillNo(normalizePaymentSourceBillNo(sourceBillNo), 'cancel');
  return (
    reversal !== undefined &&
    rows.selectLive(financeTableOf(direction), tenantId, { bill_no: reversal }).length > 0
  );
}

/** The numbers by which a document may name its receipt or payment. */
function sourceNumbersOf({ direction, sourceBillNo }: SyncRecord): string[] {
  return financeDocumentBillNoAliases(financeTableOf(direction), String(sourceBillNo));
}

function returnTableOf(direction: unknown): 'sales_exchanges' | 'purchase_returns' {
  return direction === 'receipt' ? 'sales_exchanges' : 'purchase_returns';
}

function financeTableOf(direction: unknown): 'receipts' | 'payments' {
  return direction === 'receipt' ? 'receipts' : 'payments';
}

function allocatedFrom(rows: RowStore, tenantId: string, allocation: SyncRecord): number {
  // Allocations may name the source by any of its numbers, so each number is queried. The sum
  // relies on these being distinct, since a repeated one would count its rows twice.
  const ofSource = sourceNumbersOf(allocation).flatMap((source_bill_no) =>
    rows.selectLive('settlement_allocations', tenantId, { source_bill_no }),
  );
  // A till that voids a bill may not know that it was paid, so the money is free again without a reversal.
  const counted = ofSource.filter(({ orderTable, orderBillNo }) => {
    const order = findLatest(rows, tenantId, String(orderTable), String(orderBillNo));
    // An allocation whose order isn't found still counts and keeps its money tied up.
    return !order || !isDocumentTerminalCancelled(order);
  });
  return safeAdd(...counted.map(({ amount }) => Number(amount)));
}

/** The amount that money or returned goods have to give, and the partner whose they are, where it is known. */
interface Source {
  readonly amount: number;
  readonly partnerId?: string;
}

function partnerOf({ customerId, supplierId }: SyncRecord): string {
  return String(customerId || supplierId || '');
}

function readSource(rows: RowStore, tenantId: string, allocation: SyncRecord): Source {
  const { direction, sourceType } = allocation;
  const sourceBillNo = String(allocation.sourceBillNo);
  if (isReturnCreditAllocationSource(String(direction), sourceBillNo, String(sourceType ?? ''))) {
    return readCredit(rows, tenantId, String(direction), sourceBillNo);
  }
  const isCancelled = isSourceCancelled(rows, tenantId, allocation);
  const money = sourceNumbersOf(allocation)
    .flatMap((bill_no) => rows.selectLive(financeTableOf(direction), tenantId, { bill_no }))
    .find(({ amount, referenceType, receiptKind }) =>
      isAllocatableManualSettlement({
        direction: direction === 'receipt' ? 'receipt' : 'payment',
        referenceType: String(referenceType),
        receiptKind: String(receiptKind ?? ''),
        amount: Number(amount),
        isCancelled,
      }),
    );
  return money ? { amount: Number(money.amount), partnerId: partnerOf(money) } : { amount: 0 };
}

function readCredit(rows: RowStore, tenantId: string, direction: string, billNo: string): Source {
  const source = findLatest(rows, tenantId, returnTableOf(direction), billNo);
  if (!source) return { amount: 0 };
  const isCancelled = isDocumentTerminalCancelled(source);
  // An exchange gives what it has not refunded yet: of a net -100 with -85 paid out, 15 is left to
  // allocate. A purchase return is measured by its total alone.
  const amount =
    direction === 'receipt'
      ? getAllocatableSalesExchangeReturnCredit({
          isCancelled,
          netAmount: Number(source.netAmount),
          paidAmount: Number(source.paidAmount),
        })
      : getAllocatablePurchaseReturnCredit({ isCancelled, totalAmount: Number(source.totalAmount) });
  return { amount, partnerId: partnerOf(source) };
}
