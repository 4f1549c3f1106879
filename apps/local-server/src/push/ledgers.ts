import { isDocumentTerminalCancelled, receiptBillNoAliases } from '@marwinto/shared/documents';
import { SYNC_ERROR_CODES } from '@marwinto/shared/errors';
import {
  buildOpeningBalanceSnapshot,
  OPENING_BALANCE_ADJUSTMENT,
  OPENING_BALANCE_RESOURCE,
  OPENING_BALANCE_STALE_MESSAGE,
  type OpeningBalanceFlow,
  resolveExclusiveReceiptSale,
  type SettlementLedgerRow,
} from '@marwinto/shared/finance';
import { amountsEqual, safeAdd, safeSubtract, toCents } from '@marwinto/shared/money';
import { type SyncRecord, validateOpeningBalanceAdjustment } from '@marwinto/shared/sync';
import { isSettlementAllocationOrderTable, isTerminalDocumentEventType } from '@marwinto/shared/tables';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { canPerformSyncWrite, validateAppendOnlyPushChanges } from '@marwinto/shared/write-policy';
import { loadSettings } from '../settings/handlers.ts';
import { resolveRetailModeAt } from '../settings/retail-mode.ts';
import type { RowStore } from '../store/index.ts';
import {
  exceedsOpenAmount,
  findLatest,
  isSourceCancelled,
  openAmountOf,
  readSettlement,
} from '../trades/settlement.ts';
import { changesIn, type PushContext, type PushedRow, textField } from './batch.ts';
import { permissionsAt } from './guards.ts';
import type { Verdict } from './verdict.ts';

interface AdjustmentFlow extends OpeningBalanceFlow {
  readonly flowType: string;
}

/** Checks that money and goods move only with their cause, and no further than it goes. All rows are stored by now. */
export function checkLedgers(context: PushContext, batch: readonly PushedRow[], verdict: Verdict): void {
  checkCauses(batch, verdict);
  const isNew = (row: PushedRow) => verdict.isOpen(row) && row.operation === 'create';
  // Begins with the last, so that of several allocations that are too much together the first ones stay.
  for (const row of batch.filter(isNew).toReversed()) {
    if (row.table === 'settlement_allocations') checkAllocation(context, row, batch, verdict);
  }
  for (const row of batch.filter(isNew)) {
    checkPaidVersion(context, row, batch, verdict);
    const referenceType = textField(row, 'referenceType');
    if (referenceType === REFERENCE_TYPES.AUTO_RECEIPT_CANCELLATION) checkAutoReceipt(context, row, verdict);
    if (referenceType === REFERENCE_TYPES.ADJUSTMENT) checkOpeningCredit(context, row, verdict);
    if (referenceType === OPENING_BALANCE_ADJUSTMENT) checkOpeningBalance(context, row, batch, verdict);
  }
}

function checkCauses(batch: readonly PushedRow[], verdict: Verdict): void {
  // `changesIn` lists all rows as new, so that new effects find a cause that the push repeats.
  for (const issue of validateAppendOnlyPushChanges(changesIn(batch))) {
    const row = batch.find(({ table, id }) => table === issue.table && id === issue.id);
    if (row) verdict.reject(row, { code: SYNC_ERROR_CODES.CAUSALITY_CONFLICT, message: issue.reason });
  }
}

/** Refuses an allocation that isn't covered, by the version of its bill where it is tied to one. */
function checkAllocation(
  { backend, tenantId }: PushContext,
  row: PushedRow,
  batch: readonly PushedRow[],
  verdict: Verdict,
): void {
  const settlement = readSettlement(backend, tenantId, row.record);
  if (settlement.isCovered || isPast(backend, tenantId, row, batch)) return;
  const version = batch.find((each) => isAllocatedTo(each, row.record));
  rejectSettlement(version ?? row, settlement.message, verdict);
  // Removed, so that the other allocations are judged without it. The push is undone anyway.
  backend.rows.remove(row.table, row.id);
}

