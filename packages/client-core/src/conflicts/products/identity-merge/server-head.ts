import type { Database } from '@marwinto/object-store';
import type { SyncConflict, SyncRecord } from '@marwinto/shared/sync';
import {
  applyDbMutationPlanWithConflictRecording,
  type ConflictPhase,
  type DbMutationPlan,
  mergeDbMutationPlans,
  runSyncMutationWrite,
} from '../../../sync/index.ts';
import { isProductTable, type ProductTable } from '../../product-heads/index.ts';
import { childHeadsOf, planProductRestoreUpsert } from './server-record.ts';
import { planProductAggregateRollback } from './server-wins.ts';

/** A record of the server in its table. */
export interface ServerHead {
  readonly table: string;
  readonly serverRecord: SyncRecord;
}

/** Gives up what was done to a product of which the server has refused something. */
export function planRefusedProductRollback(
  database: Database,
  product: { readonly businessId: string; readonly table?: string; readonly tenantId?: string | undefined },
  conflicts: readonly SyncConflict[],
): DbMutationPlan {
  const { businessId, table = 'products', tenantId } = product;
  const rollback = planProductAggregateRollback(database, businessId, table, 'push', tenantId);
  return planRefusalsThenUpsert(database, rollback, conflicts);
}

/**
 * Takes what the server has sent of products in the place of what a rollback gives up. An edit that the server has neither
 * refused nor sent its own values for is pushed again: as a synchronised one it would stay in force here alone.
 */
export function planRefusalsThenUpsert(
  database: Database,
  rollback: DbMutationPlan,
  conflicts: readonly SyncConflict[],
): DbMutationPlan {
  const refusals = conflicts.filter((conflict) => conflict.type === 'rejected_mutation');
  const serverHeads = refusals.flatMap(({ table, serverRecord }) =>
    serverRecord && isProductTable(table) ? [{ table, serverRecord }] : [],
  );
  const settled = new Set([
    ...refusals.map(({ recordId }) => recordId),
    ...serverHeads.flatMap(({ serverRecord }) => childHeadsOf(serverRecord).map(({ id }) => id)),
  ]);
  const syncStatusRestores = rollback.syncStatusRestores?.filter(
    ({ record }) => !isProductTable(record.collection.table.name) || settled.has(record.id),
  );
  return planRollbackThenUpsert(database, { ...rollback, syncStatusRestores }, serverHeads);
}

/** Gives up local changes, and takes what the server has in their place. */
export function planRollbackThenUpsert(
  database: Database,
  rollback: DbMutationPlan,
  serverHeads: readonly ServerHead[],
): DbMutationPlan {
  const destroyed = new Set(rollback.destroyRecords);
  return mergeDbMutationPlans(
    rollback,
    ...serverHeads.map(({ table, serverRecord }) =>
      planProductRestoreUpsert(database, table, serverRecord, destroyed),
    ),
  );
}

function syncProductServerHead({
  database,
  businessId,
  productTable,
  serverRecord,
  phase = 'push',
}: {
  readonly database: Database;
  readonly businessId: string;
  readonly productTable: ProductTable;
  /** Null when the server has nothing. */
  readonly serverRecord: SyncRecord | null;
  readonly phase?: ConflictPhase;
}): Promise<void> {
  return runSyncMutationWrite(database, () => {
    const rollback = planProductAggregateRollback(database, businessId, productTable, phase);
    const serverHeads = serverRecord ? [{ table: productTable, serverRecord }] : [];
    const plan = planRollbackThenUpsert(database, rollback, serverHeads);
    applyDbMutationPlanWithConflictRecording(database, plan);
  });
}

export type CausalityConflict = Extract<SyncConflict, { readonly type: 'causality_conflict' }>;

export async function resolveProductHeadServerWins(
  database: Database,
  { table, entityKey, serverHead }: CausalityConflict,
  phase: ConflictPhase = 'push',
): Promise<void> {
  if (!isProductTable(table)) throw new Error(`[ProductConflict] ${table} is not a product table`);
  await syncProductServerHead({
    database,
    businessId: entityKey.value,
    productTable: table,
    serverRecord: serverHead,
    phase,
  });
}
