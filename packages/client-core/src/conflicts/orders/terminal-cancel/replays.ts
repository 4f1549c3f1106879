/*
 * Takes the duplicate cancellations of this device out of the local store, and answers their ids
 * by table. Replays that are of another kind, or that aren't keyed by bill number, are passed
 * over. For each one left, the rollback is planned, its ids are read and it is applied, all inside
 * one write.
 */
import { type Database, eq, type Model } from '@marwinto/object-store';
import type { IdempotentReplay } from '@marwinto/shared/sync';
import { normalizeDocumentHeaderTable } from '@marwinto/shared/tables';
import {
  collectArchiveRecordsFromMutationPlan,
  mergeRejectedIds,
  type RejectedIds,
  readModelTenantId,
  runSyncMutationWrite,
} from '../../../sync/index.ts';
import { applyOrderAggregatePlan } from '../side-effects/index.ts';
import { planCancelAggregateConvergence } from './convergence.ts';

/**
 * The server had the cancellations already, from another device, so the ones of this device go. Until a pull brings the
 * others, the documents stand here as they were before.
 */
export async function convergeDuplicateTerminalCancelReplays(
  database: Database,
  replays: readonly IdempotentReplay[],
): Promise<RejectedIds> {
  const rejected: RejectedIds[] = [];
  for (const { reason, table, entityKey, canonicalRecordId, skippedRecordId } of replays) {
    // Equal ids mean that the server holds this very row, so it must stay. A missing skipped id
    // doesn't count as equal, and the bill is converged.
    const isOwn = skippedRecordId !== undefined && skippedRecordId === canonicalRecordId;
    if (reason !== 'duplicate_terminal_cancel' || entityKey.field !== 'bill_no' || isOwn) continue;
    // One bill is finished before the next is planned, so each plan reads what the earlier ones
    // have left.
    rejected.push(await convergeBill(database, normalizeDocumentHeaderTable(table), entityKey.value));
  }
  return mergeRejectedIds(...rejected);
}

function convergeBill(database: Database, headerTable: string, billNo: string): Promise<RejectedIds> {
  return runSyncMutationWrite(database, () => {
    const header = database.collectionNamed(headerTable).query(eq('bill_no', billNo)).first();
    const tenantId = header ? readModelTenantId(header) : '';
    // The plan looks rows up by tenant, so without a header that names one there is nothing to
    // roll back.
    if (!tenantId) return {};
    const bill = { headerTable, tenantId, billNo };
    const plan = planCancelAggregateConvergence(database, { ...bill, demotedStrategy: 'promoteToLatest' });
    // The ids are read before the plan is applied, because applying it removes rows.
    const rejected = idsByTable(collectArchiveRecordsFromMutationPlan(plan));
    applyOrderAggregatePlan(database, plan);
    return rejected;
  });
}

function idsByTable(rows: readonly Model[]): RejectedIds {
  const byTable = Map.groupBy(rows, ({ collection }) => collection.table.name);
  return Object.fromEntries(Array.from(byTable, ([table, ofTable]) => [table, ofTable.map(({ id }) => id)]));
}
