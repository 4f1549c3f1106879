import type { Database } from '@marwinto/object-store';
import type { SyncConflict, SyncRecord } from '@marwinto/shared/sync';
import type { ConflictPhase } from '../../../sync/manager/conflict-resolver.ts';
import {
  applyDbMutationPlanWithConflictRecording,
  type DbMutationPlan,
  mergeDbMutationPlans,
  runSyncMutationWrite,
} from '../../../sync/mutation-plan/index.ts';
import { isProductTable, type ProductTable } from '../../product-heads/index.ts';
import { planProductRestoreUpsert } from './server-record.ts';
import { planProductAggregateRollback } from './server-wins.ts';

/** A record of the server in its table. */
export interface ServerHead {
  readonly table: string;
  readonly serverRecord: SyncRecord;
}

/** What the server has sent with its refusals of rows that it knows. */
export function serverHeadsIn(conflicts: readonly SyncConflict[]): ServerHead[] {
  return conflicts.flatMap((conflict) =>
    conflict.type === 'rejected_mutation' && conflict.serverRecord && isProductTable(conflict.table)
      ? [{ table: conflict.table, serverRecord: conflict.serverRecord }]
      : [],
  );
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
