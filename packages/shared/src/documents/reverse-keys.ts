import type { UnknownRecord } from '../text/values.ts';
import { REFERENCE_TYPES } from '../vocabulary/codes.ts';

/**
 * Two devices that reverse the same document while offline write two rows that mean one reversal. These keys let
 * everybody recognise them as one.
 */

const { MANUAL_RECEIPT_CANCELLATION, AUTO_RECEIPT_CANCELLATION } = REFERENCE_TYPES;

/** The reversals in these tables are recognised by their bill number alone. */
export const FINANCIAL_REVERSE_HEADER_TABLES: ReadonlySet<string> = new Set([
  'receipts',
  'payments',
  'expenses',
]);

export const RECEIPT_CANCELLATION_REFERENCE_TYPES: readonly string[] = [
  MANUAL_RECEIPT_CANCELLATION,
  AUTO_RECEIPT_CANCELLATION,
];

export const MANUAL_FINANCIAL_CANCEL_AR_REFERENCE_TYPES: ReadonlySet<string> = new Set([
  ...RECEIPT_CANCELLATION_REFERENCE_TYPES,
  REFERENCE_TYPES.MANUAL_PAYMENT_CANCELLATION,
]);

export const DEPOSIT_CANCEL_WALLET_REFERENCE_TYPES: ReadonlySet<string> = new Set([
  REFERENCE_TYPES.DEPOSIT_CANCELLATION,
]);

/** The reference types that mark a ledger row as the reversal of a receipt, a payment or a deposit. */
export const FINANCIAL_REVERSE_SIDE_EFFECT_REFERENCE_TYPES_BY_TABLE: ReadonlyMap<
  string,
  ReadonlySet<string>
> = new Map([
  ['partner_ar_flows', MANUAL_FINANCIAL_CANCEL_AR_REFERENCE_TYPES],
  ['partner_wallet_flows', DEPOSIT_CANCEL_WALLET_REFERENCE_TYPES],
]);

/** The fields that are equal in two rows of the same reversal. */
export interface FinancialReverseBusinessKey {
  readonly tenantId: string;
  readonly partnerId: string;
  readonly partnerType: string;
  readonly flowType: string;
  readonly referenceNo: string;
  readonly referenceType: string;
}

export interface FinancialReverseReplayKey {
  readonly field: 'bill_no' | 'financial_reverse_key';
  readonly value: string;
}

export function isReceiptCancellationReferenceType(referenceType: unknown): boolean {
  return typeof referenceType === 'string' && RECEIPT_CANCELLATION_REFERENCE_TYPES.includes(referenceType);
}

export function isAllowedFinancialReverseSideEffectReferenceType(
  table: string,
  referenceType: string,
): boolean {
  return FINANCIAL_REVERSE_SIDE_EFFECT_REFERENCE_TYPES_BY_TABLE.get(table)?.has(referenceType) ?? false;
}

/** Reads a local or a wire row. Null when it lacks a part of the key. */
export function readFinancialReverseSideEffectBusinessKey(
  row: UnknownRecord,
): FinancialReverseBusinessKey | null {
  const partner = readPartner(row);
  const key = {
    tenantId: readText(row.tenant_id ?? row.tenantId),
    partnerId: partner.id,
    partnerType: partner.type,
    flowType: readText(row.flow_type ?? row.flowType),
    referenceNo: readText(row.reference_no ?? row.referenceNo),
    referenceType: readText(row.reference_type ?? row.referenceType),
  };
  return Object.values(key).includes('') ? null : key;
}

/** Older rows name the customer in a column of its own. */
function readPartner(row: UnknownRecord): { readonly id: string; readonly type: string } {
  const id = readText(row.partner_id ?? row.partnerId);
  if (id) return { id, type: readText(row.partner_type ?? row.partnerType) };
  const customerId = readText(row.customer_id ?? row.customerId);
  return { id: customerId, type: customerId && 'customer' };
}

function readText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** A receipt can be reversed once, by a user or by the void of its sale: both give one key. */
export function buildFinancialReverseSideEffectKeyString(key: FinancialReverseBusinessKey): string {
  const referenceType = isReceiptCancellationReferenceType(key.referenceType)
    ? MANUAL_RECEIPT_CANCELLATION
    : key.referenceType;
  return [key.tenantId, key.partnerId, key.partnerType, key.flowType, key.referenceNo, referenceType].join(
    '|',
  );
}

export function buildFinancialReverseHeaderReplayKey(billNo: string): FinancialReverseReplayKey {
  return { field: 'bill_no', value: billNo };
}

export function buildFinancialReverseSideEffectReplayKey(
  row: UnknownRecord,
): FinancialReverseReplayKey | null {
  const key = readFinancialReverseSideEffectBusinessKey(row);
  return key && { field: 'financial_reverse_key', value: buildFinancialReverseSideEffectKeyString(key) };
}
