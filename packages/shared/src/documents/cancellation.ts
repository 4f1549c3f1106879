import { type DateValue, toDate } from '../calendar/business-day.ts';
import { ORDER_STATUS, REFERENCE_TYPES } from '../vocabulary/codes.ts';

export const DOCUMENT_CANCELLED_STATUS = ORDER_STATUS.CANCELLED;

export interface CancellableDocument {
  readonly status?: string | null | undefined;
  readonly cancelledAt?: DateValue;
}

/** Why a sale can't be voided, or why an exchange can't be linked to it. */
export const SALES_VOID_CONFLICT_REASONS = {
  activeExchange: 'sales_void_has_exchange',
  unusableSale: 'sales_exchange_source_unavailable',
  invalidAutoReceipt: 'auto_receipt_void_invalid',
  exchangeCustomerMismatch: 'sales_exchange_customer_mismatch',
  exchangeReturnQtyExceeded: 'sales_exchange_return_qty_exceeded',
  exchangeOriginalDetailInvalid: 'sales_exchange_original_detail_invalid',
} as const;
export type SalesVoidConflictReason =
  (typeof SALES_VOID_CONFLICT_REASONS)[keyof typeof SALES_VOID_CONFLICT_REASONS];

/** Maps the reference type of a document's rows to the one that the rows of its cancellation have. */
export const REFERENCE_TYPE_CANCEL_MAP: ReadonlyMap<string, string> = new Map([
  [REFERENCE_TYPES.SALES, REFERENCE_TYPES.SALES_CANCELLATION],
  [REFERENCE_TYPES.PURCHASE, REFERENCE_TYPES.PURCHASE_CANCELLATION],
  [REFERENCE_TYPES.PURCHASE_RETURN, REFERENCE_TYPES.PURCHASE_RETURN_CANCELLATION],
  [REFERENCE_TYPES.MANUAL_RECEIPT, REFERENCE_TYPES.MANUAL_RECEIPT_CANCELLATION],
  [REFERENCE_TYPES.MANUAL_PAYMENT, REFERENCE_TYPES.MANUAL_PAYMENT_CANCELLATION],
  [REFERENCE_TYPES.SALES_EXCHANGE_IN, REFERENCE_TYPES.SALES_EXCHANGE_IN_CANCEL],
  [REFERENCE_TYPES.SALES_EXCHANGE_OUT, REFERENCE_TYPES.SALES_EXCHANGE_OUT_CANCEL],
  [REFERENCE_TYPES.DEPOSIT, REFERENCE_TYPES.DEPOSIT_CANCELLATION],
  [REFERENCE_TYPES.CHECK, REFERENCE_TYPES.CHECK_CANCELLATION],
  [REFERENCE_TYPES.TRANSFER, REFERENCE_TYPES.TRANSFER_CANCELLATION],
]);

export const CANCELLATION_REFERENCE_SOURCE_MAP: ReadonlyMap<string, string> = new Map([
  ...[...REFERENCE_TYPE_CANCEL_MAP].map(([base, cancellation]) => [cancellation, base] as const),
  // Voiding a sale cancels its receipts too, under a type of their own.
  [REFERENCE_TYPES.AUTO_RECEIPT_CANCELLATION, REFERENCE_TYPES.MANUAL_RECEIPT],
]);

const CANCELLATION_SUFFIX = '_cancellation';
const CANCEL_SUFFIX = '_cancel';

/** Whether a document is cancelled for good: by its status or by a cancellation time, either alone suffices. */
export function isDocumentTerminalCancelled({ status, cancelledAt }: CancellableDocument): boolean {
  return status === DOCUMENT_CANCELLED_STATUS || hasCancellationTimestamp(cancelledAt);
}

function hasCancellationTimestamp(cancelledAt: DateValue): boolean {
  // The epoch's first millisecond is a time here, where elsewhere it stands for no date.
  if (typeof cancelledAt === 'number') return Number.isFinite(cancelledAt);
  return toDate(cancelledAt) !== undefined;
}

/** `isDocumentTerminalCancelled` denied, as a clause of an object query filter. */
export function currentBusinessDocumentClauses() {
  return [{ AND: [{ status: { not: DOCUMENT_CANCELLED_STATUS } }, { cancelledAt: null }] }];
}

export function isCancellationReferenceType(referenceType: string | null | undefined): boolean {
  return !!referenceType && CANCELLATION_REFERENCE_SOURCE_MAP.has(referenceType);
}

/** The type under which a cancellation is counted: that of what it cancels. */
export function normalizeFinanceCancellationSource(
  referenceType: string | null | undefined,
  fallback: string,
): string {
  const type = referenceType || fallback;
  return CANCELLATION_REFERENCE_SOURCE_MAP.get(type) ?? type;
}

export function resolveReferenceTypeForAction(referenceType: string, action: 'create' | 'cancel'): string {
  if (action === 'cancel') return cancellationTypeOf(referenceType);
  const base = CANCELLATION_REFERENCE_SOURCE_MAP.get(referenceType);
  if (base !== undefined) return base;
  return referenceType.endsWith(CANCELLATION_SUFFIX)
    ? referenceType.slice(0, -CANCELLATION_SUFFIX.length)
    : referenceType;
}

function cancellationTypeOf(referenceType: string): string {
  const paired = REFERENCE_TYPE_CANCEL_MAP.get(referenceType);
  if (paired !== undefined) return paired;
  const isCancellation = referenceType.endsWith(CANCELLATION_SUFFIX) || referenceType.endsWith(CANCEL_SUFFIX);
  return isCancellation ? referenceType : referenceType + CANCELLATION_SUFFIX;
}

/** The permission to push rows of a type covers their cancellations, unless these have an entry of their own. */
export function resolveReferenceTypeSyncPermission<Permission>(
  referenceType: string,
  permissions: ReadonlyMap<string, Permission>,
): Permission | undefined {
  const source = CANCELLATION_REFERENCE_SOURCE_MAP.get(referenceType) ?? referenceType;
  return permissions.get(referenceType) ?? permissions.get(source);
}