/**
 * A new version of a bill changes the paid amount by what is allocated to it, and nothing else. Older programs noted
 * money without an allocation, which takes the right to collect it. Their money may come later than the version that
 * counts it, so the open amount is checked too: somebody else may have paid the bill meanwhile.
 */
function checkPaidVersion(
  context: PushContext,
  row: PushedRow,
  batch: readonly PushedRow[],
  verdict: Verdict,
): void {
  const { table, id, record } = row;
  if (!isSettlementAllocationOrderTable(table) || record.sequence === 1) return;
  if (isTerminalDocumentEventType(record.eventType)) return;
  // The money of this version is refused already, and takes the version along.
  const isOfVersion = (each: PushedRow) => isAllocatedTo(row, each.record) && !verdict.isSkipped(each);
  if (batch.some((each) => isOfVersion(each) && !verdict.isOpen(each))) return;
  const { backend, tenantId } = context;
  const billNo = textField(row, 'billNo');
  const versions = backend.rows.select(table, tenantId, { bill_no: billNo });
  const before = versions.find(({ eventId }) => eventId === record.prevEventId);
  const change = safeSubtract(Number(record.paidAmount), Number(before?.paidAmount));
  const isPayment = change !== 0 && amountsEqual(change, allocatedTo(backend.rows, tenantId, row));
  if (!isPayment && !mayCollect(context, row)) {
    rejectSettlement(row, `单据 ${billNo} 的收付款没有对应的收付款单`, verdict);
    return;
  }
  const isPaidMore = Number(record.paidAmount) > Math.max(0, Number(before?.paidAmount));
  const latest = findLatest(backend.rows, tenantId, table, billNo);
  if (!isPaidMore || latest?.id !== id) return;
  if (toCents(openAmountOf(backend.rows, tenantId, table, latest)) >= 0) return;
  rejectSettlement(row, exceedsOpenAmount(billNo), verdict);
}

/** The amount that the ledger allocates to this very version. */
function allocatedTo(rows: RowStore, tenantId: string, version: PushedRow): number {
  const match = { order_bill_no: String(version.record.billNo) };
  const allocations = rows.selectLive('settlement_allocations', tenantId, match);
  const own = allocations.filter((allocation) => isAllocatedTo(version, allocation));
  return safeAdd(...own.map(({ amount }) => Number(amount)));
}

/** Whether an allocation is tied to this version of its bill. */
function isAllocatedTo({ table, record }: PushedRow, allocation: SyncRecord): boolean {
  const { orderTable, orderBillNo, orderSequence } = allocation;
  return orderTable === table && orderBillNo === record.billNo && orderSequence === record.sequence;
}

function mayCollect(context: PushContext, { table, record }: PushedRow): boolean {
  const { MANUAL_RECEIPT, MANUAL_PAYMENT } = REFERENCE_TYPES;
  const money =
    table === 'purchase_orders'
      ? { table: 'payments', record: { referenceType: MANUAL_PAYMENT } }
      : { table: 'receipts', record: { referenceType: MANUAL_RECEIPT } };
  return canPerformSyncWrite(permissionsAt(context, record), money);
}

function rejectSettlement(row: PushedRow, reason: string, verdict: Verdict): void {
  verdict.reject(row, {
    code: SYNC_ERROR_CODES.CAUSALITY_CONFLICT,
    field: 'paid_amount',
    message: `${reason}，这笔核销已撤回，收付的钱仍计入往来余额`,
  });
}

/** Whether the bill of an allocation was voided afterwards, by the same till or with the money: it needs no cover. */
function isPast(
  { rows }: PushContext['backend'],
  tenantId: string,
  { record }: PushedRow,
  batch: readonly PushedRow[],
): boolean {
  const [orderTable, billNo] = [String(record.orderTable), String(record.orderBillNo)];
  const bill = findLatest(rows, tenantId, orderTable, billNo);
  if (!bill || !isDocumentTerminalCancelled(bill)) return false;
  const isVoidHere = batch.some(
    ({ table, record: version }) =>
      table === orderTable && version.billNo === billNo && isTerminalDocumentEventType(version.eventType),
  );
  return isVoidHere || isSourceCancelled(rows, tenantId, record);
}

