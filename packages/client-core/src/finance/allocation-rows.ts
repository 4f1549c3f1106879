/*
 * Turns settlements into prepared allocation rows, each linking a source bill to an order
 * document. One builder spreads a single source over several documents, the other puts several
 * sources on a single document. Both first refuse positive requests on cancelled documents, then
 * fix one operation id, clamp each amount to the remaining debt and hand the result to the same
 * row function, which validates it and makes the key. Rows are returned to the caller, and any
 * refusal is thrown before the caller receives a row.
 */
import { type Database, generateId, type Model } from '@marwinto/object-store';
import type { CancellableDocument } from '@marwinto/shared/documents';
import {
  assertEligibleForLinkedSettlementAllocation,
  buildLegacySettlementAllocationKey,
  buildSettlementAllocationKey,
  clampAllocationAmount,
  isSettlementAllocationAmountSignValid,
  type OrderAllocation,
  resolveSettlementAllocationSourceKind,
  SETTLEMENT_ALLOCATION_CLIENT_ORIGIN,
  SETTLEMENT_ALLOCATIONS_TABLE,
  type SettlementAllocationAction,
} from '@marwinto/shared/finance';
import { safeAdd, safeSubtract } from '@marwinto/shared/money';
import { getSettlementAllocationDirectionForOrderTable } from '@marwinto/shared/tables';
import { SettlementAllocation } from '../database/index.ts';
import type { Logger } from '../diagnostics/index.ts';
import { prepareNewRow } from '../documents/index.ts';

export interface SettlementAllocationParams {
  readonly database: Database;
  readonly tenantId: string;
  readonly shopId: string;
  readonly orderTable: string;
  readonly orderBillNo: string;
  readonly action: SettlementAllocationAction;
  /** Negative when it takes an allocation back. */
  readonly amount: number;
  readonly sourceBillNo: string;
  /** The document type of the source, when its bill number doesn't tell it. */
  readonly sourceType?: string | null | undefined;
  /** One id for all allocations of a command. A cancellation happens only once and needs none. */
  readonly operationId?: string | undefined;
  /** Ties the row to one version of the document, stored or prepared. */
  readonly orderEvent?: Model | undefined;
  readonly operatedBy?: string | undefined;
  readonly occurredAt?: Date | undefined;
}

/** Every new row of the table is made here. */
export function prepareSettlementAllocationRow(params: SettlementAllocationParams): SettlementAllocation {
  // Checks come before the row is prepared, so a refused call creates nothing. An allocation needs
  // a positive amount and a cancellation a negative one; 0 is refused for an allocation.
  const { database, orderTable, orderBillNo, action, amount } = params;
  const direction = getSettlementAllocationDirectionForOrderTable(orderTable);
  if (!direction) throw refusal(`${orderTable} does not carry linked settlement allocations`);
  if (!isSettlementAllocationAmountSignValid(action, amount)) {
    throw refusal(
      `${action} amount must be ${action === 'allocate' ? 'positive' : 'negative'}, got ${amount}`,
    );
  }
  // Trimmed before the kind is resolved and the key is built, so that stray spaces can't give the
  // same source bill a different key.
  const sourceBillNo = params.sourceBillNo.trim();
  if (!sourceBillNo) throw refusal(`sourceBillNo is required for ${orderBillNo}`);

  const sourceType = resolveSettlementAllocationSourceKind(direction, sourceBillNo, params.sourceType);
  // Stays undefined without an orderEvent. Spreading it into the row below then adds no order
  // fields.
  const anchor = params.orderEvent && readAnchor(params.orderEvent, orderBillNo);
  // An anchored key names the table, the bill and the sequence but neither source nor operation,
  // so two rows for the same document version get the same key, such as
  // legacy:sales_orders:SO-1:2. The other form includes the operation id, so a repeated command
  // keeps its key only if the caller passes the same id again.
  const allocationKey = anchor
    ? buildLegacySettlementAllocationKey({ orderTable, orderBillNo, orderSequence: anchor.orderSequence })
    : buildSettlementAllocationKey({
        sourceType,
        sourceBillNo,
        orderTable,
        orderBillNo,
        action,
        operationId: operationIdOf(params),
      });
  return prepareNewRow(database, SettlementAllocation, {
    tenantId: params.tenantId,
    shopId: params.shopId,
    direction,
    sourceType,
    sourceBillNo,
    orderTable,
    orderBillNo,
    ...anchor,
    allocationKey,
    action,
    amount,
    origin: SETTLEMENT_ALLOCATION_CLIENT_ORIGIN,
    operatedBy: params.operatedBy,
    occurredAt: params.occurredAt ?? new Date(),
  });
}

