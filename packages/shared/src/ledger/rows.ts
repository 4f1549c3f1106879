import type { OrderPaymentStatus } from '../documents/totals.ts';
import type { CustomerAssetType } from '../finance/customer-asset-types.ts';
import type { FlowAction } from '../finance/money-flow.ts';
import { centsToYuan, toCents } from '../money/amount.ts';
import { type DecimalInput, normalizeZero } from '../money/decimal.ts';
import { resolveStockQuantity } from '../stock/movement-sign.ts';
import type { LinePackFields } from '../units/measure-units.ts';
import type { StockMovementType } from '../vocabulary/codes.ts';

/** One line of a document as it was written. Costs and prices are per base unit, quantities in base units. */
export interface LedgerDetailRow {
  /** The line's place in the input, counted from 1. */
  readonly lineIndex: number;
  readonly sortOrder: number;
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly skuBusinessId: string;
  readonly sku: string;
  readonly colorName: string;
  readonly sizeName: string;
  readonly quantity: number;
  readonly unitPrice: number;
  readonly amount: number;
  /** The same as `amount`: a document's discount is not spread over its lines. */
  readonly finalAmount: number;
  readonly unitCost: number;
  readonly totalCost: number;
  readonly isPackPrice: boolean;
  readonly packRatio?: number | undefined;
  readonly packUnitName?: string | undefined;
  /** The sold line that this line gives back. */
  readonly originalDetailId?: string | null | undefined;
  readonly reason?: string | undefined;
}

export interface LedgerStockRow extends LinePackFields {
  readonly tenantId: string;
  readonly shopId: string;
  readonly skuBusinessId: string;
  readonly sku: string;
  readonly type: StockMovementType;
  readonly absQuantity: number;
  /** The signed change of the stock: negative when goods leave the shop. */
  readonly quantity: number;
  readonly referenceType: string;
  readonly referenceNo: string;
  readonly operatedBy: string;
  readonly occurredAt: Date;
  /** Signed like the quantity. */
  readonly totalCost: number;
}

export interface LedgerReceiptRow {
  readonly tenantId: string;
  readonly shopId: string;
  readonly billNo: string;
  readonly customerId: string;
  readonly customerName: string;
  readonly receiptDate: Date;
  /** Negative when the money went out. */
  readonly amount: number;
  readonly paymentMethod: string;
  readonly receiptKind?: string | undefined;
  readonly referenceType: string;
  readonly referenceNo: string;
  readonly remark: string;
  readonly createdBy: string;
}

/** A change of what a customer owes or has. */
export interface LedgerFlowRow {
  readonly tenantId: string;
  readonly shopId: string;
  readonly flowType: string;
  readonly referenceType: string;
  readonly referenceNo: string;
  readonly occurredAt: Date;
  readonly operatedAt: Date;
  readonly operatedBy: string;
  readonly remark: string;
}

export interface LedgerArFlowRow extends LedgerFlowRow {
  readonly partnerType: 'customer';
  readonly partnerId: string;
  /** Positive raises what the customer owes. */
  readonly amount: number;
}

export interface LedgerAssetFlowRow extends LedgerFlowRow {
  readonly customerId: string;
  readonly assetType: CustomerAssetType;
  /** Yuan of stored value, or whole points. */
  readonly delta: number;
}

export interface LedgerAllocationRow {
  readonly tenantId: string;
  readonly shopId: string;
  readonly orderTable: string;
  readonly orderBillNo: string;
  /** `cancel` takes an allocation back, with a negative amount. */
  readonly action: FlowAction;
  /** Left out where it follows from the source's bill number. */
  readonly sourceType?: string | undefined;
  readonly sourceBillNo: string;
  readonly amount: number;
  readonly operatedBy: string;
}

/** The payment that a receipt made to one document. */
export interface LedgerAllocationSummary {
  readonly id: string;
  readonly orderTable: string;
  readonly billNo: string;
  readonly allocatedAmount: number;
  readonly paidAmount: number;
  readonly status: OrderPaymentStatus;
}

/** Everything that a business event can write. Each compiler returns the members that its event has. */
export interface CompiledLedger<Totals = unknown> {
  readonly totals: Totals;
  readonly status: OrderPaymentStatus;
  readonly details: readonly LedgerDetailRow[];
  readonly returnDetails: readonly LedgerDetailRow[];
  readonly outDetails: readonly LedgerDetailRow[];
  readonly paymentMethod: string;
  readonly stockMovements: readonly LedgerStockRow[];
  readonly receipts: readonly LedgerReceiptRow[];
  readonly receipt: LedgerReceiptRow;
  readonly arFlows: readonly LedgerArFlowRow[];
  readonly assetFlows: readonly LedgerAssetFlowRow[];
  readonly assetFlow: LedgerAssetFlowRow;
  readonly allocations: readonly LedgerAllocationRow[];
  readonly allocationSummaries: readonly LedgerAllocationSummary[];
}

/** Signs the movement: the type decides, the signs of `absQuantity` and `totalCost` are ignored. */
export function buildStockRow(
  movement: Omit<LedgerStockRow, 'quantity' | 'sku'> & { readonly sku?: string | null | undefined },
): LedgerStockRow {
  const absQuantity = Math.abs(movement.absQuantity);
  const quantity = resolveStockQuantity(movement.type, absQuantity);
  const cost = Math.abs(movement.totalCost);
  return {
    tenantId: movement.tenantId,
    shopId: movement.shopId,
    skuBusinessId: movement.skuBusinessId,
    sku: movement.sku ?? '',
    type: movement.type,
    absQuantity,
    quantity,
    referenceType: movement.referenceType,
    referenceNo: movement.referenceNo,
    operatedBy: movement.operatedBy,
    occurredAt: movement.occurredAt,
    totalCost: normalizeZero(quantity < 0 ? -cost : cost),
    isPackPrice: movement.isPackPrice,
    packRatio: movement.packRatio,
    packUnitName: movement.packUnitName,
  };
}

/** `fieldName` is what the user calls the amount. */
export function toPositiveMoneyAmount(value: DecimalInput, fieldName: string): number {
  const cents = toCents(value);
  if (!Number.isSafeInteger(cents) || cents <= 0) throw new Error(`${fieldName}必须大于0`);
  return centsToYuan(cents);
}
