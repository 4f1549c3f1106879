/*
 * Decides which upkeep the index statistics of SQLite need and carries it out as a job of the
 * database's writer. ensurePlannerStats queues the job and records a diagnostic, while
 * runPlannerStats turns one MaintenanceRun into a result even when it throws. A stored marker
 * vouches for complete statistics: an analysis clears it first and writes it again only after the
 * defaults are filled in, so the order of these steps matters. The run keeps its current stage in
 * a field, which names the failing step in the result.
 */
import { setImmediate } from 'node:timers/promises';
import type { Database } from '@marwinto/object-store';
import { recordSessionDiagnostic } from '../../diagnostics/index.ts';
import { PLANNER_STATS_POLICY, type PlannerStatsMarker } from './marker.ts';
import { createPlannerStatsPort, type PlannerStatsPort, type PlannerStatsState } from './port.ts';

export type PlannerStatsTrigger = 'initial-pull' | 'initial-pull-finalize' | 'bootstrap';

type Stage =
  'read-state' | 'invalidate' | 'analyze' | 'coverage' | 'analyze-missing' | 'optimize' | 'write-marker';

export interface PlannerStatsResult {
  readonly action: 'skip' | 'analyze' | 'analyze-missing' | 'optimize' | 'failed';
  readonly reason?:
    | Stage
    | 'writer-error'
    | 'database-reset'
    | 'initial-pull-pending'
    | 'initial-analysis-incomplete'
    | 'current'
    | undefined;
  /** How many tables were analysed. */
  readonly tables?: number | undefined;
  readonly sqliteVersion?: string | undefined;
  readonly errorCode?: string | undefined;
}

const EVENT = 'db.planner_stats';

/**
 * Keeps the statistics by which SQLite chooses its indexes. Never fails: without them queries are slower and no less
 * right.
 */
export async function ensurePlannerStats(
  database: Database,
  { reason }: { readonly reason: PlannerStatsTrigger },
): Promise<PlannerStatsResult> {
  const startedAt = Date.now();
  // Read before queueing: if the database is reset while the job waits, the counts differ and the
  // job skips.
  const { resetCount } = database;
  // Stays 0 when the writer rejects before it starts the job; the whole duration then counts as
  // work.
  let queuedMs = 0;
  const maintain = (): PlannerStatsResult | Promise<PlannerStatsResult> => {
    queuedMs = Date.now() - startedAt;
    if (database.resetCount !== resetCount) return { action: 'skip', reason: 'database-reset' };
    return runPlannerStats(createPlannerStatsPort(database), reason);
  };
  // runPlannerStats reports its own failures, so this catch covers the writer and the making of
  // the port.
  const result = await database
    .write(maintain, 'planner-stats-maintenance')
    .catch((): PlannerStatsResult => ({ action: 'failed', reason: 'writer-error' }));
  const durationMs = Date.now() - startedAt;
  recordSessionDiagnostic(EVENT, {
    trigger: reason,
    ...result,
    queuedMs,
    durationMs,
    workDurationMs: Math.max(0, durationMs - queuedMs),
  });
  return result;
}

/** To be called before indexes are dropped, so that the statistics don't count as complete when that is interrupted. */
export async function invalidatePlannerStats(database: Database): Promise<void> {
  const { resetCount } = database;
  const invalidate = () => {
    if (database.resetCount === resetCount) createPlannerStatsPort(database).clearMarker();
  };
  // The caller's promise resolves even when the writer rejects; the failure shows only in the
  // diagnostic.
  await database.write(invalidate, 'planner-stats-invalidate').catch(() => {
    recordSessionDiagnostic(EVENT, { trigger: 'invalidate', action: 'failed' });
  });
}

/** Finds out which upkeep of the statistics is due, and does it. Never fails. */
export async function runPlannerStats(
  port: PlannerStatsPort,
  trigger: PlannerStatsTrigger,
): Promise<PlannerStatsResult> {
  const run = new MaintenanceRun(port, trigger);
  try {
    // The spread is evaluated first, so the version is read after run() has set it.
    return { ...(await run.run()), sqliteVersion: run.sqliteVersion };
  } catch (error) {
    // The run object outlives the exception and still holds the stage it had reached. The version
    // is undefined if reading the state failed.
    const { stage, sqliteVersion } = run;
    return { action: 'failed', reason: stage, sqliteVersion, errorCode: errorCodeOf(error) };
  }
}

/**
 * '3.45.3' gives false, '3.46.0' and '4.0.0' give true. '3.46' throws, since three numbers are
 * required; within a run that ends as a failure at 'read-state'.
 */
export function isModernSqlite(version: string): boolean {
  const [, major, minor] = /^(\d+)\.(\d+)\.\d+/.exec(version) ?? [];
  if (major === undefined || minor === undefined) throw new Error('Invalid SQLite version');
  return Number(major) > 3 || (Number(major) === 3 && Number(minor) >= 46);
}