/** Refuses to take a receipt back with its sale, unless the sale is void and the receipt has paid nothing else. */
function checkAutoReceipt({ backend, tenantId }: PushContext, row: PushedRow, verdict: Verdict): void {
  const { rows } = backend;
  const receiptNo = textField(row, row.table === 'receipts' ? 'billNo' : 'referenceNo');
  const allocations = receiptBillNoAliases(receiptNo).flatMap((source_bill_no) =>
    rows.selectLive<SettlementLedgerRow>('settlement_allocations', tenantId, { source_bill_no }),
  );
  const [source] = allocations;
  const salesBillNo = source && resolveExclusiveReceiptSale(allocations, source.sourceBillNo);
  const sale =
    salesBillNo === undefined
      ? undefined
      : rows.selectLive('sales_orders', tenantId, { bill_no: salesBillNo, is_latest: 1 })[0];
  if (sale && isDocumentTerminalCancelled(sale)) return;
  verdict.reject(row, {
    code: SYNC_ERROR_CODES.CAUSALITY_CONFLICT,
    message: '随销售单自动作废的收款单无效：原销售单未作废，或该收款还核销了其他单据',
    context: {
      reason: 'auto_receipt_void_invalid',
      ...(salesBillNo && { salesBillNo }),
      sourceBillNo: source?.sourceBillNo ?? receiptNo,
    },
  });
}

/** Refuses an opening credit for a customer in retail mode, where only a top-up stores value. */
function checkOpeningCredit({ backend, tenantId }: PushContext, row: PushedRow, verdict: Verdict): void {
  const { partnerType, amount, createdAt } = row.record;
  if (partnerType !== 'customer' || Number(amount) >= 0) return;
  const settings = loadSettings(backend, tenantId);
  if (!resolveRetailModeAt(settings, Number(createdAt), backend.now()).retailEnabled) return;
  const message = '零售模式下不可通过期初余额直接增加储值，请使用充值';
  verdict.reject(row, { code: SYNC_ERROR_CODES.CAUSALITY_CONFLICT, message });
}

/** Refuses an adjustment that doesn't name all flows of the opening balance: another till may have added one since. */
function checkOpeningBalance(
  { backend, tenantId }: PushContext,
  row: PushedRow,
  batch: readonly PushedRow[],
  verdict: Verdict,
): void {
  const { rows } = backend;
  const partnerId = textField(row, 'partnerId');
  const flows = rows.selectLive<AdjustmentFlow>('partner_ar_flows', tenantId, { partner_id: partnerId });
  const flow = flows.find(({ id }) => id === row.id);
  if (!flow) return;
  const audit = batch.find(
    (log) =>
      log.table === 'operation_logs' &&
      log.record.resourceType === OPENING_BALANCE_RESOURCE &&
      log.record.resourceId === row.id,
  );
  const current = buildOpeningBalanceSnapshot(
    {
      tenantId,
      shopId: flow.shopId,
      partnerId,
      partnerType: flow.partnerType === 'customer' ? 'customer' : 'supplier',
    },
    flows.filter((other) => other !== flow),
  );
  const outcome = validateOpeningBalanceAdjustment(current, flow, audit?.record.changes);
  if (outcome === 'accept') return;
  verdict.reject(row, {
    ...(outcome === 'stale'
      ? { code: SYNC_ERROR_CODES.OPENING_BALANCE_STALE, message: OPENING_BALANCE_STALE_MESSAGE }
      : { code: SYNC_ERROR_CODES.OPENING_BALANCE_INVALID, message: '期初调整与当前余额不符，未保存' }),
    context: { openingBalanceAdjustmentId: row.id },
  });
}
