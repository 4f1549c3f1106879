import type { Database } from '@marwinto/object-store';
import {
  assertLinkedSettlementAllocationTargetFound,
  type OrderAllocation,
} from '@marwinto/shared/finance';
import { SalesOrder } from '../../database/index.ts';
import type { Logger } from '../../diagnostics/index.ts';
import type { EventStore } from '../../documents/index.ts';
import {
  assertLinkedSettlementAllocationStates,
  buildChainedOrderAllocationOps,
  buildSettlementAllocationOpsWithFacts,
  type SettlementStep,
} from '../../finance/index.ts';
import { loadDocumentSettlementFactsBatch } from '../../reads/index.ts';

/** How much of a receipt a sale is to get. */
export interface ReceiptAllocationRequest extends OrderAllocation {
  readonly id: string;
}

export interface ReceiptAllocationCandidate {
  readonly allocation: ReceiptAllocationRequest;
  readonly currentState: SalesOrder;
  readonly effectivePaidAmount: number;
}

export interface ChainedReceiptAllocationItem
  extends Pick<ReceiptAllocationCandidate, 'currentState' | 'effectivePaidAmount'> {
  readonly steps: readonly SettlementStep[];
}

export interface ReceiptScope {
  readonly shopId: string;
  readonly customerId: string;
}

interface Dependencies {
  readonly database: Database;
  readonly eventStore: EventStore;
  readonly logger: Pick<Logger, 'warn'>;
}

const orderTable = 'sales_orders';

/** Finds the sales that a receipt is to settle. One that can't be settled refuses them all. */
export function readReceiptAllocationStates(
  { database, eventStore }: Pick<Dependencies, 'database' | 'eventStore'>,
  allocations: readonly ReceiptAllocationRequest[],
  tenantId: string,
  expectedScope?: ReceiptScope,
): ReceiptAllocationCandidate[] {
  const found = allocations
    .filter(({ allocatedAmount }) => allocatedAmount > 0)
    .map((allocation) => {
      const currentState = eventStore.getLatestState(SalesOrder, allocation.billNo, tenantId);
      assertLinkedSettlementAllocationTargetFound(currentState, allocation.billNo);
      if (expectedScope && !isIn(currentState, expectedScope)) {
        throw new Error('关联收款单与所选销售单的门店或客户不一致');
      }
      return { allocation, currentState };
    });
  const facts = loadDocumentSettlementFactsBatch({
    database,
    table: orderTable,
    tenantId,
    headers: found.map(({ currentState }) => currentState.raw),
    includeEmbeddedCash: false,
  });
  const candidates = found.map(({ allocation, currentState }) => ({
    allocation,
    currentState,
    effectivePaidAmount: facts.get(currentState.billNo)?.settled ?? currentState.paidAmount ?? 0,
  }));
  assertLinkedSettlementAllocationStates(candidates);
  return candidates;
}

function isIn(order: SalesOrder, { shopId, customerId }: ReceiptScope): boolean {
  return order.shopId === shopId && order.customerId === customerId;
}

export function buildReceiptAllocationOpsWithFacts(
  { database, logger }: Pick<Dependencies, 'database' | 'logger'>,
  states: readonly ReceiptAllocationCandidate[],
  operatedBy: string,
  receiptBillNo: string,
  operationId?: string,
) {
  return buildSettlementAllocationOpsWithFacts({
    database,
    logger,
    orderTable,
    states,
    getTotalAmount: (order) => order.finalAmount ?? 0,
    operatedBy,
    sourceBillNo: receiptBillNo,
    operationId,
  });
}

export function buildChainedReceiptAllocationOps(
  database: Database,
  items: readonly ChainedReceiptAllocationItem[],
  operatedBy: string,
  operationId?: string,
) {
  return items.flatMap(({ currentState, effectivePaidAmount, steps }) =>
    buildChainedOrderAllocationOps({
      database,
      orderTable,
      currentState,
      effectivePaidAmount,
      totalOrderAmount: currentState.finalAmount ?? 0,
      steps,
      operatedBy,
      operationId,
    }),
  );
}
