import { AsyncLocalStorage } from 'node:async_hooks';
import type { Database, Model } from '@marwinto/object-store';
import {
  healPreparedModelsFromDisk,
  type ProjectionInvalidation,
  type ProjectionKind,
  type ProjectionWriteContext,
  projectionKindForSource,
  requireProjectionWriteContext,
  withProjectionWriteContext,
} from '../../database/index.ts';
import { createLogger } from '../../diagnostics/index.ts';
import { InventoryProjectionService, PartnerAccountProjectionService } from '../../projections/index.ts';

/** SKUs and products whose stock has to be added up anew although none of its rows has changed: others were merged into them. */
export interface SyncMutationWidenHint {
  readonly tenantId: string;
  readonly skuBusinessIds?: readonly string[] | undefined;
  readonly productBusinessIds?: readonly string[] | undefined;
}

const log = createLogger('syncMutationRun');

/** One pass of convergence. It may store many batches, and has the projections brought up to date once, at its end. */
export class SyncMutationRun {
  readonly kinds = new Set<ProjectionKind>();
  /** The hints that no batch has stored yet, the oldest first. */
  private widenHints: readonly SyncMutationWidenHint[] = [];

  recordOps(ops: readonly Model[]): void {
    for (const { collection } of ops) {
      const kind = projectionKindForSource(collection.table.name);
      if (kind) this.kinds.add(kind);
    }
  }

  recordWidenHints(hints: readonly SyncMutationWidenHint[]): void {
    if (hints.length === 0) return;
    this.kinds.add('inventory');
    this.widenHints = [...this.widenHints, ...structuredClone(hints)];
  }

  projectionInvalidations(): ProjectionInvalidation[] {
    return this.widenHints.map(({ tenantId, skuBusinessIds = [], productBusinessIds = [] }) => ({
      kind: 'inventory',
      tenantId,
      scopes: [
        ...skuBusinessIds.map((id) => ({ type: 'sku', id }) as const),
        ...productBusinessIds.map((id) => ({ type: 'product', id }) as const),
      ],
    }));
  }

  acknowledgeWidenHints(count: number): void {
    this.widenHints = this.widenHints.slice(count);
  }

  /** Rebuilds the projections. One that fails is still marked as out of date, and left to the next rebuild. */
  async flushDerivedEffects(database: Database): Promise<void> {
    for (const kind of this.kinds) {
      const Service = kind === 'inventory' ? InventoryProjectionService : PartnerAccountProjectionService;
      try {
        await new Service(database).rebuildPendingTenants();
      } catch (error) {
        log.warn('Projection wake-up failed; dirty metadata retained', error);
      }
    }
  }
}

/** The run that the current work belongs to. Other databases in this process have their own. */
const activeRuns = new AsyncLocalStorage<SyncMutationRun>();

export function getActiveSyncMutationRun(): SyncMutationRun | undefined {
  return activeRuns.getStore();
}

/** A run inside another is a part of it. */
export async function runSyncMutationRun<Result>(
  database: Database,
  step: () => Result | Promise<Result>,
): Promise<Result> {
  if (activeRuns.getStore()) return step();
  const run = new SyncMutationRun();
  try {
    return await activeRuns.run(run, step);
  } finally {
    await run.flushDerivedEffects(database);
  }
}

/** One turn of the database's writer, in which batches of convergence can be stored. Send requests before it. */
export function runSyncMutationWrite<Result>(
  database: Database,
  step: (context: ProjectionWriteContext) => Result | Promise<Result>,
): Promise<Result> {
  return database.write(async () => {
    healPreparedModelsFromDisk(database);
    try {
      return await withProjectionWriteContext(database, step);
    } finally {
      healPreparedModelsFromDisk(database);
    }
  }, 'a sync mutation');
}

/**
 * Stores the changes in one batch, past the checks of what users write. Only inside `runSyncMutationWrite`. What
 * `alongside` writes to the storage is stored with them or not at all.
 */
export function commitPreparedMutationBatch(
  database: Database,
  ops: readonly Model[],
  alongside?: () => void,
): void {
  commitSyncMutationBatch(ops, requireProjectionWriteContext(database), alongside);
}

export function commitSyncMutationBatch(
  ops: readonly Model[],
  context: ProjectionWriteContext,
  alongside?: () => void,
): void {
  // Hints that wait go with the next batch.
  if (ops.length === 0) return;
  const run = activeRuns.getStore();
  const invalidations = run?.projectionInvalidations() ?? [];
  context.commit(ops, invalidations, { alongside });
  run?.acknowledgeWidenHints(invalidations.length);
  recordCommittedSyncMutationOps(ops);
}

export function recordCommittedSyncMutationOps(ops: readonly Model[]): void {
  activeRuns.getStore()?.recordOps(ops);
}

export function recordSyncMutationWidenHints(hint: SyncMutationWidenHint): void {
  activeRuns.getStore()?.recordWidenHints([hint]);
}
