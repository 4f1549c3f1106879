import type { Database } from '@marwinto/object-store';
import type { SyncChangeSet } from '@marwinto/shared/sync';
import {
  inventoryProjectionInvalidations,
  PROJECTION_SPECS,
  type ProjectionInvalidation,
  type ProjectionReceipt,
  ProjectionWriteContext,
  projectionInvalidationForRaw,
} from '../../database/index.ts';
import { type PulledRow, readPulledSourceRows } from './pulled-rows.ts';

export interface StagedInvalidation {
  /** The receipts to publish as hints once the changes are applied. */
  readonly receipts: readonly ProjectionReceipt[];
  /** The pulled rows that replace an existing one. */
  readonly replacedRows: readonly PulledRow[];
}

/**
 * Marks the projections that pulled changes are about to outdate, in a batch of its own. The writer's turn that applies
 * the changes calls it first: the rows must still be as they were.
 */
export function stagePullProjectionInvalidationInWriter(
  database: Database,
  changes: SyncChangeSet,
  options: { readonly isInitialPull: boolean; readonly affectedTenantIds: readonly string[] },
): StagedInvalidation {
  if (options.isInitialPull) {
    const receipts = stage(database, options.affectedTenantIds.flatMap(rebuildEverything));
    return { receipts, replacedRows: [] };
  }
  const rows = readPulledSourceRows(database, changes);
  return {
    receipts: stage(database, rows.flatMap(invalidationsOf)),
    replacedRows: rows.filter(({ before }) => before),
  };
}

function stage(
  database: Database,
  invalidations: readonly ProjectionInvalidation[],
): readonly ProjectionReceipt[] {
  if (invalidations.length === 0) return [];
  return new ProjectionWriteContext(database).commit([], invalidations, { publishHints: false });
}

function rebuildEverything(tenantId: string): ProjectionInvalidation[] {
  return Object.values(PROJECTION_SPECS).map(({ kind }) => ({
    kind,
    tenantId,
    scopes: [],
    fullRebuild: true,
  }));
}

function invalidationsOf({ kind, table, ...row }: PulledRow): readonly ProjectionInvalidation[] {
  // A row without a tenant counts in no projection.
  const [before, after] = [row.before, row.after].map((side) => (side?.tenant_id ? side : undefined));
  if (kind === 'inventory') return inventoryProjectionInvalidations(table, before, after);
  return [before, after].flatMap((side) => (side && projectionInvalidationForRaw(table, side)) ?? []);
}
