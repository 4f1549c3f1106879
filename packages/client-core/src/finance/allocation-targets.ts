/*
 * Connects allocation building to the stored documents of a sales, exchange or purchase table.
 * Requested amounts are first resolved to the latest document versions, checked against the
 * expected shop and partner, and completed with what has been settled so far. The resulting states
 * go to the builder for one source, or the caller groups sources by document for the chained
 * builder. Both take a document's total from its raw record, and both return rows without storing
 * them.
 */
import type { Database } from '@marwinto/object-store';
import {
  assertLinkedSettlementAllocationTargetFound,
  type OrderAllocation,
  type SettlementOrderTable,
} from '@marwinto/shared/finance';
import { type SettlementAllocation, ValidationError } from '../database/index.ts';
import { createLogger } from '../diagnostics/index.ts';
import {
  documentAmountOf,
  findLatestSettledDocument,
  loadDocumentSettlementFactsBatch,
  SETTLED_DOCUMENTS,
  type SettledDocument,
} from '../reads/index.ts';
import {
  type AllocationTargetState,
  type AppliedAllocationLine,
  assertLinkedSettlementAllocationStates,
  buildChainedOrderAllocationOps,
  buildSettlementAllocationOpsWithFacts,
  type SettlementStep,
} from './allocation-rows.ts';

/** The shop and the partner whose documents a settlement may touch. */
export interface AllocationScope {
  readonly shopId: string;
  readonly partnerId: string;
}

/** A document together with the amounts that several sources pay of it. */
export interface ChainedAllocationItem {
  readonly currentState: SettledDocument;
  readonly effectivePaidAmount?: number | undefined;
  readonly steps: readonly SettlementStep[];
}

const logger = createLogger('SettlementAllocations');

/**
 * The satisfies clause makes the compiler demand a message for every table that can be settled, so
 * a new table can't be added without one.
 */
const WRONG_SCOPE = {
  sales_orders: '关联收款单与所选销售单的门店或客户不一致',
  sales_exchanges: '关联收款单与所选退换货单的门店或客户不一致',
  purchase_orders: '关联付款单与所选进货单的门店或供应商不一致',
} as const satisfies Record<SettlementOrderTable, string>;

const EXCHANGE_WARNINGS = {
  skipWarnMessage: '退换货单已无欠款，跳过分配',
  clampWarnMessage: '退换货分配金额被 clamp',
} as const;

/** The documents of one table that money is to be put on, as they are now. Refuses those that can't take any. */
export function readAllocationStates({
  database,
  table,
  tenantId,
  allocations,
  expectedScope,
}: {
  readonly database: Database;
  readonly table: SettlementOrderTable;
  readonly tenantId: string;
  readonly allocations: readonly OrderAllocation[];
  readonly expectedScope?: AllocationScope | undefined;
}): AllocationTargetState<SettledDocument>[] {
  // Amounts of 0 or less are dropped before the lookup, so an unused line can't fail on a document
  // that doesn't exist or lies outside the scope.
  const targets = allocations
    .filter(({ allocatedAmount }) => allocatedAmount > 0)
    .map((allocation) => {
      const { billNo } = allocation;
      const currentState = findLatestSettledDocument(database, table, { tenantId, billNo });
      // Has to come before the scope check, which reads the raw record of the document found.
      assertLinkedSettlementAllocationTargetFound(currentState, billNo);
      if (expectedScope && !isInScope(table, currentState, expectedScope)) {
        throw new ValidationError(WRONG_SCOPE[table]);
      }
      return { allocation, currentState };
    })
    .filter(({ currentState }) => table !== 'sales_exchanges' || owesSomething(currentState));
  // Loads the settled amounts for all remaining documents in one call instead of one per document,
  // after the exchanges with nothing to pay have been removed.
  const facts = loadDocumentSettlementFactsBatch({
    database,
    table,
    tenantId,
    headers: targets.map(({ currentState }) => currentState.raw),
    includeEmbeddedCash: false,
  });
  // A settled amount of 0 is kept; the document's own paidAmount is used only when the facts hold
  // no amount for its bill number.
  const states = targets.map(({ allocation, currentState }) => ({
    allocation,
    currentState,
    effectivePaidAmount: facts.get(currentState.billNo)?.settled ?? currentState.paidAmount,
  }));
  // Every amount left here is positive, so any cancelled document among them refuses the command.
  // An exchange dropped above for lack of debt is no longer checked.
  assertLinkedSettlementAllocationStates(states);
  return states;
}

function isInScope(table: SettlementOrderTable, { raw }: SettledDocument, scope: AllocationScope): boolean {
  // The partner's column differs by table, so it is looked up by name at run time. A record
  // without a partner never matches, because the scope's partnerId is a string.
  const partnerId = Reflect.get(raw, SETTLED_DOCUMENTS[table].partnerColumn);
  return raw.shop_id === scope.shopId && partnerId === scope.partnerId;
}

/** An exchange can leave the customer with nothing to pay. */
function owesSomething(exchange: SettledDocument): boolean {
  // Looks at the total, not at what has been paid. An exchange totalling 0 or less is dropped with
  // a warning, while one already paid in full stays in and is skipped later by the builder.
  if (documentAmountOf(exchange.raw) > 0) return true;
  logger.warn('退换货单无应收差价，跳过分配', { billNo: exchange.billNo });
  return false;
}

/** Puts one receipt or payment on documents of one table. */
export function buildAllocationOpsWithFacts({
  table,
  ...settlement
}: {
  readonly database: Database;
  readonly table: SettlementOrderTable;
  readonly states: readonly AllocationTargetState<SettledDocument>[];
  readonly operatedBy: string;
  readonly sourceBillNo: string;
  readonly operationId?: string | undefined;
}): { readonly ops: SettlementAllocation[]; readonly applied: AppliedAllocationLine[] } {
  // For other tables the condition spreads false, which adds nothing, and the builder's default
  // warnings apply.
  return buildSettlementAllocationOpsWithFacts({
    ...settlement,
    ...(table === 'sales_exchanges' && EXCHANGE_WARNINGS),
    logger,
    orderTable: table,
    getTotalAmount: ({ raw }) => documentAmountOf(raw),
  });
}

/** Puts several sources on each document, in their order. */
export function buildChainedAllocationOps({
  database,
  table,
  items,
  operatedBy,
  operationId,
}: {
  readonly database: Database;
  readonly table: SettlementOrderTable;
  readonly items: readonly ChainedAllocationItem[];
  readonly operatedBy: string;
  readonly operationId: string;
}): SettlementAllocation[] {
  // Each item starts from its own paid amount, so all sources of a document must be in one item;
  // split over two, the second would not see what the first had paid. The operation id is required
  // here and shared by all items, which marks their rows as one command.
  return items.flatMap((item) =>
    buildChainedOrderAllocationOps({
      ...item,
      database,
      orderTable: table,
      totalOrderAmount: documentAmountOf(item.currentState.raw),
      operatedBy,
      operationId,
    }),
  );
}
