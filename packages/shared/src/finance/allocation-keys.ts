import { normalizePaymentSourceBillNo, normalizeReceiptSourceBillNo } from '../documents/bill-number.ts';
import { amountsEqual, centsToYuan, safeSubtract, toCents } from '../money/amount.ts';
import { isFiniteNumber } from '../money/decimal.ts';
import { getSettlementAllocationDirectionForOrderTable } from '../tables/manifest.ts';
import type { SettlementDirection } from '../tables/manifest-entries.ts';
import { sha256Hex } from '../text/digest.ts';
import { isOneOf, textOf } from '../text/values.ts';

/**
 * How much of a receipt, payment or return credit settles which document is a ledger of rows that any device and the
 * server write. The key names one allocation, so that a command or a push that is repeated never counts twice.
 */

export const SETTLEMENT_ALLOCATIONS_TABLE = 'settlement_allocations';
export const SETTLEMENT_ALLOCATION_DIRECTIONS = [
  'receipt',
  'payment',
] as const satisfies SettlementDirection[];
export const SETTLEMENT_ALLOCATION_SOURCE_TYPES = [
  'receipt',
  'sales_exchange_return',
  'payment',
  'purchase_return',
] as const;
export const SETTLEMENT_ALLOCATION_ACTIONS = ['allocate', 'cancel'] as const;
export const SETTLEMENT_ALLOCATION_ORIGINS = ['client', 'server_derived', 'backfill'] as const;
export const SETTLEMENT_ALLOCATION_CLIENT_ORIGIN = 'client';

export type SettlementAllocationSourceType = (typeof SETTLEMENT_ALLOCATION_SOURCE_TYPES)[number];
export type SettlementAllocationAction = (typeof SETTLEMENT_ALLOCATION_ACTIONS)[number];

/** A local row in snake case or a wire row in camel case. */
type AllocationRow = Readonly<Record<string, unknown>> | null | undefined;

export interface SettlementAllocationAnchor {
  readonly orderTable: string;
  readonly orderBillNo: string;
  /** Empty for a row that is tied to no version of the document. */
  readonly orderEventId: string;
}

export interface SettlementAllocationIdempotencyKey {
  readonly orderTable: string;
  readonly orderBillNo: string;
  readonly orderSequence: number;
}

export interface SettlementAllocationReplayKey {
  readonly field: 'settlement_allocation_key';
  readonly value: string;
}

const KEY_MAX_LENGTH = 120;

/** The kinds of source that each direction has, with the prefix of the documents that give return credit. */
const SOURCES = {
  receipt: {
    cash: 'receipt',
    credit: 'sales_exchange_return',
    creditPrefix: 'EX-',
    sourceOf: normalizeReceiptSourceBillNo,
  },
  payment: {
    cash: 'payment',
    credit: 'purchase_return',
    creditPrefix: 'PR-',
    sourceOf: normalizePaymentSourceBillNo,
  },
} as const;

function sourcesOf(direction: string) {
  return direction === 'receipt' ? SOURCES.receipt : SOURCES.payment;
}

export function isSettlementAllocationSourceType(value: unknown): value is SettlementAllocationSourceType {
  return isOneOf(SETTLEMENT_ALLOCATION_SOURCE_TYPES, value);
}

export function isSettlementAllocationDirection(value: unknown): value is SettlementDirection {
  return isOneOf(SETTLEMENT_ALLOCATION_DIRECTIONS, value);
}

export function isSettlementAllocationAction(value: unknown): value is SettlementAllocationAction {
  return isOneOf(SETTLEMENT_ALLOCATION_ACTIONS, value);
}

export function isSettlementAllocationSourceConsistent(direction: string, sourceType: string): boolean {
  const { cash, credit } = sourcesOf(direction);
  return sourceType === cash || sourceType === credit;
}

