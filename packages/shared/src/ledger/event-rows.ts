/*
 * Builds the rows that record one business event: stock movements, receivable flows, asset flows,
 * receipts and allocations. Each builder copies tenant, shop, document number, time and operator
 * from a `LedgerEvent` as far as its row has them, and takes from the caller what differs per row.
 * A cancellation goes through `cancellationEvent` first, so the same builders serve both
 * directions. Signs are split: `allocationRows` applies the action itself, whereas receipt,
 * receivable and asset amounts must arrive already signed.
 */
import { resolveLineTotalCost } from '../cost/line-cost.ts';
import { buildReceiptBillNo } from '../documents/bill-number.ts';
import { DEFAULT_PAYMENT_METHOD } from '../finance/checkout-methods.ts';
import { type FlowAction, withCancel } from '../finance/money-flow.ts';
import type { LinePackFields } from '../units/measure-units.ts';
import type { StockMovementType } from '../vocabulary/codes.ts';
import {
  buildStockRow,
  type LedgerAllocationRow,
  type LedgerArFlowRow,
  type LedgerAssetFlowRow,
  type LedgerFlowRow,
  type LedgerReceiptRow,
  type LedgerStockRow,
} from './rows.ts';

/** The fields that all rows of one event share. */
export interface LedgerEvent {
  readonly tenantId: string;
  readonly shopId: string;
  readonly customerId: string;
  /** The document that the rows point to. */
  readonly billNo: string;
  /** The business time. */
  readonly billDate: Date;
  /** When it was done; the business time when absent. */
  readonly operatedAt?: Date | undefined;
  readonly operatedBy: string;
}

/**
 * Leaves out the business time and operator of an ordinary event, because the time and author of
 * the cancellation take their place.
 */
export interface DocumentCancellation extends Omit<LedgerEvent, 'billDate' | 'operatedBy'> {
  readonly cancelledBy: string;
  readonly cancelledAt: Date;
}

/** A line whose goods move, as compiled or as stored. */
export interface MovedLine extends LinePackFields {
  readonly skuBusinessId: string;
  readonly sku?: string | null | undefined;
  /**
   * Given without a sign, even for goods that leave: the movement type carries the direction.
   */
  readonly quantity: number;
  readonly totalCost?: number | null | undefined;
  /** Counts only without a `totalCost`. */
  readonly unitCost?: number | null | undefined;
}

/** An amount that goes to, or came from, one open document. */
export interface DocumentAllocation {
  readonly orderTable: string;
  readonly orderBillNo: string;
  readonly allocatedAmount: number;
}

export function cancellationEvent(document: DocumentCancellation): LedgerEvent {
  // The spread comes first so that the cancellation's time and operator win over a `billDate` or
  // `operatedBy` that a wider object still carries. `billNo` stays that of the cancelled document,
  // which ties both sets of rows together.
  return { ...document, billDate: document.cancelledAt, operatedBy: document.cancelledBy };
}

export function stockRows(
  event: LedgerEvent,
  lines: readonly MovedLine[],
  type: StockMovementType,
  referenceType: string,
): LedgerStockRow[] {
  // Gives one movement per line in the order of the lines; two lines of the same SKU stay two
  // movements, and no lines give no movements.
  return lines.map((line) =>
    buildStockRow({
      tenantId: event.tenantId,
      shopId: event.shopId,
      skuBusinessId: line.skuBusinessId,
      sku: line.sku,
      type,
      absQuantity: line.quantity,
      referenceType,
      referenceNo: event.billNo,
      operatedBy: event.operatedBy,
      occurredAt: event.billDate,
      totalCost: resolveLineTotalCost(line),
      isPackPrice: line.isPackPrice,
      packRatio: line.packRatio,
      packUnitName: line.packUnitName,
    }),
  );
}

type FlowFields = Pick<LedgerFlowRow, 'flowType' | 'referenceType' | 'remark'>;

export function arFlow(
  event: LedgerEvent,
  row: FlowFields & Pick<LedgerArFlowRow, 'amount'>,
): LedgerArFlowRow {
  return { ...flowRow(event, row), partnerType: 'customer', partnerId: event.customerId, amount: row.amount };
}

export function assetFlow(
  event: LedgerEvent,
  row: FlowFields & Pick<LedgerAssetFlowRow, 'assetType' | 'delta'>,
): LedgerAssetFlowRow {
  const { assetType, delta } = row;
  return { ...flowRow(event, row), customerId: event.customerId, assetType, delta };
}

/**
 * Holds what receivable and asset flows have in common; `arFlow` and `assetFlow` add the customer
 * and the signed value.
 */
function flowRow(event: LedgerEvent, row: FlowFields): LedgerFlowRow {
  return {
    tenantId: event.tenantId,
    shopId: event.shopId,
    flowType: row.flowType,
    referenceType: row.referenceType,
    referenceNo: event.billNo,
    occurredAt: event.billDate,
    operatedAt: event.operatedAt ?? event.billDate,
    operatedBy: event.operatedBy,
    remark: row.remark,
  };
}

type ReceiptFields = Pick<LedgerReceiptRow, 'amount' | 'referenceType' | 'remark' | 'receiptKind'> & {
  readonly customerName: string;
  readonly paymentMethod?: string | null | undefined;
  /** The documents that the receipt pays, when they aren't its source. */
  readonly referenceNo?: string | undefined;
};

/**
 * `amount` is stored as given, so a caller that cancels has to reverse it beforehand; `action`
 * changes just the receipt's own number, as from RCT-EX-1 to RCT-CAN-EX-1. An empty payment method
 * falls back to the default, but an empty `referenceNo` would be kept, as `??` replaces just null
 * and undefined.
 */
export function receiptRow(event: LedgerEvent, action: FlowAction, row: ReceiptFields): LedgerReceiptRow {
  return {
    tenantId: event.tenantId,
    shopId: event.shopId,
    billNo: buildReceiptBillNo(event.billNo, action),
    customerId: event.customerId,
    customerName: row.customerName,
    receiptDate: event.billDate,
    amount: row.amount,
    paymentMethod: row.paymentMethod || DEFAULT_PAYMENT_METHOD,
    receiptKind: row.receiptKind,
    referenceType: row.referenceType,
    referenceNo: row.referenceNo ?? event.billNo,
    remark: row.remark,
    createdBy: event.operatedBy,
  };
}

export function allocationRows(
  event: LedgerEvent,
  action: FlowAction,
  allocations: readonly DocumentAllocation[],
  sourceType?: string,
): LedgerAllocationRow[] {
  // The filter has to run before `withCancel`: amounts come in positive for both actions, and a
  // cancelled 12.5 turns into -12.5 only afterwards. Filtering later would drop every cancelled
  // row. Zero and negative inputs leave no row.
  return allocations
    .filter(({ allocatedAmount }) => allocatedAmount > 0)
    .map(({ orderTable, orderBillNo, allocatedAmount }) => ({
      tenantId: event.tenantId,
      shopId: event.shopId,
      orderTable,
      orderBillNo,
      action,
      sourceType,
      sourceBillNo: event.billNo,
      amount: withCancel(allocatedAmount, action),
      operatedBy: event.operatedBy,
    }));
}
