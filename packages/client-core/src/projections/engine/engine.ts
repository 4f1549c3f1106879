import { setImmediate } from 'node:timers/promises';
import type { Database } from '@marwinto/object-store';
import {
  authorizeSystemSyncWrite,
  dbWriteTransaction,
  isCompleteBuild,
  isProjectionMetaReady,
  type LedgerRows,
  nextLedgerRows,
  type Pause,
  PROJECTION_SPECS,
  type ProjectionKind,
  type ProjectionMetaRow,
  type ProjectionScope,
  type ProjectionSpec,
  snapshotProjectionMeta,
  tenantIdsOfLedger,
} from '../../database/index.ts';
import {
  createLogger,
  type Logger,
  measureSessionDiagnostic,
  recordSessionDiagnostic,
} from '../../diagnostics/index.ts';
import { lastCountedRow, markAllCounted, markCounted, removeCountedMark } from '../counted-rows.ts';
import { writeDerivedRows } from '../derived-rows.ts';
import { beginFullProjectionBuild, fetchProjectionMeta, finishProjectionGeneration } from '../generations.ts';
import { acknowledgeProjectionHints, readProjectionHints } from '../hints.ts';
import { type ProjectionRebuildGate, projectionRebuildGates } from './rebuild-gate.ts';

const CHECK_EVERY_MS = 24 * 60 * 60 * 1000;

/** Ends a check while other work waits. The next call begins it anew. */
const GAVE_WAY = new Error('The check has given way');

/**
 * Keeps the sums of one projection equal to the ledger that they are made of. What is left to do stands in the
 * database, so any number of engines may serve one, and what an interrupted rebuild leaves is never taken for complete.
 */
export abstract class ProjectionEngine {
  protected readonly database: Database;
  private readonly kind: ProjectionKind;
  private readonly spec: ProjectionSpec;
  private readonly gate: ProjectionRebuildGate;
  private readonly log: Logger;
  private isChecking = false;

  constructor(database: Database, kind: ProjectionKind) {
    this.database = database;
    this.kind = kind;
    this.spec = PROJECTION_SPECS[kind];
    this.gate = projectionRebuildGates(database)[kind];
    this.log = createLogger(`${kind}Projection`);
  }

  /** Adds up the whole ledger of a tenant. Answers how many stored rows had to change. */
  protected abstract projectAll(tenantId: string, pause: Pause): Promise<number>;

  /** Brings the sums up to date that may have changed. */
  protected abstract projectScopes(tenantId: string, scopes: readonly ProjectionScope[]): Promise<void>;

  /** Adds some rows of the ledger to the sums of all that come before them. */
  protected abstract addRows(tenantId: string, rows: LedgerRows): void;

  /** Brings a tenant up to date, then all others that are behind. */
  async ensureProjectionReadyForTenant(tenantId: string): Promise<void> {
    await this.gate.runExclusive(() => this.processPendingTenants(tenantId));
    this.checkOnceADay(tenantId);
  }

  /** Brings all tenants up to date. A call that comes while another one waits for its turn shares that one. */
  rebuildPendingTenants(): Promise<void> {
    return this.gate.runCoalesced(() => this.processPendingTenants());
  }

  /** Adds up everything of a tenant anew, whatever state its sums are in. */
  initialBuildForTenant(tenantId: string): Promise<void> {
    return this.gate.runExclusive(async () => {
      await this.requestFullRebuild(tenantId);
      await this.processTenant(tenantId);
    });
  }

  /**
   * Adds the rows that the ledger has gained since the sums were complete, with a turn for other work after each part.
   * False when something else has happened to the ledger too.
   */
  protected async catchUp(tenantId: string): Promise<boolean> {
    while (true) {
      const step = await writeDerivedRows(this.database, () => this.addNextRows(tenantId));
      if (step !== 'more') return step === 'done';
      await setImmediate();
    }
  }

  private addNextRows(tenantId: string): 'more' | 'done' | 'unknown' {
    const { database, kind } = this;
    const after = lastCountedRow(database, kind, tenantId);
    if (after === undefined) return 'unknown';
    const rows = nextLedgerRows(database, kind, after);
    this.addRows(tenantId, rows);
    markCounted(database, kind, tenantId, rows.last);
    return rows.areAll ? 'done' : 'more';
  }

