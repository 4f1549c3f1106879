/*
 * Turns the steps of the upkeep into SQL and local entries of one database. readState gathers what
 * the choice of work depends on, and the other methods each do one step of it. The marker is kept
 * as JSON text under a local key, and is parsed and checked whenever it is read.
 */
import { type Database, getLastPulledAt, quoteIdentifier } from '@marwinto/object-store';
import { DEFAULT_STATISTICS_SQL } from '../schema/default-statistics.ts';
import { PLANNER_STATS_POLICY, type PlannerStatsMarker, parseMarker } from './marker.ts';
import { buildMissingStatsSql } from './missing-statistics.ts';

export interface PlannerStatsState {
  readonly sqliteVersion: string;
  /** Grows with every index and table that is made or dropped. */
  readonly sqliteSchemaVersion: number;
  readonly marker: PlannerStatsMarker | undefined;
  /**
   * Null as long as no pull is recorded, which makes a bootstrap run skip.
   */
  readonly lastPulledAt: number | null;
}

/** The access to a database that the upkeep of its statistics needs. */
export interface PlannerStatsPort {
  readonly schemaVersion: number;
  readonly tables: readonly string[];
  now(): number;
  readState(): PlannerStatsState;
  /**
   * Separate from readState because the upkeep itself can change the number, and the marker needs
   * the one after the work.
   */
  readSchemaVersion(): number;
  readMissingTables(): readonly string[];
  clearMarker(): void;
  analyze(table: string): void;
  optimize(): void;
  /** Gives tables that are still small the statistics of an ordinary shop. */
  fillWithDefaults(): void;
  writeMarker(marker: PlannerStatsMarker): void;
}

const { markerKey, modernOptimizeSql } = PLANNER_STATS_POLICY;

export function createPlannerStatsPort(database: Database): PlannerStatsPort {
  const { storage } = database;
  const tables = storage.schema.tables.map(({ name }) => name).sort();
  const readSchemaVersion = () =>
    Number(storage.first('select schema_version from pragma_schema_version')?.schema_version);
  // No method uses `this`, so a caller may spread the object and replace single methods.
  return {
    schemaVersion: storage.schema.version,
    tables,
    now: Date.now,
    readState: () => ({
      sqliteVersion: String(storage.first('select sqlite_version() as version')?.version),
      sqliteSchemaVersion: readSchemaVersion(),
      marker: parseMarker(storage.getLocal(markerKey)),
      lastPulledAt: getLastPulledAt(database),
    }),
    readSchemaVersion,
    readMissingTables() {
      // SQLite creates sqlite_stat1 with the first ANALYZE, and a query that names it earlier
      // fails. Until then all tables count as missing, even empty ones.
      const hasAny = storage.first(
        `select 1 from sqlite_master where type = 'table' and name = 'sqlite_stat1'`,
      );
      if (!hasAny) return tables;
      return storage.all<{ name: string }>(buildMissingStatsSql(tables)).map(({ name }) => name);
    },
    clearMarker: () => storage.removeLocal(markerKey),
    analyze: (table) => storage.execute(`analyze ${quoteIdentifier(table)}`),
    optimize: () => storage.execute(modernOptimizeSql),
    fillWithDefaults: () => storage.execute(DEFAULT_STATISTICS_SQL),
    writeMarker: (marker) => storage.setLocal(markerKey, JSON.stringify(marker)),
  };
}
