import { setImmediate } from 'node:timers/promises';
import { setRewireCartHandler } from '@marwinto/client-core/conflicts';
import { createDatabaseLocalStorage, MOBILE_MODEL_CLASSES } from '@marwinto/client-core/database';
import { searchQuickCatalog } from '@marwinto/client-core/partners';
import { prepareStockCosts } from '@marwinto/client-core/projections';
import { registerDefaultBaseUnitReader } from '@marwinto/client-core/reads';
import { type ClientRuntime, createClientRuntime } from '@marwinto/client-core/runtime';
import { readSaleAttemptStatus } from '@marwinto/client-core/sales';
import { ProductSearchService, prepareProductSearch } from '@marwinto/client-core/search';
import {
  countPendingChanges,
  type GiveWay,
  readUnseenSyncNotices,
  type SyncTransport as SyncRoad,
} from '@marwinto/client-core/sync';
import {
  confirmRetailPoints,
  confirmRetailSettlement,
  findConfirmedRetailPoints,
  findConfirmedRetailSettlement,
} from '@marwinto/client-core/trading';
import {
  createIsRetailPendingForBill,
  listPendingRetailCheckouts,
  recoverRetailPendingWithAttempts,
} from '@marwinto/client-core/trading/pending-recovery';
import { Database, getLastPulledAt } from '@marwinto/object-store';
import type { CatalogAction, CatalogActionKind, CatalogScope, CatalogView } from '@marwinto/shared/bridge';
import { localDayKey } from '@marwinto/shared/calendar';
import type { CatalogSession } from './catalog-worker.ts';
import type { HandlerDeps, ViewPatch } from './handlers/family.ts';
import { type CatalogHandlers, createHandlers, isViewKind } from './handlers/index.ts';
import { offlineWrites, withWriteContext } from './host.ts';
import type { RunAnswer, SyncTransport } from './messages.ts';
import {
  mapLocalSchemaVersionToProtocol,
  type OpenedCatalog,
  openCatalogAdapterWithMeta,
} from './storage.ts';
import { TenantUnits } from './tenant-settings.ts';

/** The shell then starts an empty catalog. */
const CURSOR_EXPIRED = 'CATALOG_CURSOR_EXPIRED';

/** Opens the catalog in the working directory for one tenant, unless another one is given. */
export async function openDesktopCatalogSession(
  client: SyncTransport,
  tenantId: string,
  opened?: OpenedCatalog,
): Promise<CatalogSession> {
  const { adapter, migratedFromVersion } = opened ?? (await openCatalogAdapterWithMeta());
  const database = new Database(adapter, MOBILE_MODEL_CLASSES);
  const units = new TenantUnits();
  registerDefaultBaseUnitReader(units.readBaseUnit);
  const runtime = createClientRuntime({
    database,
    offlineWrites,
    storage: createDatabaseLocalStorage(database),
    // The shell has checked the answers against the server's contracts.
    transport: client as SyncRoad,
    v2Executor: (name, input, options) => client.v2Command(name, input, options),
    readEnabledMeasureDimensions: units.readMeasureDimensions,
    syncOptions: {
      tenantId,
      mapLocalSchemaVersionToProtocol,
      onInitialPullProgress: client.tellProgress,
    },
  });
  try {
    runtime.adoptLegacyPullCursor(migratedFromVersion);
    runtime.hydrateRetailSettlement(tenantId);
    runtime.hydrateRetailPoints(tenantId);
  } catch (error) {
    runtime.dispose();
    throw error;
  }
  return new DesktopCatalogSession(tenantId, database, runtime, units);
}

class DesktopCatalogSession implements CatalogSession {
  private readonly tenantId: string;
  private readonly database: Database;
  private readonly runtime: ClientRuntime;
  private readonly units: TenantUnits;
  private readonly handlers: CatalogHandlers;
  /** Since the start of this process: no open bill is older. */
  private mergedGoods: Readonly<Record<string, string>> | undefined;
  private isWarm = false;
  private isClosed = false;
  /** A program that was killed may have missed what the server had just booked for it. */
  private mayLackServerRows = true;