/** One run of the upkeep, with the stage that it has reached. */
class MaintenanceRun {
  stage: Stage = 'read-state';
  sqliteVersion: string | undefined;
  private readonly port: PlannerStatsPort;
  private readonly trigger: PlannerStatsTrigger;

  constructor(port: PlannerStatsPort, trigger: PlannerStatsTrigger) {
    this.port = port;
    this.trigger = trigger;
  }

  async run(): Promise<PlannerStatsResult> {
    const { port, trigger } = this;
    const state = port.readState();
    this.sqliteVersion = state.sqliteVersion;
    const isModern = isModernSqlite(state.sqliteVersion);
    // Comes before the marker is looked at, so a start without a recorded pull analyses nothing.
    if (trigger === 'bootstrap' && state.lastPulledAt === null) {
      return { action: 'skip', reason: 'initial-pull-pending' };
    }
    const marker = this.validMarkerOf(state);
    // Finalising only completes an earlier full analysis. Without a valid marker it leaves the
    // full one to another trigger.
    if (!marker && trigger === 'initial-pull-finalize') {
      return { action: 'skip', reason: 'initial-analysis-incomplete' };
    }
    // Age matters only for an older SQLite at bootstrap; a modern one goes on to optimize below.
    const isOutdated = trigger === 'bootstrap' && !isModern && marker && this.isLongAgo(marker);
    // The first pull analyses everything even if a valid marker exists.
    if (!marker || trigger === 'initial-pull' || isOutdated) return this.analyzeAll();

    this.stage = 'coverage';
    const missing = port.readMissingTables();
    // Gaps go before optimize: a run that fills them ends here.
    if (missing.length > 0) return this.analyzeMissing(missing, marker);
    if (trigger !== 'bootstrap' || !isModern) return { action: 'skip', reason: 'current' };
    this.stage = 'optimize';
    port.optimize();
    port.fillWithDefaults();
    this.renew(marker);
    return { action: 'optimize', tables: 0 };
  }

  /** Any change of the tables or indexes ends the marker. */
  private validMarkerOf({ marker, sqliteSchemaVersion }: PlannerStatsState): PlannerStatsMarker | undefined {
    // An absent marker fails the first comparison. The others tie the marker to the app's schema
    // and to SQLite's own count of schema changes.
    const isValid =
      marker?.version === PLANNER_STATS_POLICY.version &&
      marker.schemaVersion === this.port.schemaVersion &&
      marker.sqliteSchemaVersion === sqliteSchemaVersion;
    return isValid ? marker : undefined;
  }

  private isLongAgo({ fullAnalyzedAt }: PlannerStatsMarker): boolean {
    // A negative age means that the clock was set back since the analysis, and counts as long ago;
    // otherwise the refresh would wait until the clock had caught up. With the 24-hour interval,
    // 60,000 ms is recent and 86,400,000 ms is due.
    const age = this.port.now() - fullAnalyzedAt;
    return age < 0 || age >= PLANNER_STATS_POLICY.legacyRefreshIntervalMs;
  }

  private async analyzeAll(): Promise<PlannerStatsResult> {
    const { port } = this;
    await this.analyze(port.tables, 'analyze');
    this.stage = 'write-marker';
    const now = port.now();
    // The schema version is read again here, because the first ANALYZE creates sqlite_stat1 and
    // thereby changes it. The value from readState could make the new marker invalid at once.
    port.writeMarker({
      version: PLANNER_STATS_POLICY.version,
      schemaVersion: port.schemaVersion,
      sqliteSchemaVersion: port.readSchemaVersion(),
      fullAnalyzedAt: now,
      checkedAt: now,
    });
    return { action: 'analyze', tables: port.tables.length };
  }

  private async analyzeMissing(
    tables: readonly string[],
    marker: PlannerStatsMarker,
  ): Promise<PlannerStatsResult> {
    await this.analyze(tables, 'analyze-missing');
    // Keeps fullAnalyzedAt, so a partial analysis does not put off the next full one.
    this.renew(marker);
    return { action: 'analyze-missing', tables: tables.length };
  }

  /** Removes the marker first, so that an interruption leaves nothing that counts as complete. */
  private async analyze(tables: readonly string[], stage: Stage): Promise<void> {
    this.stage = 'invalidate';
    this.port.clearMarker();
    // Set only after the marker is gone, so a failure to clear it is reported as 'invalidate'.
    this.stage = stage;
    for (const table of tables) {
      this.port.analyze(table);
      // A large table takes a while, so readers have their turn in between.
      await setImmediate();
    }
    this.port.fillWithDefaults();
  }

  private renew(marker: PlannerStatsMarker): void {
    const { port } = this;
    this.stage = 'write-marker';
    port.writeMarker({
      ...marker,
      sqliteSchemaVersion: port.readSchemaVersion(),
      checkedAt: port.now(),
    });
  }
}

function errorCodeOf(error: unknown): string | undefined {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  // Lets through short codes such as ERR_SQLITE_ERROR and drops anything else, so that no free
  // text from an error gets into the diagnostic.
  return typeof code === 'string' && /^[A-Z0-9_]{1,48}$/.test(code) ? code : undefined;
}
