import { applyRemoteChanges, getLastPulledAt, getPullSchema, type PullSchema } from '@marwinto/object-store';
import {
  filterMigrationForSyncPull,
  type SyncConflict,
  type SyncPullMigration,
  type SyncPullRequest,
  type SyncPullResponse,
  type SyncRecord,
} from '@marwinto/shared/sync';
import { isProductAggregateTable } from '@marwinto/shared/tables';
import { resolveMigrationFullBackfillTables } from '@marwinto/shared/tenant';
import { healPreparedModelsFromDisk } from '../../database/index.ts';
import { createLogger, measureSessionDiagnostic, recordSessionDiagnostic } from '../../diagnostics/index.ts';
import { pauseProjectionRebuilds, recordProjectionHints } from '../../projections/index.ts';
import { buildConflictKey } from '../conflict-key.ts';
import {
  APPEND_ONLY_TABLES,
  collectAffectedTenantIds,
  countChanges,
  logSyncPerf,
  type PulledChanges,
} from '../helpers/index.ts';
import { assertRoomOnDisk } from '../initial-pull/bulk-load.ts';
import {
  getWireSchemaVersion,
  type PendingCursor,
  type SyncCall,
  type SyncEngine,
  type SyncTransport,
} from '../manager/engine.ts';
import { letPass } from '../manager/give-way.ts';
import { notifyWillApplyRemoteChanges } from '../manager/handlers.ts';
import { applyRetailSettings, type PulledRetailSettings } from '../manager/retail-settings.ts';
import { reconcileOpeningBalancePull } from '../opening-balances/index.ts';
import {
  buildProjectionDeleteContext,
  type PulledRow,
  type StagedInvalidation,
  stagePullProjectionInvalidationInWriter,
} from '../projection-invalidation/index.ts';
import {
  catalogCursorExpired,
  findLeftOut,
  isPullTimestamp,
  iteratePullPages,
  PullChangesAccumulator,
  type PullPagesOptions,
  tellOfLeftOut,
  throwIfCancelled,
  toLocalPullChanges,
} from '../pull-pages/index.ts';
import { keepPartnersInDebt } from './partners-in-debt.ts';
import { slicePulledChanges } from './slices.ts';

/** Changes are held in memory until all have arrived. A till that has missed more fetches everything anew. */
const MOST_CHANGES_AT_ONCE = 300_000;

/** The space for the sales of many days: a long pull must not take it from the counter. */
const ROOM_FOR_SELLING_BYTES = 50 * 1024 * 1024;

const log = createLogger('SyncManager');

/** This many rows arrive within a few milliseconds, and other work has its turn after them. */
const ROWS_OF_A_PAGE = 1000;

/** Brings the database up to date in short writes, so that no sale waits for long or shows without its lines. */
export async function runIncrementalPullApply(engine: SyncEngine, call: SyncCall): Promise<PendingCursor> {
  const { database } = engine;
  const { resetCount } = database;
  const previousLastPulledAt = getLastPulledAt(database);
  const pullSchema = getPullSchema(database);
  try {
    const pulled = await pullChanges(engine, previousLastPulledAt ?? 0, pullSchema, call);
    const { timestamp, changes } = pulled;
    const affectedTenantIds = collectAffectedTenantIds(changes);
    engine.willStore();
    const replacedRows: PulledRow[] = [];
    let isFirst = true;
    for (const slice of slicePulledChanges(database, changes)) {
      if (!isFirst) {
        await letPass(call);
        assertRoomOnDisk(database, ROOM_FOR_SELLING_BYTES);
        // Work that has run since the last slice may have written rows that conflict with this one.
        await settleConflicts(engine, slice);
      }
      isFirst = false;
      const staged = await applyPulledChanges(engine, slice, {
        resetCount,
        previousLastPulledAt,
        affectedTenantIds,
        reason: call.reason,
      });
      replacedRows.push(...staged.replacedRows);
    }
    await applyRetailSettings(engine, pulled);
    return {
      resetCount,
      previousLastPulledAt,
      candidateTimestamp: timestamp,
      schemaVersion: pullSchema.schemaVersion,
      shouldSaveSchemaVersion: pullSchema.shouldSaveSchemaVersion,
      clearInitialCursor: false,
      didPullContext: {
        timestamp,
        isInitialPull: false,
        affectedTenantIds,
        changes,
        projectionDeleteContext: buildProjectionDeleteContext(replacedRows),
      },
    };
  } catch (error) {
    healPreparedModelsFromDisk(database);
    throw error;
  }
}

