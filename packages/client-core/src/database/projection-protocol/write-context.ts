import { type Database, eq, type Model } from '@marwinto/object-store';
import { recordSessionDiagnostic } from '../../diagnostics/index.ts';
import { healPreparedModelsFromDisk } from '../recovery.ts';
import { type ChangedScopes, groupInvalidations } from './changed-scopes.ts';
import { type ProjectionInvalidation, projectionInvalidationsOfChange } from './invalidations.ts';
import { type ProjectionReceipt, publishProjectionReceipts } from './receipts.ts';
import { isCompleteBuild, isProjectionMetaReady, PROJECTION_SPECS } from './specs.ts';

interface CommitOptions {
  readonly publishHints?: boolean;
  /** Writes entries to the storage that must be there with the rows or not at all. */
  readonly alongside?: (() => void) | undefined;
}

/**
 * Stores rows in one batch with the note that what was summed up from them is out of date, so that a projection is
 * never trusted while it is stale. It serves one turn of the database's writer.
 */
export class ProjectionWriteContext {
  private readonly database: Database;
  private isValid = true;

  constructor(database: Database) {
    this.database = database;
  }

  commit(
    ops: readonly Model[],
    extra: readonly ProjectionInvalidation[] = [],
    { publishHints = true, alongside }: CommitOptions = {},
  ): readonly ProjectionReceipt[] {
    if (!this.isValid) throw new Error('ProjectionWriteContext is invalid after a failed batch');
    const { changes, receipts } = this.store(ops, extra, alongside);
    for (const receipt of receipts) recordTurnedDirty(receipt, changes.length);
    if (publishHints && receipts.length > 0) publishProjectionReceipts(this.database, receipts);
    return receipts;
  }

  private store(
    ops: readonly Model[],
    extra: readonly ProjectionInvalidation[],
    alongside: CommitOptions['alongside'],
  ): Batch {
    try {
      const batch = prepareBatch(this.database, ops, extra);
      if (batch.changes.length > 0) this.database.batch(batch.changes, alongside);
      return batch;
    } catch (error) {
      this.isValid = false;
      healPreparedModelsFromDisk(this.database);
      throw error;
    }
  }
}

const active = new WeakMap<Database, ProjectionWriteContext>();

/** Runs a step whose batches are committed through the database's active context. */
export async function withProjectionWriteContext<Result>(
  database: Database,
  run: (context: ProjectionWriteContext) => Result | Promise<Result>,
): Promise<Result> {
  if (active.has(database)) throw new Error('Nested projection write context');
  const context = new ProjectionWriteContext(database);
  active.set(database, context);
  try {
    return await run(context);
  } finally {
    active.delete(database);
  }
}

export function requireProjectionWriteContext(database: Database): ProjectionWriteContext {
  const context = active.get(database);
  if (!context) throw new Error('Prepared sync commit requires runSyncMutationWrite before prepare');
  return context;
}

interface Batch {
  readonly changes: readonly Model[];
  readonly receipts: readonly ProjectionReceipt[];
}

function prepareBatch(
  database: Database,
  ops: readonly Model[],
  extra: readonly ProjectionInvalidation[],
): Batch {
  const invalidations = [...ops.flatMap(projectionInvalidationsOfChange), ...extra];
  const next = groupInvalidations(invalidations).map((changed) => prepareNextGeneration(database, changed));
  return {
    changes: [...ops, ...next.flatMap(({ changes }) => changes)],
    receipts: next.map(({ receipt }) => receipt),
  };
}

/** The tenant's row is replaced, not changed: by its id a rebuild sees whether more has come in meanwhile. */
function prepareNextGeneration(
  database: Database,
  { kind, tenantId, scopes, isFullRebuild }: ChangedScopes,
): { readonly changes: readonly Model[]; readonly receipt: ProjectionReceipt } {
  const spec = PROJECTION_SPECS[kind];
  const metas = database.collection(spec.meta);
  const previous = metas.query(eq('tenant_id', tenantId)).models();
  const current = previous.length === 1 ? previous[0] : undefined;
  const isComplete = !isFullRebuild && current !== undefined && isCompleteBuild(spec, current.raw);
  const next = metas.prepareCreate((meta) => {
    meta.tenantId = tenantId;
    meta.projectionVersion = spec.version;
    meta.initialBuildCompleted = isComplete;
    meta.needsRebuild = true;
    meta.updatedAt = Date.now();
    meta.raw._status = 'synced';
  });
  return {
    changes: [...previous.map((meta) => meta.prepareDestroyPermanently()), next],
    receipt: {
      kind,
      tenantId,
      scopes,
      previousMetaId: current?.id ?? null,
      previousReady: isProjectionMetaReady(spec, current?.raw),
      projectionVersion: spec.version,
      metaId: next.id,
      fullRebuild: !isComplete || scopes.length === 0,
    },
  };
}

/** Only the first change after a rebuild is worth a note. */
function recordTurnedDirty({ scopes, ...receipt }: ProjectionReceipt, operationCount: number): void {
  if (!receipt.previousReady && receipt.previousMetaId !== null) return;
  recordSessionDiagnostic('projection.invalidated_committed', {
    ...receipt,
    scopeCount: scopes.length,
    operationCount,
  });
}
