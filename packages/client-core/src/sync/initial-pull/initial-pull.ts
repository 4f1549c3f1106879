import type { Database } from '@marwinto/object-store';
import type { SyncPullResponse } from '@marwinto/shared/sync';
import { invalidatePlannerStats } from '../../database/index.ts';
import { createLogger, recordSessionDiagnostic } from '../../diagnostics/index.ts';
import { pauseProjectionRebuilds, recordProjectionHints } from '../../projections/index.ts';
import {
  collectAffectedTenantIds,
  countChanges,
  logSyncPerf,
  type PulledChanges,
  readLocalTenantIds,
} from '../helpers/index.ts';
import {
  getWireSchemaVersion,
  type PendingCursor,
  type SyncCall,
  type SyncEngine,
  tenantIdOf,
} from '../manager/engine.ts';
import { notifyWillApplyRemoteChanges } from '../manager/handlers.ts';
import { applyRetailSettings } from '../manager/retail-settings.ts';
import { stagePullProjectionInvalidationInWriter } from '../projection-invalidation/index.ts';
import { iteratePullPages, toLocalPullChanges } from '../pull-pages/index.ts';
import { clearInitialPullCursor, readInitialPullCursor, writeInitialPullCursor } from './cursor.ts';
import { holdInitialPullIndexes, releaseInitialPullIndexes } from './indexes.ts';
import { applyInitialPullPage } from './page-writer.ts';

const PAGES_BETWEEN_NOTES = 10;

const log = createLogger('SyncManager');

/** Fills an empty database page by page. Whatever interrupts it, the next call goes on with the first page that it lacks. */
export async function runInitialPagedPull(engine: SyncEngine, call: SyncCall): Promise<PendingCursor> {
  const { database } = engine;
  const startedAt = performance.now();
  const { resetCount } = database;
  const schemaVersion = database.storage.schema.version;
  await invalidatePlannerStats(database);
  const holdStartedAt = performance.now();
  logSyncPerf('initial-pull-index-hold', holdStartedAt, { indexes: await holdInitialPullIndexes(database) });

  const pulled = await writeAllPages(engine, call, { resetCount, schemaVersion });
  if (!Number.isFinite(pulled.timestamp) || pulled.timestamp <= 0) {
    throw new Error('[PULL] Paged initial pull returned no pages');
  }
  await completeTables(engine);

  const { pages, records, timestamp } = pulled;
  log.info(`[PULL] Initial paged pull applied ${records} records across ${pages} page(s)`);
  const durationMs = Math.round(performance.now() - startedAt);
  recordSessionDiagnostic('sync.initial_pull_completed', { pages, records, durationMs });
  return {
    resetCount,
    previousLastPulledAt: null,
    candidateTimestamp: timestamp,
    schemaVersion,
    shouldSaveSchemaVersion: true,
    clearInitialCursor: true,
    didPullContext: { timestamp, isInitialPull: true, affectedTenantIds: readLocalTenantIds(database) },
  };
}

interface InitialPull {
  readonly resetCount: number;
  readonly schemaVersion: number;
}

async function writeAllPages(
  engine: SyncEngine,
  { signal, reason }: SyncCall,
  pull: InitialPull,
): Promise<{ readonly pages: number; readonly records: number; readonly timestamp: number }> {
  const { database } = engine;
  const request = {
    lastPulledAt: 0,
    schemaVersion: getWireSchemaVersion(engine, pull.schemaVersion),
    ...(reason && { reason }),
  };
  const options = {
    signal,
    resumeCursor: findResumeCursor(database, pull.schemaVersion),
    onCursorRejected: () => clearInitialPullCursor(database),
  };
  let pages = 0;
  let records = 0;
  let timestamp = 0;
  for await (const page of iteratePullPages(engine.syncApiClient, request, options)) {
    pages += 1;
    records += await takePage(engine, page, { ...pull, number: pages, signal, reason });
    timestamp = page.timestamp;
  }
  return { pages, records, timestamp };
}

function findResumeCursor(database: Database, schemaVersion: number): string | undefined {
  const stored = readInitialPullCursor(database);
  if (!stored) return undefined;
  if (stored.schemaVersion !== schemaVersion) {
    // The pages before it lack what the tables have gained since.
    clearInitialPullCursor(database);
    return undefined;
  }
  log.info('[PULL] Resuming interrupted initial pull from stored cursor');
  return stored.cursor;
}

interface PageContext extends InitialPull, SyncCall {
  readonly number: number;
}

/** Counts as done only when everything of the page is stored and the next one is noted. */
async function takePage(
  engine: SyncEngine,
  page: SyncPullResponse,
  { number, reason, ...context }: PageContext,
): Promise<number> {
  const { database } = engine;
  const startedAt = performance.now();
  const changes = toLocalPullChanges(database, page.changes, tenantIdOf(engine));
  const records = countChanges(changes).total;
  logSyncPerf('pull-page-convert', startedAt, { page: number, records });

  const applyStartedAt = performance.now();
  await applyPage(engine, changes, records, context);
  const nextCursor = page.page?.nextCursor;
  if (number % PAGES_BETWEEN_NOTES === 1 || !nextCursor) {
    const durationMs = Math.round(performance.now() - applyStartedAt);
    recordSessionDiagnostic('sync.initial_page_applied', { reason, page: number, records, durationMs });
  }
  await applyRetailSettings(engine, page, changes);
  if (nextCursor) {
    writeInitialPullCursor(database, { cursor: nextCursor, schemaVersion: context.schemaVersion });
  }
  return records;
}

async function applyPage(
  engine: SyncEngine,
  changes: PulledChanges,
  records: number,
  { resetCount, signal }: Pick<PageContext, 'resetCount' | 'signal'>,
): Promise<void> {
  const { database } = engine;
  const release = await pauseProjectionRebuilds(database);
  try {
    const { receipts } = await database.write(() => {
      database.assertNotResetSince(resetCount);
      return stagePullProjectionInvalidationInWriter(database, changes, {
        isInitialPull: true,
        affectedTenantIds: collectAffectedTenantIds(changes),
      });
    }, 'sync-initial-paged-invalidation');
    await notifyWillApplyRemoteChanges(engine, records);
    await applyInitialPullPage(database, changes, resetCount, signal);
    void recordProjectionHints(receipts, database);
  } finally {
    release();
  }
}

/** Pages may have left two heads of one product, which the returning indexes forbid. */
async function completeTables({ database, options: { conflictResolver } }: SyncEngine): Promise<void> {
  const dedupeStartedAt = performance.now();
  const deduped = await conflictResolver?.dedupeLocalProductHeads(database);
  logSyncPerf('initial-pull-head-dedupe', dedupeStartedAt, { rewired: deduped?.rewiredReferences ?? 0 });
  const releaseStartedAt = performance.now();
  logSyncPerf('initial-pull-index-release', releaseStartedAt, {
    indexes: await releaseInitialPullIndexes(database),
  });
}