export interface PullResult extends PulledRetailSettings {
  readonly changes: PulledChanges;
  readonly timestamp: number;
}

/** Fetches the changes, and settles their conflicts with local rows that wait to be pushed. */
export async function pullChanges(
  engine: SyncEngine,
  lastPulledAt: number,
  pullSchema: PullSchema,
  call: SyncCall,
): Promise<PullResult> {
  throwIfCancelled(call.signal);
  log.info(`[PULL] Fetching changes since ${new Date(lastPulledAt).toISOString()}...`);
  const schemaVersion = getWireSchemaVersion(engine, pullSchema.schemaVersion);
  const migration = migrationForServer(engine, pullSchema, schemaVersion);
  const pulled = await fetchChanges(engine, { lastPulledAt, schemaVersion, migration }, call);
  if (!isPullTimestamp(pulled.timestamp)) {
    throw new Error(
      `pullChanges() returned invalid timestamp ${pulled.timestamp}. timestamp must be a non-zero number`,
    );
  }
  const wholeTables = migration ? resolveMigrationFullBackfillTables(migration, schemaVersion) : [];
  leaveLaterRows(pulled, wholeTables);
  await converge(engine, pulled.changes, wholeTables);
  const { total: records, details } = countChanges(pulled.changes);
  const affectedTables = Object.keys(details);
  log.info(`[PULL] Received ${records} changes across ${affectedTables.length} tables`);
  recordSessionDiagnostic('sync.incremental_pull_received', { reason: call.reason, records, affectedTables });
  return pulled;
}

/**
 * Tables that come whole include what others have written since the moment of the pull. Such rows are left to the next
 * pull, which brings them with their customers and lines. Products stay: one that doesn't come counts as gone.
 */
function leaveLaterRows({ changes, timestamp }: PullResult, wholeTables: readonly string[]): void {
  const isOfThisPull = ({ last_modified }: SyncRecord) => !(Number(last_modified) > timestamp);
  for (const table of wholeTables) {
    const pulled = changes[table];
    if (!pulled || isProductAggregateTable(table)) continue;
    pulled.created = pulled.created.filter(isOfThisPull);
    pulled.updated = pulled.updated.filter(isOfThisPull);
  }
}

function migrationForServer(
  { options }: SyncEngine,
  { migration }: PullSchema,
  schemaVersion: number,
): SyncPullMigration | undefined {
  if (!migration) return undefined;
  const from = options.mapLocalSchemaVersionToProtocol?.(migration.from) ?? migration.from;
  const filtered = filterMigrationForSyncPull({ ...migration, from }, schemaVersion);
  const dropped = [...migration.tables, ...migration.columns.map(({ table }) => table)].filter(
    (table) =>
      !filtered?.tables.includes(table) && !filtered?.columns.some((columns) => columns.table === table),
  );
  if (dropped.length > 0) log.info('[PULL] Stripped local-only migration sync payload', { dropped });
  return filtered;
}

async function fetchChanges(
  engine: SyncEngine,
  request: {
    readonly lastPulledAt: number;
    readonly schemaVersion: number;
    readonly migration: SyncPullMigration | undefined;
  },
  { signal, reason, giveWay }: SyncCall,
): Promise<PullResult> {
  const startedAt = performance.now();
  const { migration, ...fields } = request;
  const accumulator = new PullChangesAccumulator();
  const { tenantId } = engine.options;
  let timestamp = 0;
  let retail: PulledRetailSettings = {};
  let pages = 0;
  const pullRequest = { ...fields, ...(migration && { migration }), ...(reason && { reason }) };
  const options = { signal, giveWay, pageSize: ROWS_OF_A_PAGE };
  for await (const page of iterateWholePull(engine.syncApiClient, pullRequest, options)) {
    accumulator.add(toLocalPullChanges(engine.database, page.changes, tenantId));
    if (accumulator.size > MOST_CHANGES_AT_ONCE) throw catalogCursorExpired();
    timestamp = page.timestamp;
    const { retailSettlement, retailPoints } = page;
    retail = {
      ...retail,
      ...(retailSettlement && { retailSettlement }),
      ...(retailPoints && { retailPoints }),
    };
    pages += 1;
  }
  logSyncPerf('pull-fetch', startedAt, { pages });
  return { changes: accumulator.toChanges(), timestamp, ...retail };
}