/**
 * Reads the version that the row is tied to. The sequence must be a whole number from 1 up: a
 * numeric string such as '2' is accepted, while null becomes 0 and undefined becomes NaN, and both
 * are refused.
 */
function readAnchor({ raw }: Model, orderBillNo: string) {
  const orderSequence = Number(raw.sequence);
  if (!Number.isInteger(orderSequence) || orderSequence < 1) {
    throw refusal(`header event for ${orderBillNo} has no valid sequence`);
  }
  // An absent or empty bill number passes; only one that names another document is refused.
  if (raw.bill_no && raw.bill_no !== orderBillNo) {
    throw refusal(`header event bill ${raw.bill_no} does not match ${orderBillNo}`);
  }
  // An empty or non-string event id is stored as null, and the sequence alone still ties the row
  // to its version.
  return { orderSequence, orderEventId: typeof raw.event_id === 'string' ? raw.event_id || null : null };
}

function refusal(reason: string): Error {
  return new Error(`[${SETTLEMENT_ALLOCATIONS_TABLE}] ${reason}`);
}

/**
 * Generates an id when none is given or it is blank. Each such call yields a new one, so the
 * builders call this once before they loop and pass the result to every row.
 */
function operationIdOf({ operationId }: { readonly operationId?: string | undefined }): string {
  return operationId?.trim() || generateId();
}

/** The latest version of a document that can be settled. */
export interface AllocationTarget extends CancellableDocument {
  readonly billNo: string;
  readonly tenantId: string;
  readonly shopId: string;
  readonly paidAmount?: number | null | undefined;
}

export interface AllocationTargetState<Target extends AllocationTarget = AllocationTarget> {
  /** The share that is to be put on the document. */
  readonly allocation: OrderAllocation;
  readonly currentState: Target;
  /** The amount settled already, linked receipts and payments included. */
  readonly effectivePaidAmount?: number | undefined;
}

/**
 * What one document owed, got and still owes. Both unpaid amounts are floored at 0, so an overpaid
 * document shows 0 and not a negative debt.
 */
export interface AppliedAllocationLine {
  readonly billNo: string;
  readonly unpaidBefore: number;
  readonly allocatedAmount: number;
  readonly unpaidAfter: number;
}

/** Puts one receipt or payment on several documents. None gets more than it still owes. */
export function buildSettlementAllocationOpsWithFacts<Target extends AllocationTarget>({
  database,
  logger,
  orderTable,
  states,
  getTotalAmount,
  operatedBy,
  sourceBillNo,
  skipWarnMessage = '订单已无欠款，跳过分配',
  clampWarnMessage = '分配金额被 clamp',
  ...command
}: {
  readonly database: Database;
  readonly logger: Pick<Logger, 'warn'>;
  readonly orderTable: string;
  readonly states: readonly AllocationTargetState<Target>[];
  readonly getTotalAmount: (target: Target) => number;
  readonly operatedBy: string;
  readonly sourceBillNo: string;
  readonly operationId?: string | undefined;
  readonly skipWarnMessage?: string | undefined;
  readonly clampWarnMessage?: string | undefined;
}): { readonly ops: SettlementAllocation[]; readonly applied: AppliedAllocationLine[] } {
  // Runs over the whole list before the loop, so a cancelled document at the end stops the command
  // before a row is prepared for the first.
  assertLinkedSettlementAllocationStates(states);
  const operationId = operationIdOf(command);
  const ops: SettlementAllocation[] = [];
  const applied: AppliedAllocationLine[] = [];
  // Nothing is carried from one entry to the next, so each entry should be a different document.
  // Several sources for the same document belong in buildChainedOrderAllocationOps, which keeps a
  // running paid amount.
  for (const { allocation, currentState, effectivePaidAmount } of states) {
    const { billNo, allocatedAmount: requestedAmount } = allocation;
    const total = getTotalAmount(currentState);
    // An effective amount of 0 counts as known and is not replaced by the document's own
    // paidAmount.
    const paid = effectivePaidAmount ?? currentState.paidAmount ?? 0;
    // Kept unfloored for the warnings, where a negative value shows by how much the document is
    // overpaid.
    const actualUnpaid = safeSubtract(total, paid);
    const unpaidBefore = Math.max(0, actualUnpaid);
    const share = clampAllocationAmount(requestedAmount, paid, total);
    const allocatedAmount = share.clampedAmount;
    // Recorded before the skip below, so applied has one line for every state, while ops has rows
    // only for those that got money.
    applied.push({
      billNo: currentState.billNo,
      unpaidBefore,
      allocatedAmount,
      unpaidAfter: Math.max(0, safeSubtract(unpaidBefore, allocatedAmount)),
    });
    // Has to leave the loop here, since the row function would throw on an allocation of 0 and
    // fail the whole command.
    if (share.shouldSkip) {
      logger.warn(skipWarnMessage, { billNo, requestedAmount, actualUnpaid });
      continue;
    }
    if (share.wasClamped) {
      logger.warn(clampWarnMessage, {
        billNo,
        requestedAmount,
        clampedAmount: allocatedAmount,
        actualUnpaid,
      });
    }
    ops.push(
      prepareSettlementAllocationRow({
        database,
        tenantId: currentState.tenantId,
        shopId: currentState.shopId,
        orderTable,
        orderBillNo: currentState.billNo,
        action: 'allocate',
        amount: allocatedAmount,
        sourceBillNo,
        operationId,
        operatedBy,
      }),
    );
  }
  return { ops, applied };
}

