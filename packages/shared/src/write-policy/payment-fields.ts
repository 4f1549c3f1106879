import { toDate } from '../calendar/business-day.ts';
import type { SyncRecord } from '../sync/payload.ts';

/** The documents that are settled by new versions of their headers, with the right to write such documents. */
export const PAYMENT_ALLOCATION_BASE_PERMISSIONS = {
  sales_orders: 'sales.create',
  sales_exchanges: 'sales.return',
  purchase_orders: 'goods.purchase.create',
} as const;

export type PaymentAllocationHeaderTable = keyof typeof PAYMENT_ALLOCATION_BASE_PERMISSIONS;

/** The fields that an update must leave unchanged when its user may only settle the document. */
export const PAYMENT_ALLOCATION_FROZEN_FIELDS: Readonly<
  Record<PaymentAllocationHeaderTable, readonly string[]>
> = {
  sales_orders: [
    'tenantId',
    'shopId',
    'billNo',
    'customerId',
    'customerName',
    'billDate',
    'totalAmount',
    'totalQuantity',
    'discountAmount',
    'pointsDiscountAmount',
    'finalAmount',
    'paymentType',
    'paymentMethod',
    'originalOrderId',
    'isDeleted',
    'createdBy',
  ],
  sales_exchanges: [
    'tenantId',
    'shopId',
    'billNo',
    'paymentMethod',
    'customerId',
    'customerName',
    'billDate',
    'returnTotalAmount',
    'outTotalAmount',
    'netAmount',
    'discountAmount',
    'totalQuantity',
    'originalOrderId',
    'isDeleted',
    'createdBy',
  ],
  purchase_orders: [
    'tenantId',
    'shopId',
    'billNo',
    'supplierId',
    'supplierName',
    'billDate',
    'totalAmount',
    'totalQuantity',
    'discountAmount',
    'finalAmount',
    'isDeleted',
    'createdBy',
  ],
};

const TOLERANCE = 0.000001;

export function isPaymentAllocationHeaderTable(table: string): table is PaymentAllocationHeaderTable {
  return Object.hasOwn(PAYMENT_ALLOCATION_BASE_PERMISSIONS, table);
}

/** A header that leaves a field out doesn't change it. */
export function findPaymentAllocationFrozenFieldChange({
  table,
  incoming,
  head,
}: {
  readonly table: PaymentAllocationHeaderTable;
  readonly incoming: SyncRecord;
  readonly head: SyncRecord;
}): string | undefined {
  return PAYMENT_ALLOCATION_FROZEN_FIELDS[table].find(
    (field) =>
      incoming[field] !== undefined && !paymentAllocationFieldsEquivalent(incoming[field], head[field]),
  );
}

/** The same value may come as a number, as its text or as a date, depending on where the row was read. */
export function paymentAllocationFieldsEquivalent(incoming: unknown, head: unknown): boolean {
  const left = normalize(incoming);
  const right = normalize(head);
  if (typeof left === 'number' && typeof right === 'number') return isClose(left, right);
  if (typeof left === 'number' && typeof right === 'string') return isNumberText(left, right);
  if (typeof left === 'string' && typeof right === 'number') return isNumberText(right, left);
  return left === right;
}

function normalize(value: unknown): string | number | boolean | undefined {
  if (value == null) return undefined;
  if (value instanceof Date) return value.getTime();
  if (typeof value === 'number' || typeof value === 'boolean') return value;
  if (isDecimalObject(value)) return value.toNumber();
  return String(value).trim() || undefined;
}

function isDecimalObject(value: unknown): value is { toNumber(): number } {
  return (
    typeof value === 'object' && value !== null && 'toNumber' in value && typeof value.toNumber === 'function'
  );
}

function isNumberText(number: number, text: string): boolean {
  return isClose(number, Number(text)) || isClose(number, toDate(text)?.getTime() ?? Number.NaN);
}

function isClose(left: number, right: number): boolean {
  return Math.abs(left - right) < TOLERANCE;
}