  constructor(tenantId: string, database: Database, runtime: ClientRuntime, units: TenantUnits) {
    this.tenantId = tenantId;
    this.database = database;
    this.runtime = runtime;
    this.units = units;
    // What waits here may be refused: only the pull counts.
    runtime.syncManager.registerHandler('serverRows', {
      onDidPullChanges: () => {
        this.mayLackServerRows = false;
      },
    });
    const deps: HandlerDeps = {
      tenantId,
      database,
      runtime,
      archiveSearch: new ProductSearchService(database, tenantId),
      syncAfterOnlineWrite: this.syncAfterOnlineWrite,
      mayLackServerRows: () => this.mayLackServerRows,
      isRetailPendingForBill: (scope) => createIsRetailPendingForBill(runtime.onlineTrade, scope),
    };
    this.handlers = createHandlers(deps);
    setRewireCartHandler((merges) => {
      const ids = merges.flatMap(({ productBusinessIdMap = [], skuBusinessIdMap = [] }) => [
        ...productBusinessIdMap,
        ...skuBusinessIdMap,
      ]);
      this.mergedGoods = { ...this.mergedGoods, ...Object.fromEntries(ids) };
    });
  }

  /** Everything that the action does sees the context of its start, also if it completes the first synchronisation. */
  run(given: CatalogScope, keyword: string, action?: CatalogAction, giveWay?: GiveWay): Promise<RunAnswer> {
    const scope = structuredClone(given);
    const { tenantId, userId, shopId } = scope;
    const context = {
      initialPullComplete: this.isFilled(),
      online: scope.online === true,
      tenantId,
      userId,
      shopId,
    };
    return withWriteContext(context, () => this.answer(scope, keyword, action, giveWay));
  }

  /** The costly part of the first view. Nothing in it asks the server: nobody would pass the request on yet. */
  async readAhead(scope: CatalogScope): Promise<void> {
    if (!this.isFilled()) return;
    await this.handlers.sync(scope, {});
    await searchQuickCatalog(this.database, scope.tenantId, '', { shopId: scope.shopId });
  }

  async close(): Promise<void> {
    this.isClosed = true;
    setRewireCartHandler(undefined);
    this.runtime.dispose();
  }

  private async answer(
    scope: CatalogScope,
    keyword: string,
    action?: CatalogAction,
    giveWay?: GiveWay,
  ): Promise<RunAnswer> {
    if (scope.tenantId !== this.tenantId) throw new Error('会话租户不匹配');
    // Asked while signing out: an empty catalog has nothing to keep anybody for.
    if (action?.kind !== 'assertNoPendingChanges') {
      await this.prepareAuthorizedSession(scope, action?.kind, giveWay);
    }
    if (action && !isViewKind(action.kind)) return { receipt: await this.handle(scope, action) };

    const patch = action ? await this.handle(scope, action) : await this.handlers.sync(scope, {});
    const catalog = { ...(patch as ViewPatch), ...(await this.readTill(scope, keyword, action)) };
    this.warmUp();
    return { catalog };
  }

  /** The table is typed by kind; here the kind and its fields have travelled together. */
  private handle(scope: CatalogScope, action: CatalogAction): unknown {
    const handler = this.handlers[action.kind] as (scope: CatalogScope, action: CatalogAction) => unknown;
    return handler(scope, action);
  }

  /** Learns what the shell knows of the tenant, and synchronises where the action asks for it. */
  private async prepareAuthorizedSession(
    scope: CatalogScope,
    kind?: CatalogActionKind,
    giveWay?: GiveWay,
  ): Promise<void> {
    this.units.learn(scope);
    const { retailSettlement, retailPoints } = scope;
    if (retailSettlement) confirmRetailSettlement(this.database, scope.tenantId, retailSettlement);
    if (retailPoints) confirmRetailPoints(this.database, scope.tenantId, retailPoints);

    const isSync = kind === 'sync' || kind === 'upload';
    if (!this.isFilled()) {
      if (kind && !isSync) throw new Error('请先完成首次同步');
      await this.synchronise(scope, 'post_login');
    } else if (isSync) {
      await this.synchronise(scope, kind === 'upload' ? 'manual' : 'peer_write', giveWay);
      // The view that follows takes a moment too.
      await giveWay?.(setImmediate());
    }
  }