/** One source's share of a document. */
export interface SettlementStep {
  readonly sourceBillNo: string;
  readonly amount: number;
}

/** Puts several sources on one document, one after the other, until it owes nothing. */
export function buildChainedOrderAllocationOps({
  database,
  orderTable,
  currentState,
  effectivePaidAmount,
  totalOrderAmount,
  steps,
  operatedBy,
  ...command
}: {
  readonly database: Database;
  readonly orderTable: string;
  readonly currentState: AllocationTarget;
  readonly effectivePaidAmount?: number | undefined;
  readonly totalOrderAmount: number;
  readonly steps: readonly SettlementStep[];
  readonly operatedBy: string;
  readonly operationId?: string | undefined;
}): SettlementAllocation[] {
  const { billNo, tenantId, shopId } = currentState;
  // Negative steps count as 0 so they can't cancel out positive ones. With -10 and 10 a plain sum
  // would be 0, and a cancelled document would pass the check although the second step still puts
  // money on it.
  const allocatedAmount = safeAdd(...steps.map(({ amount }) => Math.max(0, amount)));
  assertLinkedSettlementAllocationStates([{ allocation: { billNo, allocatedAmount }, currentState }]);

  const operationId = operationIdOf(command);
  let paid = effectivePaidAmount ?? currentState.paidAmount ?? 0;
  // The order of the steps decides who pays: earlier sources use up the debt first. A step with
  // nothing to give, or that comes after the debt is gone, yields an empty array, which flatMap
  // drops.
  return steps.flatMap(({ sourceBillNo, amount }) => {
    const share = clampAllocationAmount(amount, paid, totalOrderAmount);
    if (share.shouldSkip) return [];
    // Must be updated before the next step is clamped. With a total of 120 and 20 paid, a step of
    // 60 raises this to 80, so a second step of 60 is cut to 40; without it the second would also
    // get 60.
    paid = share.newPaidAmount;
    return prepareSettlementAllocationRow({
      database,
      tenantId,
      shopId,
      orderTable,
      orderBillNo: billNo,
      action: 'allocate',
      amount: share.clampedAmount,
      sourceBillNo,
      operationId,
      operatedBy,
    });
  });
}

/** A single cancelled document refuses the whole command. */
export function assertLinkedSettlementAllocationStates(
  states: readonly {
    readonly allocation: Pick<OrderAllocation, 'billNo' | 'allocatedAmount'>;
    readonly currentState: CancellableDocument;
  }[],
): void {
  for (const { allocation, currentState } of states) {
    // A request of 0 or less puts no money on the document, so a cancelled one is let through in
    // that case.
    if (allocation.allocatedAmount > 0) {
      assertEligibleForLinkedSettlementAllocation(currentState, allocation.billNo);
    }
  }
}
