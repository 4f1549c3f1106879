import type { Model } from '@marwinto/object-store';
import { type DbMutationPlan, emptyDbMutationPlan } from '../mutation-plan/index.ts';
import { pushSyncStatusRestore, readRawSyncStatus } from './rows.ts';

/** Takes back the movements, flows and allocations that a refused document brought with it. */
export function planDestroyCreatedRows(
  rows: readonly Model[],
  context: string,
  prefix = '[SyncStatusRollback]',
): DbMutationPlan {
  const plan = emptyDbMutationPlan();
  for (const row of rows) {
    const status = readRawSyncStatus(row);
    if (status === 'updated' || status === 'deleted') {
      throw new Error(`${prefix} unexpected ${status} side-effect row in ${context}/${row.id}`);
    }
    if (status === 'created') plan.destroyRecords.push(row);
  }
  return plan;
}

/** Takes back ledger rows whose cause is gone. Rows that the server has are only hidden on this device. */
export function planAppendOnlyOrphanConvergence(
  rows: readonly Model[],
  context: string,
  prefix = '[AppendOnlyOrphanConvergence]',
): DbMutationPlan {
  const plan = emptyDbMutationPlan();
  for (const record of rows) {
    const status = readRawSyncStatus(record);
    if (status === 'created') plan.destroyRecords.push(record);
    else if (status === 'synced') {
      plan.fieldUpdates ??= [];
      plan.fieldUpdates.push({ record, assignments: { isDeleted: true } });
      pushSyncStatusRestore(plan, record);
    } else throw new Error(`${prefix} unexpected ${status} append-only orphan in ${context}/${record.id}`);
  }
  return plan;
}
