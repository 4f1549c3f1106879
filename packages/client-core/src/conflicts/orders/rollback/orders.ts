/*
 * Plans and runs the return of orders to the server's version. The unsynced rows of each document
 * are collected and turned into a plan, to which are added the changed references of money that
 * stays. The combined plan is then searched for settlement allocations that it destroys, since
 * these may have produced versions of further documents. That search has to come last, because it
 * reads the finished list of destroyed rows.
 */
import type { Database, Model } from '@marwinto/object-store';
import { isDecoupledSettlementAllocationRow } from '@marwinto/shared/finance';
import { textOf } from '@marwinto/shared/text';
import {
  type DbMutationPlan,
  mergeDbMutationPlans,
  planDestroyCreatedRows,
  planServerWinsDiscardRows,
  planServerWinsDiscardRowsByDesChainKey,
} from '../../../sync/index.ts';
import { giveUpLocalWork } from '../../give-up/index.ts';
import { planLinkedSettlementRollback } from '../../settlements/linked/index.ts';
import {
  aggregateHasUnsyncedWork,
  isOrderTable,
  type OrderAggregateKey,
  orderAggregateKeyId,
  orderKeysToMap,
  SIDE_EFFECT_GROUPS,
  type UnsyncedOrderAggregate,
} from '../aggregate/index.ts';
import { collectUnsyncedOrderAggregate } from '../side-effects/index.ts';
import { planReferencesWithout } from './references.ts';

const PREFIX = '[OrderAggregate]';

/** Returns one document to the version that the server last knew. */
export function planServerWinsRollback(aggregate: UnsyncedOrderAggregate): DbMutationPlan {
  const { orderTable, headerRecords, detailRecords, financeRecords } = aggregate;
  // Headers and details go back through the discard planners, the details by `line_business_id`.
  // Side effects and finance rows go through the planner for created rows instead.
  return mergeDbMutationPlans(
    planServerWinsDiscardRows(headerRecords, orderTable, PREFIX),
    planServerWinsDiscardRowsByDesChainKey(
      detailRecords,
      'line_business_id',
      `${orderTable}:details`,
      PREFIX,
    ),
    ...Object.entries(SIDE_EFFECT_GROUPS).map(([table, group]) =>
      planDestroyCreatedRows(aggregate[group], table, PREFIX),
    ),
    planDestroyCreatedRows(financeRecords, `${orderTable}:finance`, PREFIX),
  );
}

/** Rolls documents back. Money that was entered by itself stays, and no longer names them. */
export function planOrderKeysServerWinsRollback(
  database: Database,
  keys: Iterable<OrderAggregateKey>,
): DbMutationPlan {
  const work = [...orderKeysToMap(keys).values()]
    .map((key) => ({
      key,
      aggregate: collectUnsyncedOrderAggregate(database, key.billNo, key.orderTable, key.tenantId),
    }))
    .filter(({ aggregate }) => aggregateHasUnsyncedWork(aggregate));
  // Keys without unsynced work are missing here, so such a document can still get a linked
  // rollback below if a destroyed allocation points at it.
  const rolledBack = work.map(({ key }) => key);
  const plan = mergeDbMutationPlans(
    ...work.map(({ aggregate }) => planServerWinsRollback(aggregate)),
    planReferencesWithout(database, rolledBack),
  );
  return mergeLinkedTargetRollbacksForPlan(database, plan, rolledBack);
}

/** Takes back the versions of other documents that were paid by allocations which the plan destroys. */
export function mergeLinkedTargetRollbacksForPlan(
  database: Database,
  basePlan: DbMutationPlan,
  alreadyRolledBackKeys: Iterable<OrderAggregateKey> = [],
): DbMutationPlan {
  // These documents are already rolled back as a whole, so a second plan for some of their
  // versions would overlap with the first.
  const rolledBack = new Set(Array.from(alreadyRolledBackKeys, orderAggregateKeyId));
  const anchored = basePlan.destroyRecords.flatMap((record) => {
    const key = anchoredOrderOf(record);
    return key && !rolledBack.has(orderAggregateKeyId(key)) ? [{ key, record }] : [];
  });
  if (anchored.length === 0) return basePlan;
  // Allocations of one document are put together so that it gets a single rollback that knows all
  // its rejected versions. Two allocations with `order_sequence` 3 and 4 on the same bill give one
  // call with the set {3, 4}.
  const byOrder = Map.groupBy(anchored, ({ key }) => orderAggregateKeyId(key));
  const rollbacks = [...byOrder.values()].flatMap((ofOrder) => {
    const sequences = ofOrder.map(({ record }) => Number(record.raw.order_sequence));
    // A null sequence becomes 0 and a missing one NaN, and neither passes. The rollback is planned
    // even when the set ends up empty.
    const rejectedSequences = new Set(sequences.filter((value) => Number.isInteger(value) && value >= 1));
    // The members of a group share their key, so the first stands for the document and just one
    // plan comes out.
    return ofOrder
      .slice(0, 1)
      .map(({ key: { orderTable, billNo, tenantId } }) =>
        planLinkedSettlementRollback(database, { table: orderTable, billNo, tenantId, rejectedSequences }),
      );
  });
  return mergeDbMutationPlans(basePlan, ...rollbacks);
}

/** The document of which an allocation has produced a version. */
function anchoredOrderOf({ raw, collection }: Model): OrderAggregateKey | undefined {
  // Decoupled allocations are passed over, so destroying one takes back no version of a document.
  if (collection.table.name !== 'settlement_allocations' || isDecoupledSettlementAllocationRow(raw)) {
    return undefined;
  }
  const [orderTable, billNo, tenantId] = [
    textOf(raw.order_table),
    textOf(raw.order_bill_no),
    textOf(raw.tenant_id),
  ];
  // A row without a known order table, a number or a tenant points at no document and adds no
  // rollback.
  return isOrderTable(orderTable) && billNo && tenantId ? { orderTable, billNo, tenantId } : undefined;
}

/** `message` tells the user why. */
export function rollbackOrderKeysServerWinsWithArchive(
  database: Database,
  keys: Iterable<OrderAggregateKey>,
  reason: string,
  message?: string,
): Promise<DbMutationPlan> {
  // A one-shot iterable such as a generator is spent after one pass, while the array can be read
  // whenever the callback runs. The keys are taken as given: linked documents must have been added
  // beforehand.
  const wanted = [...keys];
  return giveUpLocalWork(database, { reason, message }, () =>
    planOrderKeysServerWinsRollback(database, wanted),
  );
}
