import type { Database, Model } from '@marwinto/object-store';
import {
  type ConflictPhase,
  type DbMutationPlan,
  emptyDbMutationPlan,
  mergeDbMutationPlans,
  pushSyncStatusRestore,
} from '../../../sync/index.ts';
import { fetchUnsyncedRecords } from '../../orders/side-effects/index.ts';
import { PRODUCT_AGGREGATE_CHILD_BINDINGS } from '../references/index.ts';

/** Gives up the local changes of heads of one table. */
export function planProductHeadServerWins(
  records: readonly Model[],
  phase: ConflictPhase,
  context: string,
): DbMutationPlan {
  const plan = emptyDbMutationPlan();
  for (const record of records) {
    const { _status: status, is_latest } = record.raw;
    const isLatest = is_latest === true;
    if (status === 'created') plan.destroyRecords.push(record);
    else if (status === 'updated') {
      // In a pull the latest row keeps its changes, since the pull goes on to put the server's values under them.
      if (!isLatest || phase === 'push') pushSyncStatusRestore(plan, record, isLatest);
    } else if (status !== 'synced') {
      throw new Error(
        `[ProductHeadServerWins] unexpected sync status "${status}" in ${context}/${record.id}`,
      );
    }
  }
  return plan;
}

/** Gives up all pending changes of one business id; for a product, also those of the rows that hang on it. */
export function planProductAggregateRollback(
  database: Database,
  businessId: string,
  productTable: string,
  phase: ConflictPhase = 'push',
  tenantId?: string,
): DbMutationPlan {
  const own = fetchUnsyncedRecords(database, productTable, 'business_id', businessId, tenantId);
  const children = productTable === 'products' ? PRODUCT_AGGREGATE_CHILD_BINDINGS : [];
  return mergeDbMutationPlans(
    planProductHeadServerWins(own, phase, productTable),
    ...children.map(({ table, fkColumn }) => {
      const rows = fetchUnsyncedRecords(database, table, fkColumn, businessId, tenantId);
      return planProductHeadServerWins(rows, phase, table);
    }),
  );
}
