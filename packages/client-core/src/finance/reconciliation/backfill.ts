/*
 * Settles a partner's open documents with money and credit that he already has. One transaction
 * reads the snapshot and its plan, groups the planned steps by document, reads the state of those
 * documents and then writes chained allocation rows for them. The grouping matters because several
 * sources can pay one document, and their rows have to be built together from one starting state.
 */
import { generateId } from '@marwinto/object-store';
import {
  type BackfillSettlementPlan,
  type BackfillSettlementStep,
  RETAIL_RECEIPT_DISABLED_MESSAGE,
  type SettlementOrderTable,
} from '@marwinto/shared/finance';
import { safeAdd } from '@marwinto/shared/money';
import { dbWriteTransaction, ValidationError } from '../../database/index.ts';
import { assertAccountHolder } from '../../documents/index.ts';
import { confirmedRetailMode } from '../../tenant-settings/index.ts';
import type { SettlementStep } from '../allocation-rows.ts';
import {
  buildChainedAllocationOps,
  type ChainedAllocationItem,
  readAllocationStates,
} from '../allocation-targets.ts';
import { authorizeMoneyWrite, type MoneyAccess, type MoneyUser } from '../money-access.ts';
import { loadPartnerReconciliationSnapshot } from './snapshot.ts';
import type { PartnerInShop } from './sources.ts';

export interface BackfillReconciliationResult {
  /**
   * Counts steps, not documents: two receipts put on one order count as 2.
   */
  readonly allocatedCount: number;
  readonly settledOrderCount: number;
  readonly totalAllocated: number;
}

/** All steps that put money on one document. */
export interface OrderSteps {
  readonly orderId: string;
  readonly orderBillNo: string;
  readonly orderTable: SettlementOrderTable;
  readonly totalAmount: number;
  readonly steps: readonly SettlementStep[];
}

/** Groups the steps by table and bill number, in the order in which the documents first appear. */
export function groupStepsByOrder(steps: readonly BackfillSettlementStep[]): Map<string, OrderSteps> {
  const groups = new Map<string, OrderSteps>();
  for (const { orderId, orderBillNo, orderTable, sourceBillNo, amount } of steps) {
    // A bill number is only unique together with its table here, and the null character keeps the
    // two parts from running into each other.
    const key = `${orderTable}\0${orderBillNo}`;
    const group = groups.get(key) ?? { orderId, orderBillNo, orderTable, totalAmount: 0, steps: [] };
    // Steps of 30 from R1 and 20 from R2 on one document give a total of 50 and two steps in that
    // order. The row id stays that of the first step.
    groups.set(key, {
      ...group,
      totalAmount: safeAdd(group.totalAmount, amount),
      steps: [...group.steps, { sourceBillNo, amount }],
    });
  }
  return groups;
}

/** Puts a partner's unallocated money and credit on his unpaid documents. His balance stays as it is. */
export async function executePartnerBackfillReconciliation(
  { database, offlineWrites }: Pick<MoneyAccess, 'database' | 'offlineWrites'>,
  params: MoneyUser & Pick<PartnerInShop, 'partnerType' | 'partnerId'>,
): Promise<BackfillReconciliationResult> {
  const { tenantId, partnerType, operatedBy } = params;
  const isCustomer = partnerType === 'customer';
  // The permit is obtained before the transaction starts, since the authority of the write is
  // built from it. Customers need the receipt permission, suppliers the payment one.
  const permit = await offlineWrites.assertOfflineWriteAllowed(
    isCustomer ? 'finance.receipt.allocate' : 'finance.payment.allocate',
  );
  // Retail mode blocks customers only; supplier payments can still be allocated.
  if (isCustomer && confirmedRetailMode(tenantId)) throw new ValidationError(RETAIL_RECEIPT_DISABLED_MESSAGE);

  return dbWriteTransaction(database, {
    read: () => {
      const partner = { ...params, database };
      assertAccountHolder(partner);
      // The plan is made inside the read step, so that it and the document states below come from
      // the same read. A plan made earlier could spend money that has been allocated since.
      const { plan } = loadPartnerReconciliationSnapshot(partner);
      return { plan, documents: readPlannedDocuments(partner, plan) };
    },
    authority: authorizeMoneyWrite(permit, params),
    writeSync: ({ plan, documents }, transaction) => {
      // Created once, outside the loop, so that the rows of all tables in this run share one
      // operation id.
      const operationId = generateId();
      for (const [table, items] of documents) {
        transaction.add(buildChainedAllocationOps({ database, table, items, operatedBy, operationId }));
      }
      const { steps, settledOrderCount, totalAllocated } = plan;
      return steps.length > 0
        ? { allocatedCount: steps.length, settledOrderCount, totalAllocated }
        : { allocatedCount: 0, settledOrderCount: 0, totalAllocated: 0 };
    },
  });
}

function readPlannedDocuments(
  { database, tenantId, shopId, partnerId }: PartnerInShop,
  { steps }: BackfillSettlementPlan,
): Map<SettlementOrderTable, ChainedAllocationItem[]> {
  // States are read and rows are built for one table at a time, so the documents are split by
  // table. An empty plan gives an empty map, and then no rows are added.
  const groups = Map.groupBy(groupStepsByOrder(steps).values(), ({ orderTable }) => orderTable);
  return new Map(
    Array.from(groups, ([table, orders]) => {
      // The bill number is enough as a key here, because the orders are all from one table.
      const stepsOf = new Map(orders.map((order) => [order.orderBillNo, order.steps]));
      // The amount asked for is the sum of all steps on the document, not that of a single step.
      const states = readAllocationStates({
        database,
        table,
        tenantId,
        expectedScope: { shopId, partnerId },
        allocations: orders.map(({ orderId: id, orderBillNo: billNo, totalAmount: allocatedAmount }) => ({
          id,
          billNo,
          allocatedAmount,
        })),
      });
      // Steps are matched by bill number, so the states may come back in another order than the
      // allocations.
      const items = states.map(({ currentState, effectivePaidAmount }) => ({
        currentState,
        effectivePaidAmount,
        steps: stepsOf.get(currentState.billNo) ?? [],
      }));
      return [table, items];
    }),
  );
}
