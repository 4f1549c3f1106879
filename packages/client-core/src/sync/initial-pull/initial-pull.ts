import { type Database, quoteIdentifier } from '@marwinto/object-store';
import type { SyncPullResponse } from '@marwinto/shared/sync';
import { getOrderedSyncManifestTables } from '@marwinto/shared/tables';
import { invalidatePlannerStats } from '../../database/index.ts';
import { createLogger, recordSessionDiagnostic } from '../../diagnostics/index.ts';
import { pauseProjectionRebuilds, recordProjectionHints } from '../../projections/index.ts';
import { countChanges, logSyncPerf, readLocalTenantIds } from '../helpers/index.ts';
import {
  getWireSchemaVersion,
  type PendingCursor,
  type SyncCall,
  type SyncEngine,
} from '../manager/engine.ts';
import { notifyWillApplyRemoteChanges } from '../manager/handlers.ts';
import { applyRetailSettings } from '../manager/retail-settings.ts';
import { stagePullProjectionInvalidationInWriter } from '../projection-invalidation/index.ts';
import { isPullTimestamp, iteratePullPages } from '../pull-pages/index.ts';
import { assertRoomOnDisk, buildIndexes, loadInBulk } from './bulk-load.ts';
import { clearInitialPullCursor, readInitialPullCursor, writeInitialPullCursor } from './cursor.ts';
import { holdInitialPullIndexes, releaseInitialPullIndexes } from './indexes.ts';
import { applyInitialPullPage } from './page-writer.ts';

/** This many pages reach the disk together. An interruption costs no more than them, and little more than this time. */
const PAGES_AT_ONCE = 40;
const MOST_MS_AT_ONCE = 5000;

const log = createLogger('SyncManager');

/** Fills an empty database page by page. Whatever interrupts it, the next call goes on where it stood. */
export async function runInitialPagedPull(engine: SyncEngine, call: SyncCall): Promise<PendingCursor> {
  const { database } = engine;
  const startedAt = performance.now();
  const pull = { resetCount: database.resetCount, schemaVersion: database.storage.schema.version };
  // Reported before the first request, which may take long.
  reportProgress(engine, getOrderedSyncManifestTables()[0] ?? null);
  await invalidatePlannerStats(database);
  // Sums of a part of the ledger would be useless.
  const release = await pauseProjectionRebuilds(database);
  try {
    const { receipts } = await invalidateProjections(engine, pull);
    await holdInitialPullIndexes(database);
    const pulled = await loadInBulk(database, () => writeAllPages(engine, call, pull));
    reportProgress(engine, null);
    await completeTables(engine);
    void recordProjectionHints(receipts, database);
    const { pages, records, timestamp } = pulled;
    log.info(`[PULL] Initial paged pull applied ${records} records across ${pages} page(s)`);
    const durationMs = Math.round(performance.now() - startedAt);
    recordSessionDiagnostic('sync.initial_pull_completed', { pages, records, durationMs });
    return {
      ...pull,
      previousLastPulledAt: null,
      candidateTimestamp: timestamp,
      shouldSaveSchemaVersion: true,
      clearInitialCursor: true,
      didPullContext: { timestamp, isInitialPull: true, affectedTenantIds: readLocalTenantIds(database) },
    };
  } finally {
    release();
  }
}

interface InitialPull {
  readonly resetCount: number;
  readonly schemaVersion: number;
}

function invalidateProjections({ database, options: { tenantId } }: SyncEngine, { resetCount }: InitialPull) {
  return database.write(() => {
    database.assertNotResetSince(resetCount);
    return stagePullProjectionInvalidationInWriter(
      database,
      {},
      { isInitialPull: true, affectedTenantIds: [tenantId] },
    );
  }, 'sync-initial-pull-invalidation');
}

async function writeAllPages(
  engine: SyncEngine,
  { signal, reason }: SyncCall,
  pull: InitialPull,
): Promise<{ readonly pages: number; readonly records: number; readonly timestamp: number }> {
  const { database, syncApiClient } = engine;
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
  let pagesHeld = 0;
  let heldSince = performance.now();
  for await (const page of iteratePullPages(syncApiClient, request, options)) {
    pages += 1;
    pagesHeld += 1;
    const startedAt = performance.now();
    const isFlushed =
      pagesHeld === PAGES_AT_ONCE || startedAt - heldSince > MOST_MS_AT_ONCE || !page.page?.nextCursor;
    const written = await takePage(engine, page, { ...pull, signal });
    if (isFlushed) {
      assertRoomOnDisk(database);
      await database.write(() => database.storage.endBulk(), 'sync-initial-paged-flush');
      pagesHeld = 0;
      heldSince = performance.now();
      const durationMs = Math.round(heldSince - startedAt);
      recordSessionDiagnostic('sync.initial_page_applied', {
        reason,
        page: pages,
        records: written,
        durationMs,
      });
    }
    records += written;
    timestamp = page.timestamp;
    reportProgress(engine, Object.keys(page.changes).at(-1) ?? null);
  }
  if (!isPullTimestamp(timestamp)) {
    throw new Error('[PULL] Paged initial pull returned no pages');
  }
  return { pages, records, timestamp };
}

function findResumeCursor(database: Database, schemaVersion: number): string | undefined {
  const stored = readInitialPullCursor(database);
  if (!stored) return undefined;
  if (stored.schemaVersion !== schemaVersion) {
    // The pages before this cursor lack the columns and tables that the schema has gained since.
    clearInitialPullCursor(database);
    return undefined;
  }
  log.info('[PULL] Resuming interrupted initial pull from stored cursor');
  return stored.cursor;
}

/** Stores the rows of a page, then the cursor of the next one. */
async function takePage(
  engine: SyncEngine,
  page: SyncPullResponse,
  { schemaVersion, ...target }: InitialPull & { readonly signal: AbortSignal | undefined },
): Promise<number> {
  const { database, options } = engine;
  const startedAt = performance.now();
  const records = countChanges(page.changes).total;
  await notifyWillApplyRemoteChanges(engine, records);
  await applyInitialPullPage({ database, tenantId: options.tenantId, ...target }, page);
  await applyRetailSettings(engine, page);
  const cursor = page.page?.nextCursor;
  if (cursor) writeInitialPullCursor(database, { cursor, schemaVersion });
  logSyncPerf('apply-initial-page', startedAt, { records });
  return records;
}

function reportProgress({ database: { storage }, options }: SyncEngine, table: string | null): void {
  if (!options.onInitialPullProgress) return;
  // Rows are only added here, so the highest row id is their number. Counting them would mean to read them.
  const counts = getOrderedSyncManifestTables().map((name) =>
    Number(storage.first(`select max(rowid) as count from ${quoteIdentifier(name)}`)?.count ?? 0),
  );
  options.onInitialPullProgress({ records: counts.reduce((sum, count) => sum + count, 0), table });
}

/** Merges heads of one product that came in different pages, because the unique indexes allow only one. */
async function completeTables({ database, options: { conflictResolver } }: SyncEngine): Promise<void> {
  const dedupeStartedAt = performance.now();
  const deduped = await conflictResolver?.dedupeLocalProductHeads(database);
  logSyncPerf('initial-pull-head-dedupe', dedupeStartedAt, { rewired: deduped?.rewiredReferences ?? 0 });
  const releaseStartedAt = performance.now();
  const indexes = await buildIndexes(database, () => releaseInitialPullIndexes(database));
  logSyncPerf('initial-pull-index-release', releaseStartedAt, { indexes });
}