/**
 * Goods that somebody changes between two pages are in neither, but the bills that name them are. So a pull of several
 * pages goes on with the changes made meanwhile.
 */
async function* iterateWholePull(
  transport: SyncTransport,
  { migration, ...request }: SyncPullRequest,
  options: PullPagesOptions,
): AsyncGenerator<SyncPullResponse> {
  let following: SyncPullRequest = { ...request, ...(migration && { migration }) };
  for (;;) {
    let pages = 0;
    let timestamp = 0;
    for await (const page of iteratePullPages(transport, following, options)) {
      pages += 1;
      timestamp = page.timestamp;
      yield page;
    }
    if (pages === 1 || !(timestamp > following.lastPulledAt)) return;
    following = { ...request, lastPulledAt: timestamp };
  }
}

async function converge(
  engine: SyncEngine,
  changes: PulledChanges,
  fullBackfillTables: readonly string[],
): Promise<void> {
  const { database, options } = engine;
  await options.conflictResolver?.reconcileProductLwwPullChanges(database, changes, fullBackfillTables);
  reconcileOpeningBalancePull(database, changes);
  await keepPartnersInDebt(database, changes);
  await settleConflicts(engine, changes);
}

async function settleConflicts(
  { options: { conflictResolver } }: SyncEngine,
  changes: PulledChanges,
): Promise<void> {
  let before: ReadonlySet<string> = new Set();
  // A document that gets another number may collide with the next pulled one.
  for (;;) {
    const startedAt = performance.now();
    const found = (await conflictResolver?.detectPullConflicts(changes)) ?? [];
    const conflicts = found.filter((conflict) => !before.has(meetingOf(conflict)));
    logSyncPerf('pull-conflict-detect', startedAt, { conflicts: conflicts.length });
    if (conflicts.length === 0) return;
    log.warn(`[PULL] Detected ${conflicts.length} conflict(s) with local changes`);
    await conflictResolver?.handleConflicts(conflicts, 'pull');
    before = new Set(found.map(meetingOf));
  }
}

/** Names one collision: a pulled row can collide with several documents, and again with one that was given its number. */
function meetingOf(conflict: SyncConflict): string {
  const { id, bill_no } = ('localRecord' in conflict && conflict.localRecord) || {};
  return JSON.stringify([buildConflictKey(conflict), id, bill_no]);
}

interface ApplyContext {
  readonly resetCount: number;
  readonly previousLastPulledAt: number | null;
  readonly affectedTenantIds: readonly string[];
  readonly reason: string | undefined;
}

async function applyPulledChanges(
  engine: SyncEngine,
  changes: PulledChanges,
  { reason, ...context }: ApplyContext,
): Promise<StagedInvalidation> {
  const { database } = engine;
  const remoteChangeCount = countChanges(changes).total;
  const startedAt = performance.now();
  const release = await measureSessionDiagnostic(
    'sync.wait_projection_locks',
    { reason, isInitialPull: false },
    () => pauseProjectionRebuilds(database),
  );
  try {
    await notifyWillApplyRemoteChanges(engine, remoteChangeCount);
    const staged = await database.write(
      () => applyInWriter(engine, changes, context),
      'sync-incremental-apply',
    );
    void recordProjectionHints(staged.receipts, database);
    return staged;
  } finally {
    release();
    logSyncPerf('apply-atomic-batch', startedAt, { remoteChangeCount });
  }
}

function applyInWriter(
  { database, options: { tenantId } }: SyncEngine,
  changes: PulledChanges,
  { resetCount, previousLastPulledAt, affectedTenantIds }: Omit<ApplyContext, 'reason'>,
): StagedInvalidation {
  database.assertNotResetSince(resetCount);
  if (getLastPulledAt(database) !== previousLastPulledAt) {
    throw new Error(
      '[Sync] Concurrent synchronization is not allowed. More than one sync was running at the same time.',
    );
  }
  const staged = stagePullProjectionInvalidationInWriter(database, changes, {
    isInitialPull: false,
    affectedTenantIds,
  });
  const refused = applyRemoteChanges(database, changes, { appendOnlyTables: APPEND_ONLY_TABLES });
  tellOfLeftOut(database, tenantId, findLeftOut(changes, refused));
  return staged;
}
