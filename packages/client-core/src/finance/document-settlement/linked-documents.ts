/*
 * Supplies the steps for settling named documents: read their present state, check it against what
 * the user saw, then spread the amount over them. A document travels as its table and state, and
 * its debt is derived from that state rather than taken from the caller's linked orders.
 * distribute finally sets the real allocation on the documents that get a share.
 */
import type { Database } from '@marwinto/object-store';
import type { DocumentSettlementTarget } from '@marwinto/shared/bridge';
import { getOrderUnpaid } from '@marwinto/shared/documents';
import type { SettlementOrderTable } from '@marwinto/shared/finance';
import { amountsEqual, safeAdd, toCents } from '@marwinto/shared/money';
import { ValidationError } from '../../database/index.ts';
import { documentAmountOf, type SettledDocument } from '../../reads/index.ts';
import type { AllocationTargetState } from '../allocation-rows.ts';
import { readAllocationStates } from '../allocation-targets.ts';
import { computeLinkedOrderAllocations, type LinkedOrder } from '../flow-builders/index.ts';
import type { MoneyUser } from '../money-access.ts';
import { assertDocumentSettlementTarget } from './target.ts';

/** How the one document that is settled is checked against what the user saw. */
export interface SingleDocumentCheck {
  /**
   * Takes precedence: when it is set, assertUnchanged makes the full target check and looks at
   * neither of the other two options.
   */
  readonly documentTarget?: DocumentSettlementTarget | undefined;
  /** Without a `documentTarget`, requires a single document that takes the whole amount. */
  readonly strictSingleDocument?: boolean | undefined;
  /**
   * Compared only under `strictSingleDocument` without a target. Undefined skips the comparison,
   * while 0 is still compared.
   */
  readonly expectedUnpaid?: number | undefined;
}

export interface LinkedDocument {
  readonly table: SettlementOrderTable;
  readonly state: AllocationTargetState<SettledDocument>;
}

/**
 * Needs only the arguments, so it can run before anything is read. With either option set, an
 * empty list is refused just like a list of two; with neither, the count is free.
 */
export function assertSingleDocument(
  { documentTarget, strictSingleDocument }: SingleDocumentCheck,
  linkedOrders: readonly LinkedOrder[],
): void {
  if ((documentTarget || strictSingleDocument) && linkedOrders.length !== 1) {
    throw new ValidationError('单据详情只允许结算一张单据');
  }
}

/** The linked documents of one table as they are now, however little will be put on them. */
export function readLinkedDocuments(
  database: Database,
  table: SettlementOrderTable,
  { tenantId, shopId }: MoneyUser,
  partnerId: string,
  linkedOrders: readonly LinkedOrder[],
): LinkedDocument[] {
  // The 1 is no real share. The amount can't be spread until the debts are known, and distribute
  // later puts the computed allocation in its place.
  const allocations = linkedOrders.map(({ orderId: id, billNo }) => ({ id, billNo, allocatedAmount: 1 }));
  const expectedScope = { shopId, partnerId };
  return readAllocationStates({ database, table, tenantId, allocations, expectedScope }).map((state) => ({
    table,
    state,
  }));
}

/**
 * An effective amount of 0 is kept as it is; only null or undefined falls back to the stored paid
 * amount.
 */
export function effectivePaidOf({ state }: LinkedDocument): number {
  return state.effectivePaidAmount ?? state.currentState.paidAmount;
}

/**
 * A negative result becomes 0, so an overpaid document can't lower the total when assertUnchanged
 * adds up several debts.
 */
export function liveUnpaidOf(document: LinkedDocument): number {
  const finalAmount = documentAmountOf(document.state.currentState.raw);
  return Math.max(0, getOrderUnpaid({ finalAmount, paidAmount: effectivePaidOf(document) }));
}

/**
 * Without a target or the strict option this compares nothing and returns.
 */
export function assertUnchanged(
  check: SingleDocumentCheck,
  documents: readonly LinkedDocument[],
  { operatedBy: userId, ...user }: MoneyUser,
  {
    amount,
    changedMessage,
    blocked,
  }: { readonly amount: number; readonly changedMessage: string; readonly blocked?: () => boolean },
): void {
  const { documentTarget: target, strictSingleDocument, expectedUnpaid } = check;
  const unpaid = safeAdd(...documents.map(liveUnpaidOf));
  if (target) {
    // If no document was read from the target's table, head is undefined and the target check
    // refuses.
    const head = documents.find(({ table }) => table === target.orderTable)?.state.currentState.raw;
    // blocked is called only on this path, so its lookup costs nothing when there is no target.
    assertDocumentSettlementTarget(target, head, { ...user, userId }, unpaid, amount, blocked?.());
  } else if (strictSingleDocument) {
    if (expectedUnpaid !== undefined && !amountsEqual(expectedUnpaid, unpaid)) {
      throw new ValidationError('余款已变更，请重新查询原单后收款');
    }
    // Compares whole cents: 50.01 against a debt of 50.00 is 5001 against 5000 and is refused,
    // while a part payment of 30 passes.
    if (toCents(unpaid) <= 0 || toCents(amount) > toCents(unpaid)) throw new ValidationError(changedMessage);
  }
}

/** The documents that get a share of the amount, in the order in which they were linked. */
export function distribute(
  documents: readonly LinkedDocument[],
  linkedOrders: readonly LinkedOrder[],
  amount: number,
): LinkedDocument[] {
  // Bill numbers must be unique among the documents, because a repeated number would leave only
  // the last one in the map.
  const byBillNo = new Map(documents.map((document) => [document.state.currentState.billNo, document]));
  // Replaces the caller's unpaidAmount with the live debt. A linked order whose document wasn't
  // read owes 0.
  const live = linkedOrders.map((order) => {
    const document = byBillNo.get(order.billNo);
    return { ...order, unpaidAmount: document ? liveUnpaidOf(document) : 0 };
  });
  // Documents that the amount doesn't reach are dropped, so later steps build no rows for them.
  // The result holds copies, and the documents passed in keep their state.
  return computeLinkedOrderAllocations(live, amount).flatMap((allocation) => {
    const document = byBillNo.get(allocation.billNo);
    if (!document || allocation.allocatedAmount <= 0) return [];
    return [{ ...document, state: { ...document.state, allocation } }];
  });
}