/** A stored kind that doesn't fit the direction is ignored: the bill number then tells. */
export function resolveSettlementAllocationSourceKind(
  direction: string,
  sourceBillNo: unknown,
  explicitKind?: string | null,
): SettlementAllocationSourceType {
  if (
    isSettlementAllocationSourceType(explicitKind) &&
    isSettlementAllocationSourceConsistent(direction, explicitKind)
  ) {
    return explicitKind;
  }
  const { cash, credit, creditPrefix, sourceOf } = sourcesOf(direction);
  const isCredit = sourceOf(textOf(sourceBillNo)).trim().startsWith(creditPrefix);
  return isCredit ? credit : cash;
}

export function isReturnCreditAllocationSource(
  direction: string,
  sourceBillNo: unknown,
  explicitKind?: string | null,
): boolean {
  const { credit } = sourcesOf(direction);
  return resolveSettlementAllocationSourceKind(direction, sourceBillNo, explicitKind) === credit;
}

export function isCashSettlementAllocationSource(
  direction: string,
  sourceBillNo: unknown,
  explicitKind?: string | null,
): boolean {
  return !isReturnCreditAllocationSource(direction, sourceBillNo, explicitKind);
}

/** The part of an exchange's refund that the shop hasn't paid out: it can settle other documents of the customer. */
export function getAllocatableSalesExchangeReturnCredit({
  isCancelled,
  netAmount,
  paidAmount,
}: {
  readonly isCancelled: boolean;
  readonly netAmount: number;
  readonly paidAmount?: number | null | undefined;
}): number {
  if (isCancelled || !isFiniteNumber(netAmount) || toCents(netAmount) >= 0) return 0;
  const paid = isFiniteNumber(paidAmount) ? Math.abs(paidAmount) : 0;
  return Math.max(0, safeSubtract(Math.abs(netAmount), paid));
}

/** Unlike an exchange, a purchase return gives credit for its whole total. */
export function getAllocatablePurchaseReturnCredit({
  isCancelled,
  totalAmount,
}: {
  readonly isCancelled: boolean;
  readonly totalAmount: number;
}): number {
  if (isCancelled || !isFiniteNumber(totalAmount)) return 0;
  return Math.max(0, centsToYuan(toCents(totalAmount)));
}

export function isSettlementAllocationAmountSignValid(action: string, amount: number): boolean {
  if (!isFiniteNumber(amount)) return false;
  return action === 'allocate' ? amount > 0 : amount < 0;
}

export function isSettlementAllocationDirectionConsistent(orderTable: string, direction: string): boolean {
  return getSettlementAllocationDirectionForOrderTable(orderTable) === direction;
}

export function readSettlementAllocationAnchor(row: AllocationRow): SettlementAllocationAnchor | null {
  const orderTable = readText(row, 'orderTable', 'order_table');
  const orderBillNo = readText(row, 'orderBillNo', 'order_bill_no');
  if (!orderTable || !orderBillNo) return null;
  return { orderTable, orderBillNo, orderEventId: readText(row, 'orderEventId', 'order_event_id') };
}

/** Whether the row is tied to its document but to none of its versions. */
export function isDecoupledSettlementAllocationRow(row: AllocationRow): boolean {
  return !!row && readValue(row, 'orderSequence', 'order_sequence') == null;
}

/** A document and its receipt, payment or their cancellations are one source. */
export function normalizeAllocationSourceBillNoForKey(sourceType: string, sourceBillNo: string): string {
  const direction = isSettlementAllocationSourceConsistent('receipt', sourceType) ? 'receipt' : 'payment';
  return SOURCES[direction].sourceOf(sourceBillNo.trim());
}

/**
 * Allocating twice is two allocations, so the key holds the operation. An allocation is cancelled once, by whichever
 * device, so the key of a cancellation doesn't.
 */
