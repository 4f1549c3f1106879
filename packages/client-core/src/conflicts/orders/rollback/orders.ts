import type { Database } from '@marwinto/object-store';
import { isDecoupledSettlementAllocationRow } from '@marwinto/shared/finance';
import {
  planDestroyCreatedRows,
  planServerWinsDiscardRows,
  planServerWinsDiscardRowsByDesChainKey,
} from '../../../sync/event-chains/index.ts';
import { type DbMutationPlan, mergeDbMutationPlans } from '../../../sync/mutation-plan/index.ts';
import { giveUpLocalWork } from '../../give-up/index.ts';
import { planLinkedSettlementRollback } from '../../settlements/linked/index.ts';
import {
  aggregateHasUnsyncedWork,
  isOrderTable,
  type OrderAggregateKey,
  orderAggregateKeyId,
  SIDE_EFFECT_GROUPS,
  type UnsyncedOrderAggregate,
} from '../aggregate/index.ts';
import { collectUnsyncedOrderAggregate } from '../side-effects/index.ts';
import { expandOrderKeysViaLinkedFinance } from './expansion.ts';

const PREFIX = '[OrderAggregate]';

/** Returns one document to what the server last knew of it. */
export function planServerWinsRollback(aggregate: UnsyncedOrderAggregate): DbMutationPlan {
  const { orderTable, headerRecords, detailRecords, financeRecords } = aggregate;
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

/** Rolls documents back together with those that share their money. */
export function planOrderKeysServerWinsRollback(
  database: Database,
  keys: Iterable<OrderAggregateKey>,
): DbMutationPlan {
  const work = [...expandOrderKeysViaLinkedFinance(database, keys).values()]
    .map((key) => ({
      key,
      aggregate: collectUnsyncedOrderAggregate(database, key.billNo, key.orderTable, key.tenantId),
    }))
    .filter(({ aggregate }) => aggregateHasUnsyncedWork(aggregate));
  const plan = mergeDbMutationPlans(...work.map(({ aggregate }) => planServerWinsRollback(aggregate)));
  return mergeLinkedTargetRollbacksForPlan(
    database,
    plan,
    work.map(({ key }) => key),
  );
}

/** Takes back the versions of other documents that were paid by allocations which the plan destroys. */
export function mergeLinkedTargetRollbacksForPlan(
  database: Database,
  basePlan: DbMutationPlan,
  alreadyRolledBackKeys: Iterable<OrderAggregateKey> = [],
): DbMutationPlan {
  const rolledBack = new Set(Array.from(alreadyRolledBackKeys, orderAggregateKeyId));
  const targets = new Map<string, { readonly key: OrderAggregateKey; readonly sequences: Set<number> }>();
  for (const { raw, collection } of basePlan.destroyRecords) {
    if (collection.table.name !== 'settlement_allocations' || isDecoupledSettlementAllocationRow(raw))
      continue;
    const [orderTable, billNo, tenantId] = [raw.order_table, raw.order_bill_no, raw.tenant_id].map(String);
    if (!orderTable || !isOrderTable(orderTable) || !billNo || !tenantId) continue;
    const key = { orderTable, billNo, tenantId };
    const id = orderAggregateKeyId(key);
    if (rolledBack.has(id)) continue;
    const target = targets.get(id) ?? { key, sequences: new Set() };
    targets.set(id, target);
    const sequence = Number(raw.order_sequence);
    if (Number.isInteger(sequence) && sequence >= 1) target.sequences.add(sequence);
  }
  const rollbacks = Array.from(targets.values(), ({ key: { orderTable, billNo, tenantId }, sequences }) =>
    planLinkedSettlementRollback(database, {
      table: orderTable,
      billNo,
      tenantId,
      rejectedSequences: sequences,
    }),
  );
  return rollbacks.length > 0 ? mergeDbMutationPlans(basePlan, ...rollbacks) : basePlan;
}

/** `message` tells the user why. */
export function rollbackOrderKeysServerWinsWithArchive(
  database: Database,
  keys: Iterable<OrderAggregateKey>,
  reason: string,
  message?: string,
): Promise<DbMutationPlan> {
  const wanted = [...keys];
  return giveUpLocalWork(database, { reason, message }, () =>
    planOrderKeysServerWinsRollback(database, wanted),
  );
}
