import { normalizeReceiptSourceBillNo, tryBuildReceiptBillNo } from '@marwinto/shared/documents';
import { SYNC_ERROR_CODES } from '@marwinto/shared/errors';
import { amountsEqual } from '@marwinto/shared/money';
import {
  evaluateRetailTopUpCancelConsistency,
  evaluateRetailTopUpEligibility,
  STORED_VALUE_METHOD,
  STORED_VALUE_TOP_UP,
} from '@marwinto/shared/retail';
import type { SyncRecord } from '@marwinto/shared/sync';
import { isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { readAssetBalance } from '../trades/assets.ts';
import { findReceipt } from '../trades/receipts.ts';
import type { PushContext, PushedRow } from './batch.ts';
import type { Verdict } from './verdict.ts';

/**
 * Checks stored value and the reversals of receipts, so that nobody gets more by a push than by the commands. All rows
 * are stored by now.
 */
export function checkStoredValue(context: PushContext, batch: readonly PushedRow[], verdict: Verdict): void {
  for (const row of batch) {
    if (row.operation !== 'create' || !verdict.isOpen(row)) continue;
    const message =
      (row.table === 'receipts' && findFault(context, row.record)) || findOverdraft(context, row);
    if (message) verdict.reject(row, { code: SYNC_ERROR_CODES.CAUSALITY_CONFLICT, message });
  }
}

function findOverdraft(
  { backend, tenantId, shopId }: PushContext,
  { record }: PushedRow,
): string | undefined {
  const { customerId, assetType, receiptKind, paymentMethod } = record;
  const isOfStoredValue =
    assetType === 'stored_value' ||
    receiptKind === STORED_VALUE_TOP_UP ||
    paymentMethod === STORED_VALUE_METHOD;
  if (!isOfStoredValue || !customerId) return undefined;
  const holder = { tenantId, shopId, customerId: String(customerId) };
  return readAssetBalance(backend, holder, 'stored_value') < 0 ? '储值余额不足' : undefined;
}

const REVERSALS: readonly unknown[] = [
  REFERENCE_TYPES.MANUAL_RECEIPT_CANCELLATION,
  REFERENCE_TYPES.AUTO_RECEIPT_CANCELLATION,
];

function findFault(context: PushContext, receipt: SyncRecord): string | undefined {
  if (REVERSALS.includes(receipt.referenceType)) return findFaultOfReversal(context, receipt);
  const isTopUp =
    receipt.referenceType === REFERENCE_TYPES.MANUAL_RECEIPT && receipt.receiptKind === STORED_VALUE_TOP_UP;
  return isTopUp ? findFaultOfTopUp(context, receipt) : undefined;
}

function findFaultOfTopUp({ backend, tenantId }: PushContext, receipt: SyncRecord): string | undefined {
  const billNo = String(receipt.billNo);
  if (billNo !== tryBuildReceiptBillNo(normalizeReceiptSourceBillNo(billNo)))
    return `充值单号 ${billNo} 无效`;
  const verdict = evaluateRetailTopUpEligibility({
    // Retail mode was on when the money was taken in, whatever it is now.
    retailEnabled: true,
    walkIn: isDefaultCustomerByRecord(backend.rows.get('customers', tenantId, receipt.customerId)),
    paymentMethod: String(receipt.paymentMethod),
    amount: Number(receipt.amount),
  });
  return verdict.ok ? undefined : verdict.message;
}

function findFaultOfReversal({ backend, tenantId }: PushContext, reversal: SyncRecord): string | undefined {
  const billNo = String(reversal.billNo);
  const source = normalizeReceiptSourceBillNo(billNo);
  const { receipt } = findReceipt(backend, tenantId, source);
  const isReversal = billNo === tryBuildReceiptBillNo(source, 'cancel');
  if (!isReversal || receipt?.referenceType !== REFERENCE_TYPES.MANUAL_RECEIPT)
    return `未找到收款单 ${source}`;
  if (![receipt, reversal].some(({ receiptKind }) => receiptKind === STORED_VALUE_TOP_UP)) {
    const isWhole = amountsEqual(Number(reversal.amount), -Number(receipt.amount));
    return isWhole && reversal.customerId === receipt.customerId ? undefined : '收款作废须与原单一致';
  }

  const verdict = evaluateRetailTopUpCancelConsistency({
    originalReceiptKind: String(receipt.receiptKind),
    originalCustomerId: String(receipt.customerId),
    originalPaymentMethod: String(receipt.paymentMethod),
    originalAmount: Number(receipt.amount),
    cancelCustomerId: String(reversal.customerId),
    cancelPaymentMethod: String(reversal.paymentMethod),
    cancelAmount: Number(reversal.amount),
  });
  return verdict.ok ? undefined : verdict.message;
}
