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

/** Gives up what was done here to heads of one table. */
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
      // The pull that goes on brings the server's values under the changes of this device.
      if (!isLatest || phase === 'push') pushSyncStatusRestore(plan, record, isLatest);
    } else if (status !== 'synced') {
      throw new Error(
        `[ProductHeadServerWins] unexpected sync status "${status}" in ${context}/${record.id}`,
      );
    }
  }
  return plan;
}

/** The same for everything that waits of one business id: a product takes all that hangs on it along. */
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
