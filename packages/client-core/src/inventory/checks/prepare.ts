import { type Database, generateId, type Model } from '@marwinto/object-store';
import { resolveWriteBoundaryTotalCost } from '@marwinto/shared/cost';
import { subtractQuantities } from '@marwinto/shared/money';
import { buildPackDetailFieldsForProduct } from '@marwinto/shared/pricing';
import { findDuplicateInventoryCheckSkuIds } from '@marwinto/shared/stock';
import { REFERENCE_TYPES, STOCK_MOVEMENT_TYPES } from '@marwinto/shared/vocabulary';
import type { InventoryCheck } from '../../database/index.ts';
import { type EventStore, type LoadedLineSnapshot, prepareStockMovementOp } from '../../documents/index.ts';
import { inventoryCheckDetailEvents, inventoryCheckEvents } from '../event-fields.ts';
import { calculateInventoryCheckPersistedSummary, type InventoryCheckSubmitDetail } from './details.ts';

export interface InventoryCheckHeader {
  readonly shopId: string;
  readonly billNo: string;
  readonly checkDate: Date;
  readonly operatedBy: string;
  readonly remark?: string | null | undefined;
}

export interface InventoryCheckOpsParams {
  readonly database: Database;
  readonly eventStore: EventStore;
  readonly tenantId: string;
  readonly header: InventoryCheckHeader;
  readonly details: readonly InventoryCheckSubmitDetail[];
  readonly snapshotBySkuBusinessId: ReadonlyMap<string, LoadedLineSnapshot>;
  /** The costs for details without one of their own. */
  readonly costMap: ReadonlyMap<string, number>;
}

export interface PreparedInventoryCheck {
  readonly ops: readonly Model[];
  readonly check: InventoryCheck;
  readonly billNo: string;
}

/** The header of a new check, and the function that makes the rows of each of its lines. */
export interface BegunInventoryCheck {
  readonly check: InventoryCheck;
  readonly details: readonly InventoryCheckSubmitDetail[];
  readonly prepareLine: (detail: InventoryCheckSubmitDetail, index: number) => readonly Model[];
}

/**
 * All rows of a new check. Every line given becomes a detail; only a difference moves stock. The caller has checked the
 * permission, the bill number and the books.
 */
export function prepareInventoryCheckOps(params: InventoryCheckOpsParams): PreparedInventoryCheck {
  const { check, details, prepareLine } = beginInventoryCheck(params);
  return { ops: [check, ...details.flatMap(prepareLine)], check, billNo: check.billNo };
}

export function beginInventoryCheck(params: InventoryCheckOpsParams): BegunInventoryCheck {
  assertCountable(params.details);
  const { eventStore, tenantId, header, costMap } = params;
  const details = params.details.map((detail) => ({
    ...detail,
    costPrice: detail.costPrice > 0 ? detail.costPrice : (costMap.get(detail.skuBusinessId) ?? 0),
  }));
  const summary = calculateInventoryCheckPersistedSummary(details);
  const now = new Date();
  const [check] = inventoryCheckEvents.prepareEvent(eventStore, {
    tenantId,
    shopId: header.shopId,
    billNo: header.billNo,
    sequence: 1,
    eventType: 'created',
    eventId: generateId(),
    checkDate: header.checkDate,
    status: 'confirmed',
    totalQuantity: summary.totalActualQuantity,
    diffQuantity: summary.totalDiffQuantity,
    diffAmount: summary.totalDiffAmount,
    remark: header.remark,
    operatedBy: header.operatedBy,
    createdBy: header.operatedBy,
    completedAt: now,
    completedBy: header.operatedBy,
  });
  return {
    check,
    details,
    prepareLine: (detail, index) => prepareLine(params, check, detail, index + 1, now),
  };
}

function assertCountable(details: readonly InventoryCheckSubmitDetail[]): void {
  if (details.length === 0) throw failure('details must not be empty');
  if (details.some(({ skuBusinessId }) => !skuBusinessId)) throw failure('detail.skuBusinessId is required');
  const duplicates = findDuplicateInventoryCheckSkuIds(
    details.map(({ skuBusinessId }) => ({ skuBusinessId })),
  );
  if (duplicates.length > 0) {
    throw failure(`duplicate skuBusinessId in inventory check: ${duplicates.join(', ')}`);
  }
}

function prepareLine(
  { database, eventStore, tenantId, header, snapshotBySkuBusinessId }: InventoryCheckOpsParams,
  check: InventoryCheck,
  detail: InventoryCheckSubmitDetail,
  position: number,
  occurredAt: Date,
): Model[] {
  const { skuBusinessId, bookQuantity, actualQuantity, costPrice } = detail;
  const snapshot = snapshotBySkuBusinessId.get(skuBusinessId);
  if (!snapshot) throw failure(`Missing document snapshot for skuBusinessId ${skuBusinessId}`);
  const { shopId, billNo, operatedBy, remark } = header;
  const { measureUnit, ...goods } = snapshot;
  const pack = buildPackDetailFieldsForProduct({ ...detail, measureUnit });
  const [line] = inventoryCheckDetailEvents.prepareEvent(eventStore, {
    ...goods,
    ...pack,
    tenantId,
    shopId,
    checkId: check.id,
    billNo,
    lineBusinessId: detail.lineBusinessId ?? generateId(),
    sequence: position,
    sortOrder: position,
    eventType: 'created',
    eventId: generateId(),
    productBusinessId: goods.productBusinessId ?? undefined,
    bookQuantity,
    actualQuantity,
    costPrice,
    remark,
  });
  const difference = subtractQuantities(actualQuantity, bookQuantity);
  if (difference === 0) return [line];
  const movement = prepareStockMovementOp(database, {
    ...pack,
    tenantId,
    shopId,
    skuBusinessId,
    sku: goods.sku,
    type: difference > 0 ? STOCK_MOVEMENT_TYPES.CHECK_GAIN : STOCK_MOVEMENT_TYPES.CHECK_LOSS,
    quantity: Math.abs(difference),
    totalCost: resolveWriteBoundaryTotalCost({ baseQty: difference, pieceCost: costPrice }),
    referenceType: REFERENCE_TYPES.CHECK,
    referenceNo: billNo,
    operatedBy,
    occurredAt,
    remark,
  });
  return [line, movement];
}

function failure(reason: string): Error {
  return new Error(`[prepareInventoryCheckOps] ${reason}`);
}
