/*
 * Turns the lists of a compiled ledger into new, prepared database rows and returns them without
 * writing them. One function per list copies the fields and fills in a few defaults, and
 * `applyCompiledLedgerToWdb` joins the results into one array in a fixed order. Amounts and
 * quantities keep the sign the compiler gave them. The caller has to put the returned models into
 * a write, or nothing is stored.
 */
import type { Database, Model } from '@marwinto/object-store';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import type {
  CompiledLedger,
  LedgerAllocationRow,
  LedgerArFlowRow,
  LedgerAssetFlowRow,
  LedgerReceiptRow,
  LedgerStockRow,
} from '@marwinto/shared/ledger';
import {
  CustomerAssetFlow,
  PartnerArFlow,
  Receipt,
  type SettlementAllocation,
  StockMovement,
} from '../database/index.ts';
import { prepareNewRow } from '../documents/index.ts';
import { prepareSettlementAllocationRow } from './allocation-rows.ts';

type LedgerLists = Pick<
  CompiledLedger,
  'stockMovements' | 'receipts' | 'arFlows' | 'assetFlows' | 'allocations'
>;

/**
 * The options don't reach every group: `operatedAt` goes to stock movements, partner flows and
 * asset flows, `operationId` and `occurredAt` only to allocations. Receipts use none of them.
 */
export interface LedgerWriteOptions {
  /** The time of the operation, when it differs from the one in the rows. */
  readonly operatedAt?: Date | undefined;
  /** Tells the allocations of one command from those of another. */
  readonly operationId?: string | undefined;
  /** The time of the allocations. */
  readonly occurredAt?: Date | undefined;
}

/** Prepares the rows that a compiler has worked out. Nothing is decided here. */
export function applyCompiledLedgerToWdb(
  database: Database,
  compiled: Partial<LedgerLists>,
  { operatedAt, operationId, occurredAt }: LedgerWriteOptions = {},
): Model[] {
  // A list left out counts as empty, so a caller can pass, say, only asset flows and get only
  // those back.
  const { stockMovements = [], receipts = [], arFlows = [], assetFlows = [], allocations = [] } = compiled;
  // The order is stock, receipts, partner flows, asset flows, allocations. The test compares the
  // whole array, so a new group needs its place there too.
  return [
    ...prepareCompiledStockMovementOps(database, stockMovements, operatedAt),
    ...prepareCompiledReceiptOps(database, receipts),
    ...prepareCompiledArFlowOps(database, arFlows, operatedAt),
    ...prepareCompiledAssetFlowOps(database, assetFlows, operatedAt),
    ...prepareCompiledAllocationOps(database, allocations, operationId, occurredAt),
  ];
}

/**
 * Without `operatedAt` a movement falls back to its own `occurredAt`, unlike the partner and asset
 * flows, which fall back to the row's `operatedAt`.
 */
export function prepareCompiledStockMovementOps(
  database: Database,
  rows: readonly LedgerStockRow[],
  operatedAt?: Date,
): StockMovement[] {
  // The signed `quantity` is stored and `absQuantity` is not: a sale of two pieces arrives as 2
  // and -2 and is kept as -2.
  return rows.map((row) =>
    prepareNewRow(database, StockMovement, {
      tenantId: row.tenantId,
      shopId: row.shopId,
      skuBusinessId: row.skuBusinessId,
      sku: row.sku,
      type: row.type,
      quantity: row.quantity,
      referenceType: row.referenceType,
      referenceNo: row.referenceNo,
      operatedBy: row.operatedBy,
      occurredAt: row.occurredAt,
      operatedAt: operatedAt ?? row.occurredAt,
      totalCost: row.totalCost,
      isPackPrice: row.isPackPrice ?? false,
      packRatio: row.packRatio,
      packUnitName: row.packUnitName,
    }),
  );
}

/**
 * The fallbacks use `||` rather than `??` because an empty string must count as missing too: a
 * payment method of '' becomes the default one, and a receipt kind of '' becomes null.
 */
export function prepareCompiledReceiptOps(database: Database, rows: readonly LedgerReceiptRow[]): Receipt[] {
  return rows.map((row) =>
    prepareNewRow(database, Receipt, {
      tenantId: row.tenantId,
      shopId: row.shopId,
      billNo: row.billNo,
      customerId: row.customerId,
      customerName: row.customerName,
      receiptDate: row.receiptDate,
      amount: row.amount,
      receiptKind: row.receiptKind || null,
      paymentMethod: row.paymentMethod || DEFAULT_PAYMENT_METHOD,
      referenceType: row.referenceType,
      referenceNo: row.referenceNo,
      remark: row.remark,
      createdBy: row.createdBy,
    }),
  );
}

/**
 * The amount is copied with its sign, so a customer's receipt of 5 is stored as -5 and lowers what
 * he owes.
 */
export function prepareCompiledArFlowOps(
  database: Database,
  rows: readonly LedgerArFlowRow[],
  operatedAt?: Date,
): PartnerArFlow[] {
  return rows.map((row) =>
    prepareNewRow(database, PartnerArFlow, {
      tenantId: row.tenantId,
      shopId: row.shopId,
      partnerType: row.partnerType,
      partnerId: row.partnerId,
      flowType: row.flowType,
      amount: row.amount,
      referenceType: row.referenceType,
      referenceNo: row.referenceNo,
      remark: row.remark,
      operatedBy: row.operatedBy,
      occurredAt: row.occurredAt,
      operatedAt: operatedAt ?? row.operatedAt,
    }),
  );
}

/**
 * Points are whole numbers, so their delta is cut towards zero: 12.7 becomes 12 and -12.7 becomes
 * -12, where rounding down would take 13 away. Other assets keep their fraction.
 */
export function prepareCompiledAssetFlowOps(
  database: Database,
  rows: readonly LedgerAssetFlowRow[],
  operatedAt?: Date,
): CustomerAssetFlow[] {
  return rows.map((row) =>
    prepareNewRow(database, CustomerAssetFlow, {
      tenantId: row.tenantId,
      shopId: row.shopId,
      customerId: row.customerId,
      assetType: row.assetType,
      flowType: row.flowType,
      delta: row.assetType === 'points' ? Math.trunc(row.delta) : row.delta,
      referenceType: row.referenceType,
      referenceNo: row.referenceNo,
      remark: row.remark,
      operatedBy: row.operatedBy,
      occurredAt: row.occurredAt,
      operatedAt: operatedAt ?? row.operatedAt,
    }),
  );
}

/** The allocations aren't tied to a version of their document. */
export function prepareCompiledAllocationOps(
  database: Database,
  rows: readonly LedgerAllocationRow[],
  operationId?: string,
  occurredAt?: Date,
): SettlementAllocation[] {
  // `action` is taken out of the row because it is translated: 'cancel' stays, anything else
  // becomes 'allocate'. Only a 'create' gets the operation id, so allocations with another action
  // are prepared without one, even if the caller passed it.
  return rows.map(({ action, ...row }) =>
    prepareSettlementAllocationRow({
      database,
      ...row,
      action: action === 'cancel' ? 'cancel' : 'allocate',
      operationId: action === 'create' ? operationId : undefined,
      occurredAt,
    }),
  );
}
