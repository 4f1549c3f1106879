/*
 * Undoes a return to the supplier in two steps. The first reads the return, refuses it if it
 * cannot be cancelled, and finds the credits that it gave to other documents. The second takes
 * that result and puts into the caller's transaction the goods coming back, the cancelled header
 * and lines, the reversed money and the rollback of the credits.
 */
import { resolveLineTotalCost } from '@marwinto/shared/cost';
import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import { isFiniteNumber } from '@marwinto/shared/money';
import { buildPackDetailFieldsFromSnapshot } from '@marwinto/shared/pricing';
import { REFERENCE_TYPES, STOCK_MOVEMENT_TYPES } from '@marwinto/shared/vocabulary';
import {
  type DbTransaction,
  PurchaseReturn,
  PurchaseReturnDetail,
  ValidationError,
} from '../database/index.ts';
import {
  assertLinesHaveEventIds,
  prepareCancelledLines,
  prepareStockMovementOp,
} from '../documents/index.ts';
import { buildReturnCreditRollbackOps } from '../finance/index.ts';
import { type LinkedCancelRollbackTarget, readLinkedCancelRollbackTargets } from '../reads/index.ts';
import type { PurchaseReturnDependencies } from './create-return.ts';
import { purchaseReturnDetailEvents, purchaseReturnEvents } from './event-fields.ts';

export interface PurchaseReturnCancelParams {
  readonly tenantId: string;
  readonly billNo: string;
  readonly cancelledBy: string;
  readonly reason?: string | undefined;
  readonly permissions?: readonly string[] | undefined;
}

interface StoredReturn {
  readonly head: PurchaseReturn;
  readonly lines: readonly PurchaseReturnDetail[];
  readonly credited: readonly LinkedCancelRollbackTarget[];
}

/**
 * Adds nothing to a transaction. An unknown bill number and a return that is already cancelled get
 * the same refusal, so a return is not undone twice.
 */
export function readReturnToCancel(
  { database, eventStore }: PurchaseReturnDependencies,
  { tenantId, billNo }: PurchaseReturnCancelParams,
): StoredReturn {
  const head = eventStore.getLatestState(PurchaseReturn, billNo, tenantId);
  if (!head || isDocumentTerminalCancelled(head)) throw new ValidationError('退货单不可作废');
  const lines = eventStore.getPreviousLatest(PurchaseReturnDetail, billNo, tenantId);
  assertLinesHaveEventIds(lines, 'PurchaseReturnService', 'purchase_return_details');
  // The return recorded its credits with its own bill number as their source, so the same number
  // finds them again.
  const source = { database, tenantId, sourceBillNo: billNo, direction: 'payment' } as const;
  return { head, lines, credited: readLinkedCancelRollbackTargets(source) };
}

/** Answers the return's cancelled version. */
export function writeReturnCancellation(
  { database, eventStore, money }: PurchaseReturnDependencies,
  { cancelledBy: operatedBy, reason = '' }: PurchaseReturnCancelParams,
  { head, lines, credited }: StoredReturn,
  transaction: DbTransaction,
): PurchaseReturn {
  // The document's identity and amounts come from the stored header; the caller's parameters
  // supply just the operator and the reason.
  const { tenantId, shopId, billNo, supplierId, supplierName, totalAmount } = head;
  // One moment for the stock, the header, the money and the credit rollback, so that they agree on
  // when it happened.
  const cancelledAt = new Date();
  // Runs before anything is added to the transaction, because requireSku and returnedCostOf may
  // throw on a bad line. The cost loses its sign: a stored -30 or 30 both come back as 30.
  const restored = lines.map((line) =>
    prepareStockMovementOp(database, {
      ...buildPackDetailFieldsFromSnapshot(line),
      tenantId,
      shopId,
      skuBusinessId: requireSku(line),
      sku: line.sku ?? '',
      type: STOCK_MOVEMENT_TYPES.PURCHASE,
      quantity: line.quantity,
      totalCost: Math.abs(returnedCostOf(line)),
      referenceType: REFERENCE_TYPES.PURCHASE_RETURN_CANCELLATION,
      referenceNo: billNo,
      operatedBy,
      occurredAt: cancelledAt,
    }),
  );
  const headerOps = purchaseReturnEvents.prepareCancel(eventStore, head, {
    operatedBy,
    reason,
    cancelledAt,
  });
  // The first header operation is the cancelled version itself. The cancelled lines below need its
  // id, and the caller gets it as the answer.
  const [cancelled] = headerOps;
  const { cancelOps, deactivateOps } = prepareCancelledLines(purchaseReturnDetailEvents, eventStore, lines, {
    returnId: cancelled.id,
  });
  transaction.add(
    restored,
    headerOps,
    cancelOps,
    deactivateOps,
    money.purchaseReturnMoneyFlow({
      action: 'cancel',
      tenantId,
      shopId,
      billNo,
      billDate: cancelledAt,
      supplierId,
      supplierName,
      totalAmount,
      operatedBy,
    }),
    buildReturnCreditRollbackOps({
      database,
      targets: credited,
      sourceBillNo: billNo,
      operatedBy,
      occurredAt: cancelledAt,
    }),
  );
  return cancelled;
}

function requireSku({ skuBusinessId }: PurchaseReturnDetail): string {
  if (skuBusinessId) return skuBusinessId;
  throw new ValidationError('采购退货作废失败：明细缺少 SKU 标识');
}

/** The value of the goods when they left, whatever the stock costs by now. */
function returnedCostOf({
  skuBusinessId,
  quantity,
  totalCost,
  unitCostSnapshot: unitCost,
}: PurchaseReturnDetail): number {
  // One of the two figures is enough, and a cost of 0 counts as known. A line with a unit cost of
  // 10 and no total passes; a line with neither is refused, so that goods do not come back at an
  // invented cost.
  if (!isFiniteNumber(totalCost) && !isFiniteNumber(unitCost)) {
    throw new ValidationError(`采购退货作废失败：缺少 SKU ${skuBusinessId} 的退货成本快照`);
  }
  return resolveLineTotalCost({ quantity, totalCost, unitCost });
}