export function buildSettlementAllocationKey({
  sourceType,
  sourceBillNo,
  orderTable,
  orderBillNo,
  action,
  operationId,
}: {
  readonly sourceType: string;
  readonly sourceBillNo: string;
  readonly orderTable: string;
  readonly orderBillNo: string;
  readonly action: string;
  readonly operationId?: string | null | undefined;
}): string {
  const source = normalizeAllocationSourceBillNoForKey(sourceType, sourceBillNo);
  const bill = orderBillNo.trim();
  const operation = action === 'allocate' ? (operationId?.trim() ?? '') : '';
  const parts = [sourceType, source, orderTable.trim(), bill, action];
  return operation
    ? boundedKey('v3', [operation, ...parts], [operation, source, bill])
    : boundedKey('v2', parts, [source, bill]);
}

/** A text that is too long, or that a colon would make ambiguous, becomes its digest. */
function boundedKey(version: string, parts: readonly string[], freeParts: readonly string[]): string {
  const key = [version, ...parts].join(':');
  const isPlain = key.length <= KEY_MAX_LENGTH && !freeParts.some((part) => part.includes(':'));
  return isPlain ? key : `${version}h:${sha256Hex(JSON.stringify(parts))}`;
}

/** The key of a row that is tied to one version of its document. */
export function buildLegacySettlementAllocationKey(key: SettlementAllocationIdempotencyKey): string {
  return `legacy:${versionKey(key)}`;
}

function versionKey({ orderTable, orderBillNo, orderSequence }: SettlementAllocationIdempotencyKey): string {
  return `${orderTable}:${orderBillNo}:${orderSequence}`;
}

export function readSettlementAllocationKey(row: AllocationRow): string | null {
  return readText(row, 'allocationKey', 'allocation_key') || null;
}

export function readSettlementAllocationIdempotencyKey(
  row: AllocationRow,
): SettlementAllocationIdempotencyKey | null {
  const anchor = readSettlementAllocationAnchor(row);
  const sequence = row && readValue(row, 'orderSequence', 'order_sequence');
  const orderSequence = typeof sequence === 'string' ? Number(sequence) : sequence;
  if (!anchor || typeof orderSequence !== 'number') return null;
  if (!Number.isInteger(orderSequence) || orderSequence < 1) return null;
  const { orderTable, orderBillNo } = anchor;
  return { orderTable, orderBillNo, orderSequence };
}

export function buildSettlementAllocationReplayKey(
  key: string | SettlementAllocationIdempotencyKey,
): SettlementAllocationReplayKey {
  return { field: 'settlement_allocation_key', value: typeof key === 'string' ? key : versionKey(key) };
}

/** Whether the incoming row says again what the existing one says, whatever their keys and versions. */
export function isSettlementAllocationReplayEquivalent(
  existing: AllocationRow,
  incoming: AllocationRow,
): boolean {
  const direction = readText(existing, 'direction', 'direction');
  if (!isSettlementAllocationDirection(direction)) return false;
  if (readText(incoming, 'direction', 'direction') !== direction) return false;

  const [left, right] = [existing, incoming].map((row) => replayText(direction, row));
  const [leftAmount, rightAmount] = [existing?.amount, incoming?.amount];
  return (
    left === right &&
    isFiniteNumber(leftAmount) &&
    isFiniteNumber(rightAmount) &&
    amountsEqual(leftAmount, rightAmount)
  );
}

function replayText(direction: string, row: AllocationRow): string {
  const sourceBillNo = readText(row, 'sourceBillNo', 'source_bill_no');
  const sourceType = resolveSettlementAllocationSourceKind(
    direction,
    sourceBillNo,
    readText(row, 'sourceType', 'source_type'),
  );
  return JSON.stringify([
    sourceType,
    normalizeAllocationSourceBillNoForKey(sourceType, sourceBillNo),
    readText(row, 'shopId', 'shop_id'),
    readText(row, 'orderTable', 'order_table'),
    readText(row, 'orderBillNo', 'order_bill_no'),
    readText(row, 'action', 'action'),
  ]);
}

function readText(row: AllocationRow, wireName: string, localName: string): string {
  return textOf(row && readValue(row, wireName, localName));
}

function readValue(row: NonNullable<AllocationRow>, wireName: string, localName: string): unknown {
  return row[wireName] ?? row[localName];
}
