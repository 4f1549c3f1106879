import { type Database, eq } from '@marwinto/object-store';
import { readSyncRecordField, type SyncRecord } from '@marwinto/shared/sync';
import { PRODUCT_AGGREGATE_TABLE_LIST } from '@marwinto/shared/tables';
import { createLogger } from '../../diagnostics/index.ts';
import {
  applyDbMutationPlanWithConflictRecording,
  type DbMutationPlan,
  ensureTableChanges,
  mergeDbMutationPlans,
  type PulledChanges,
  pushDeleted,
  rollbackPlanHasWork,
  runSyncMutationWrite,
} from '../../sync/index.ts';
import { planLocalProductHeadDedupe, planProductHeadConvergence } from './convergence.ts';
import { planDependentRewires, planOrphanStockAlertCleanup } from './dependents.ts';
import { collectLocalProductHeads, type ProductTable } from './election.ts';

export interface ConvergedHeads {
  /** How many rows gave way, by table. */
  readonly duplicateHeads: Readonly<Record<string, number>>;
  /** How many rows name another head now. */
  readonly rewiredReferences: number;
}

const log = createLogger('ProductHeads');

/** Leaves one head of each product before a pull is applied. Changes the pulled rows in place. */
export async function reconcileProductLwwPullChanges(
  database: Database,
  changes: PulledChanges,
  fullBackfillTables: readonly string[],
): Promise<ConvergedHeads> {
  const converged = await forEachProductTable((table) => reconcilePulledHeads(database, changes, table));
  const refetched = PRODUCT_AGGREGATE_TABLE_LIST.filter((table) => fullBackfillTables.includes(table));
  const staleSkuIds = refetched.flatMap((table) => {
    const staleIds = foldStaleHeads(database, changes, table);
    return table === 'product_skus' ? staleIds : [];
  });
  if (staleSkuIds.length > 0) {
    await applyInWriter(database, () => planOrphanStockAlertCleanup(database, changes, staleSkuIds));
  }
  return converged;
}

/** Leaves one head of each product after a first pull, which has brought the rows page by page. */
export function dedupeLocalProductHeads(database: Database): Promise<ConvergedHeads> {
  return forEachProductTable(async (table) => {
    const duplicates = database.storage.all<{ business_id: string }>(
      `select business_id from ${table} where is_latest = 1 and business_id <> ''
      group by tenant_id, business_id having count(*) > 1`,
    );
    if (duplicates.length === 0) return NOTHING;
    const ids = duplicates.map(({ business_id }) => business_id);
    return convergeTable(database, table, () => {
      const groups = collectLocalProductHeads(database, table, ids);
      return planLocalProductHeadDedupe(table, database.collectionNamed(table), groups);
    });
  });
}

interface ConvergedTable {
  readonly duplicates: number;
  readonly rewired: number;
}

const NOTHING: ConvergedTable = { duplicates: 0, rewired: 0 };

/** Goes table after table, so that the SKUs are read when they name the products that stay. */
async function forEachProductTable(
  converge: (table: ProductTable) => Promise<ConvergedTable>,
): Promise<ConvergedHeads> {
  const duplicateHeads: Record<string, number> = {};
  let rewiredReferences = 0;
  for (const table of PRODUCT_AGGREGATE_TABLE_LIST) {
    const { duplicates, rewired } = await converge(table);
    if (duplicates > 0) duplicateHeads[table] = duplicates;
    rewiredReferences += rewired;
  }
  return { duplicateHeads, rewiredReferences };
}

async function reconcilePulledHeads(
  database: Database,
  changes: PulledChanges,
  table: ProductTable,
): Promise<ConvergedTable> {
  const pulled = changes[table];
  const incoming = [...(pulled?.created ?? []), ...(pulled?.updated ?? [])];
  if (!pulled || incoming.length === 0) return NOTHING;
  return convergeTable(database, table, () => {
    const businessIds = incoming.map((record) => readSyncRecordField(record, 'business_id')).filter(Boolean);
    const groups = collectLocalProductHeads(database, table, businessIds);
    const { plan, foldedIds, consumed, idReplacements } = planProductHeadConvergence(
      table,
      database.collectionNamed(table),
      incoming,
      groups,
    );
    if (foldedIds.length > 0) pushDeleted(pulled, foldedIds);
    const stays = (record: SyncRecord) => !consumed.has(record);
    pulled.created = pulled.created.filter(stays);
    pulled.updated = pulled.updated.filter(stays);
    if (table !== 'product_skus') return { plan, idReplacements };
    const gone = new Set(
      incoming.filter(({ is_deleted }) => is_deleted === true).map(({ id }) => String(id)),
    );
    const replacements = [...idReplacements];
    // Here a deleted SKU may stand under another id than at the server.
    const known = replacements.filter(([, id]) => gone.has(id)).map(([id]) => id);
    return {
      plan: mergeDbMutationPlans(plan, planOrphanStockAlertCleanup(database, changes, [...gone, ...known])),
      idReplacements: new Map(replacements.filter(([, id]) => !gone.has(id))),
    };
  });
}

async function convergeTable(
  database: Database,
  table: ProductTable,
  makePlan: () => {
    readonly plan: DbMutationPlan;
    readonly idReplacements: ReadonlyMap<string, string>;
  },
): Promise<ConvergedTable> {
  let converged = NOTHING;
  await applyInWriter(database, () => {
    const { plan, idReplacements } = makePlan();
    const rewires = planDependentRewires(database, table, idReplacements);
    converged = { duplicates: idReplacements.size, rewired: rewires.invisibleFieldUpdates?.length ?? 0 };
    return mergeDbMutationPlans(plan, rewires);
  });
  if (converged.duplicates > 0) log.error('Duplicate product heads converged', { table, ...converged });
  return converged;
}

function applyInWriter(database: Database, makePlan: () => DbMutationPlan): Promise<void> {
  return runSyncMutationWrite(database, () => {
    const plan = makePlan();
    if (rollbackPlanHasWork(plan)) applyDbMutationPlanWithConflictRecording(database, plan);
  });
}

/** After a migration the server sends all heads, so the others are gone. Returns the ids of those. */
function foldStaleHeads(database: Database, changes: PulledChanges, table: ProductTable): string[] {
  const pulled = ensureTableChanges(changes, table);
  const delivered = new Set([...pulled.created, ...pulled.updated].map(({ id }) => id));
  const known = database
    .collectionNamed(table)
    .query(eq('is_latest', true), eq('is_deleted', false), eq('_status', 'synced'));
  const stale = known
    .rows()
    .map(({ id }) => id)
    .filter((id) => !delivered.has(id));
  if (stale.length > 0) {
    log.warn('A full pull folds heads that it no longer brings', { table, count: stale.length });
    pushDeleted(pulled, stale);
  }
  return stale;
}