  /** The failure of one tenant is thrown when all others have had their turn. */
  private async processPendingTenants(...first: readonly string[]): Promise<void> {
    const errors: unknown[] = [];
    for (const tenantId of new Set([...first, ...this.pendingTenantIds()])) {
      try {
        await this.processTenant(tenantId);
      } catch (error) {
        this.log.error('pending rebuild failed; dirty generation retained', { tenantId, error });
        errors.push(error);
      }
    }
    if (errors.length > 0) throw errors[0];
  }

  private async processTenant(tenantId: string): Promise<void> {
    if (!this.fetchMeta(tenantId)) await this.requestFullRebuild(tenantId);
    const meta = this.fetchMeta(tenantId);
    if (!meta) return;
    if (isProjectionMetaReady(this.spec, meta)) {
      this.markIfUnmarked(tenantId);
      return;
    }
    const generation = snapshotProjectionMeta(this.spec, meta);
    const scopes = isCompleteBuild(this.spec, meta)
      ? await readProjectionHints(generation, this.database)
      : undefined;
    if (scopes) {
      await measureSessionDiagnostic('projection.scoped_update', { ...generation }, () =>
        this.projectScopes(tenantId, scopes),
      );
    } else {
      if (!(await beginFullProjectionBuild(this.database, generation))) return;
      await measureSessionDiagnostic('projection.full_build', { ...generation }, () =>
        this.recount(tenantId),
      );
    }
    // A write that came in meanwhile has begun another generation, which is left to the next run.
    if (!(await finishProjectionGeneration(this.database, generation))) return;
    await acknowledgeProjectionHints(generation, this.database);
  }

  /** Marks sums that are complete at the start of the program, before a write makes them incomplete. */
  private markIfUnmarked(tenantId: string): void {
    const { database, kind } = this;
    if (lastCountedRow(database, kind, tenantId) === undefined) markAllCounted(database, kind, tenantId);
  }

  private async recount(tenantId: string, pause: Pause = setImmediate): Promise<number> {
    // The parts of the ledger are read at different times, so there is no row up to which it is contained.
    removeCountedMark(this.database, this.kind, tenantId);
    const corrections = await this.projectAll(tenantId, pause);
    this.database.storage.setLocal(this.checkedAtKey(tenantId), String(Date.now()));
    return corrections;
  }

  /**
   * Looks for wrong sums that count as complete, which only a fault can leave. This takes time in proportion to the
   * ledger, so nobody waits for it, and it gives way to all other work. Wrong sums are corrected at once; should the
   * check overlook a write that comes in meanwhile, that one's scopes are still to be projected.
   */
  private checkOnceADay(tenantId: string): void {
    if (this.isChecking || !this.isCheckDue(tenantId)) return;
    this.isChecking = true;
    this.gate
      .runExclusive(() => this.check(tenantId))
      .catch((error: unknown) => {
        if (error !== GAVE_WAY) this.log.error('the daily check has failed', { tenantId, error });
      })
      .finally(() => {
        this.isChecking = false;
      });
  }

  private isCheckDue(tenantId: string): boolean {
    const checkedAt = Number(this.database.storage.getLocal(this.checkedAtKey(tenantId)));
    return Math.abs(Date.now() - checkedAt) >= CHECK_EVERY_MS;
  }

  private async check(tenantId: string): Promise<void> {
    const corrections = await this.recount(tenantId, async () => {
      if (this.gate.isAwaited) throw GAVE_WAY;
      await setImmediate();
    });
    recordSessionDiagnostic('projection.consistency_result', { kind: this.kind, tenantId, corrections });
    await this.processTenant(tenantId);
  }

  private checkedAtKey(tenantId: string): string {
    return `projection-checked-at:${this.kind}:${tenantId}`;
  }

  private requestFullRebuild(tenantId: string): Promise<void> {
    return dbWriteTransaction(this.database, {
      authority: authorizeSystemSyncWrite('projection_rebuild'),
      writeSync: (_, transaction) => {
        transaction.invalidateProjection({ kind: this.kind, tenantId, scopes: [], fullRebuild: true });
      },
    });
  }

  private fetchMeta(tenantId: string): ProjectionMetaRow | undefined {
    return fetchProjectionMeta(this.database, this.spec, tenantId);
  }

  /** The tenants whose sums aren't ready, with those whose ledger was never added up. */
  private pendingTenantIds(): string[] {
    const known = this.database.collection(this.spec.meta).query().rows();
    const tenantIds = new Set([
      ...known.map((meta) => meta.tenant_id),
      ...tenantIdsOfLedger(this.database, this.kind),
    ]);
    return [...tenantIds].filter((id) => !isProjectionMetaReady(this.spec, this.fetchMeta(id)));
  }
}
