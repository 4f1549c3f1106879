/*
 * Runs the upkeep of the planner statistics on a newly opened test database and checks the
 * reported action and the stored marker. Steps go through ensurePlannerStats, and so through the
 * writer, unless an analysis has to fail or the clock and the SQLite version have to be set. Those
 * spread a real port, override single methods and call runPlannerStats directly.
 */
import { type Database, setLastPulledAt } from '@marwinto/object-store';
import { beforeEach, describe, expect, it } from 'vitest';
import { Color } from '../schema/catalogue.ts';
import { storeRows } from '../schema/testing/memory-database.ts';
import { openTestDatabase } from '../testing/test-database.ts';
import {
  ensurePlannerStats,
  invalidatePlannerStats,
  isModernSqlite,
  type PlannerStatsTrigger,
  runPlannerStats,
} from './maintenance.ts';
import { PLANNER_STATS_POLICY, parseMarker } from './marker.ts';
import { createPlannerStatsPort, type PlannerStatsPort } from './port.ts';

let database: Database;
let tables: number;
beforeEach(() => {
  database = openTestDatabase();
  tables = database.storage.schema.tables.length;
});

const ensure = (reason: PlannerStatsTrigger) => ensurePlannerStats(database, { reason });
const marker = () => parseMarker(database.storage.getLocal(PLANNER_STATS_POLICY.markerKey));

describe('the statistics of the indexes', () => {
  it('are taken after the first pull, and again when the tables have changed', async () => {
    // Expected whenever finalising finds no valid marker: here before any analysis, and below
    // after an index was added.
    const incomplete = { action: 'skip', reason: 'initial-analysis-incomplete' };
    expect(await ensure('initial-pull-finalize')).toMatchObject(incomplete);
    expect(await ensure('bootstrap')).toMatchObject({ action: 'skip', reason: 'initial-pull-pending' });

    await storeRows(
      database,
      Color,
      Array.from({ length: 1500 }, (_, index) => ({ tenant_id: 't', name: String(index) })),
    );
    expect(await ensure('initial-pull')).toMatchObject({ action: 'analyze', tables });
    // The first number of a stat is the row count, so this shows that the stored rows were
    // measured.
    const [rows] = database.storage.all(`select stat from sqlite_stat1 where tbl = 'colors'`);
    expect(rows?.stat).toMatch(/^1500 /);
    expect(await ensure('initial-pull-finalize')).toMatchObject({ action: 'skip', reason: 'current' });

    // Any time other than null will do; without it bootstrap would skip before looking at the
    // marker.
    setLastPulledAt(database, 1);
    expect(await ensure('bootstrap')).toMatchObject({ action: 'optimize', tables: 0 });
    // A new index changes SQLite's schema version, which ends the marker. Finalising then
    // declines, while bootstrap analyses every table again.
    database.storage.execute('create index another on colors (name)');
    expect(await ensure('initial-pull-finalize')).toMatchObject(incomplete);
    expect(await ensure('bootstrap')).toMatchObject({ action: 'analyze', tables });
    await invalidatePlannerStats(database);
    expect(marker()).toBeUndefined();
  });

  it('are completed where they are missing', async () => {
    await ensure('initial-pull');
    await storeRows(database, Color, [{ tenant_id: 't' }]);
    const before = marker();
    // Both tables lose their statistics, but only colors has a row, so one table is analysed and
    // the empty sizes is passed over.
    database.storage.run(`delete from sqlite_stat1 where tbl in ('colors', 'sizes')`);
    expect(await ensure('initial-pull-finalize')).toMatchObject({ action: 'analyze-missing', tables: 1 });
    // The time of the full analysis survives a partial one.
    expect(marker()).toMatchObject({ fullAnalyzedAt: before?.fullAnalyzedAt });
    expect(await ensure('initial-pull-finalize')).toMatchObject({ reason: 'current' });
  });

  it('are left alone when the database was emptied meanwhile', async () => {
    // ensure() notes the reset count while the reset is still pending, and its job gets its turn
    // afterwards.
    const reset = database.write(() => database.reset());
    const waiting = ensure('initial-pull');
    await reset;
    expect(await waiting).toMatchObject({ action: 'skip', reason: 'database-reset' });
  });

  it('never count as complete after a failure', async () => {
    // Leaves a valid marker first, so its absence below proves that it was cleared before the
    // analysis failed.
    await ensure('initial-pull');
    const port: PlannerStatsPort = {
      ...createPlannerStatsPort(database),
      analyze: () => {
        throw Object.assign(new Error('full'), { code: 'ERR_SQLITE_ERROR' });
      },
    };
    const failure = { action: 'failed', reason: 'analyze', errorCode: 'ERR_SQLITE_ERROR' };
    expect(await runPlannerStats(port, 'initial-pull')).toMatchObject(failure);
    expect(marker()).toBeUndefined();
    // With the storage closed the upkeep can't do its work, yet both functions must resolve; a
    // rejection would fail the test.
    database.storage.close();
    expect(await ensure('bootstrap')).toMatchObject({ action: 'failed' });
    await invalidatePlannerStats(database);
  });

  // An age of -1 is a clock set back, a minute is recent, and exactly 24 hours is already due
  // because the limit is inclusive.
  it.each([
    [-1, 'analyze'],
    [60_000, 'skip'],
    [24 * 60 * 60 * 1000, 'analyze'],
  ])('are renewed daily by an old SQLite: after %d ms it does %s', async (age, action) => {
    await ensure('initial-pull');
    setLastPulledAt(database, 1);
    const port = createPlannerStatsPort(database);
    const old: PlannerStatsPort = {
      ...port,
      // Counts from the stored marker, so the age that is compared does not depend on the real
      // clock.
      now: () => Number(marker()?.fullAnalyzedAt) + age,
      // Only the reported version is changed; the SQL still runs on the real SQLite.
      readState: () => ({ ...port.readState(), sqliteVersion: '3.45.3' }),
    };
    expect(await runPlannerStats(old, 'bootstrap')).toMatchObject({ action, sqliteVersion: '3.45.3' });
  });
});

describe('what is read', () => {
  it('is checked', () => {
    expect(['3.45.3', '3.46.0', '4.0.0'].map(isModernSqlite)).toEqual([false, true, true]);
    expect(() => isModernSqlite('3.46')).toThrow('Invalid SQLite version');
    const valid = { version: 1, schemaVersion: 2, sqliteSchemaVersion: 3, fullAnalyzedAt: 4, checkedAt: 5 };
    // '{' fails in JSON.parse, '[]' and the negative checkedAt in the schema; each comes back as
    // undefined instead of an exception.
    const texts = [null, '{', '[]', JSON.stringify({ ...valid, checkedAt: -1 }), JSON.stringify(valid)];
    expect(texts.map(parseMarker)).toEqual([undefined, undefined, undefined, undefined, valid]);
  });
});
