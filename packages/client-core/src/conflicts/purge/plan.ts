/*
 * Turns unsynced rows into one mutation plan that gives them up, and sets apart the rows for which
 * no plan can be made. The rows are first traced to the documents that have to go as a whole; what
 * those don't cover is planned as a chain of document versions, or else by its table and sync
 * status. Nothing is written here: the caller commits the plan.
 */
import type { Database, Model } from '@marwinto/object-store';
import {
  isDocumentEventSourcedDetailTable,
  isDocumentEventSourcedTable,
  isProductAggregateTable,
} from '@marwinto/shared/tables';
import { createLogger } from '../../diagnostics/index.ts';
import {
  type DbMutationPlan,
  emptyDbMutationPlan,
  mergeDbMutationPlans,
  planServerWinsDiscardRows,
  readModelTenantId,
} from '../../sync/index.ts';
import { documentsToRollBack, planDestruction } from '../escalation/index.ts';
import {
  collectUnsyncedOrderAggregate,
  listOrderAggregateGroups,
  orderKeysToMap,
  planOrderKeysServerWinsRollback,
} from '../orders/index.ts';
import { planProductHeadServerWins } from '../products/identity-merge/index.ts';

const PREFIX = '[PurgeAllUnsynced]';

const log = createLogger('PurgeAllUnsynced');

export interface PurgePlan {
  readonly plan: DbMutationPlan;
  /** Rows that the server has in a version that isn't known here. They stay as they are. */
  readonly unresolved: readonly Model[];
}

/** Documents go as a whole, everything else row by row. */
export function buildPurgeMutationPlan(database: Database, records: readonly Model[]): PurgePlan {
  const keys = orderKeysToMap(records.flatMap((record) => documentsToRollBack(database, record)));
  // Collected just to learn which rows the documents cover. The rollback itself is planned from
  // the keys.
  const aggregates = Array.from(keys.values(), ({ orderTable, billNo, tenantId }) =>
    collectUnsyncedOrderAggregate(database, billNo, orderTable, tenantId),
  );
  // The set compares instances, so a record counts as covered if it is the very model that the
  // aggregate lists.
  const covered = new Set(aggregates.flatMap(listOrderAggregateGroups).flat());
  const others = buildNonOrderPurgeMutationPlan(
    database,
    records.filter((record) => !covered.has(record)),
  );
  return {
    plan: mergeDbMutationPlans(planOrderKeysServerWinsRollback(database, keys.values()), others.plan),
    unresolved: others.unresolved,
  };
}

function buildNonOrderPurgeMutationPlan(database: Database, records: readonly Model[]): PurgePlan {
  // Created rows get no key, even if they are versions of a document, and neither do updated rows
  // without a bill number or tenant.
  const groups = Map.groupBy(records, (record) =>
    record.raw._status === 'updated' ? desBillGroupKey(record) : undefined,
  );
  const single = groups.get(undefined) ?? [];
  // Must go before the chains are built, or the single rows would be planned a second time as one
  // chain.
  groups.delete(undefined);
  const chains = Array.from(groups.values(), (rows) =>
    planServerWinsDiscardRows(rows, `${PREFIX}:${rows[0]?.collection.table.name}`, PREFIX),
  );
  const plans = single.map((record) => ({ record, plan: planPurgePendingRecord(database, record) }));
  return {
    plan: mergeDbMutationPlans(...chains, ...plans.flatMap(({ plan }) => plan ?? [])),
    unresolved: plans.filter(({ plan }) => !plan).map(({ record }) => record),
  };
}

/** Names the chain of versions that a row is a part of. */
function desBillGroupKey({ raw, collection }: Model): string | undefined {
  const { name: table } = collection.table;
  const { tenant_id, bill_no, line_business_id } = raw;
  if (!isDocumentEventSourcedTable(table) || !bill_no || !tenant_id) return undefined;
  // The headers of a bill make one chain, while its details make one for each line.
  const line = isDocumentEventSourcedDetailTable(table) ? [line_business_id] : [];
  return JSON.stringify([table, tenant_id, bill_no, ...line]);
}

/** Undefined for a row that can't be purged. */
function planPurgePendingRecord(database: Database, record: Model): DbMutationPlan | undefined {
  const { name: table } = record.collection.table;
  const { _status: status } = record.raw;
  // An empty plan means that nothing is left to do; undefined would report the row as unresolved.
  if (status === 'synced') return emptyDbMutationPlan();
  if (status === 'created') return planDestruction(database, record);
  if (status === 'updated') {
    if (isProductAggregateTable(table)) {
      return planProductHeadServerWins([record], 'push', `${PREFIX}:${table}`);
    }
    if (isDocumentEventSourcedTable(table)) {
      return planServerWinsDiscardRows([record], `${PREFIX}:${table}`, PREFIX);
    }
  }
  // An updated customer ends here, for example: its table is neither a product's nor a document's.
  log.warn(`${PREFIX} skipped ${status} record`, {
    table,
    id: record.id,
    tenantId: readModelTenantId(record),
  });
  return undefined;
}