  private async synchronise(scope: CatalogScope, reason: string, giveWay?: GiveWay): Promise<void> {
    try {
      await this.runtime.syncManager.sync({ reason, giveWay });
    } catch (error) {
      // The trades that wait for an answer are known to this catalog alone, which is about to be left behind.
      if (error instanceof Error && error.message === CURSOR_EXPIRED) await this.settlePendingTrades(scope);
      throw error;
    }
  }

  private async settlePendingTrades(scope: CatalogScope): Promise<void> {
    const { pendingList } = await this.recoverRetailPending(scope);
    if (pendingList.length > 0) throw new Error('有待确认收银，请联网后重试');
  }

  private recoverRetailPending(scope: CatalogScope) {
    const { database, runtime, syncAfterOnlineWrite } = this;
    const isPending = createIsRetailPendingForBill(runtime.onlineTrade, scope);
    return recoverRetailPendingWithAttempts(database, runtime.onlineTrade, scope, isPending, {
      syncAfterRecover: syncAfterOnlineWrite,
    });
  }

  private readonly syncAfterOnlineWrite = async (): Promise<void> => {
    this.mayLackServerRows = true;
    // What the server has written comes with the next synchronisation at the latest.
    await this.runtime.syncManager.sync({ reason: 'post_write' }).catch(() => undefined);
  };

  /** What every view says of the till, whatever was asked. */
  private async readTill(
    scope: CatalogScope,
    keyword: string,
    action?: CatalogAction,
  ): Promise<Omit<CatalogView, keyof ViewPatch> & ViewPatch> {
    const { database, runtime } = this;
    const counts = countPendingChanges(database, scope);
    const recovers = action?.kind === 'recoverRetailPending' || action?.kind === 'sync';
    const recovery = recovers ? await this.recoverRetailPending(scope) : undefined;
    const pendingRetailList =
      recovery?.pendingList ?? (await listPendingRetailCheckouts(runtime.onlineTrade, scope));
    const [pendingRetailCheckout] = pendingRetailList;
    const { attempt = null, ...attemptState } = await readSaleAttemptStatus(database, scope, runtime);
    const settlement = findConfirmedRetailSettlement(scope.tenantId);
    const points = findConfirmedRetailPoints(scope.tenantId);
    return {
      today: localDayKey(new Date()) ?? '',
      timestamp: getLastPulledAt(database) ?? Date.now(),
      ...counts,
      attempt,
      ...attemptState,
      pendingRetailList,
      ...(pendingRetailCheckout && { pendingRetailCheckout }),
      ...(recovery && { recoveredRetail: recovery.recoveredRetail }),
      ...(settlement && { confirmedRetailMode: settlement.enabled }),
      ...(settlement && points && { confirmedPointsVisible: settlement.enabled && points.enabled }),
      ...(await searchQuickCatalog(database, scope.tenantId, keyword, { shopId: scope.shopId })),
      syncNotices: readUnseenSyncNotices(database, scope),
      ...(this.mergedGoods && { mergedGoods: this.mergedGoods }),
    };
  }

  private isFilled(): boolean {
    return Boolean(getLastPulledAt(this.database));
  }

  /** Once the first page is on its way: the first search and the first sale then find everything ready. */
  private warmUp(): void {
    if (this.isWarm) return;
    this.isWarm = true;
    const pause = async () => {
      await setImmediate();
      if (this.isClosed) throw new Error('The catalog has been closed');
    };
    // Both prepare for themselves what is missing.
    prepareProductSearch(this.database, this.tenantId, pause)
      .then(() => prepareStockCosts(this.database, this.tenantId, pause))
      .catch(() => undefined);
  }
}
