import { AsyncLocalStorage } from 'node:async_hooks';
import type { PreorderCheckoutInput } from '@marwinto/client-core/server';
import type { GiveWay, MayPass } from '@marwinto/client-core/sync';
import {
  type CatalogSession,
  confirmPreorderCheckoutInSession,
  createHttpSenders,
  createServerClients,
  createSyncTransport,
  desktopMigrations,
  desktopSchema,
  mapLocalSchemaVersionToProtocol,
  openDesktopCatalogSession,
  type ServerClients,
  type SharePreordersHost,
  type SyncTransport,
  takeOverLocalEntries,
} from '@marwinto/desktop/testing';
import { readLocalEntries, type SqlRow } from '@marwinto/object-store';
import type {
  ActionAnswer,
  ActionArguments,
  ActionName,
  CashSaleInput,
  CatalogScope,
  SyncNotice,
} from '@marwinto/shared/bridge';
import type { SyncPullResponse, SyncRecord } from '@marwinto/shared/sync';
import { getOrderedSyncManifestTables } from '@marwinto/shared/tables';
import type { Random } from '../shop/random.ts';
import { findMissing } from './books.ts';
import type { Line } from './line.ts';
import { MortalStorage } from './mortal-storage.ts';
import { makeOlder, settleByVersions } from './older-file.ts';
import { withClockError } from './take-over.ts';

const SCHEMA_VERSION = mapLocalSchemaVersionToProtocol(desktopSchema.version);

export interface TillOptions {
  readonly deviceId: string;
  readonly file: string;
  readonly line: Line;
  readonly clockError: number;
  readonly serverAddress: string;
}

/** One machine at a counter: the application without its window, on a database, a clock and a line of its own. */
export class Till {
  readonly name: string;
  readonly line: Line;
  readonly clients: ServerClients;
  scope: CatalogScope = { online: true, tenantId: '', userId: '', shopId: '', permissions: [] };
  /** Whether the application believes that it is online. */
  seemsOnline = true;
  storage: MortalStorage | undefined;
  /** Whether the customers pay at once, or from what they have paid in. */
  isRetail = false;
  /** Goods and customers that bills named and that were missing while a synchronisation gave way. */
  readonly missedMeanwhile = new Set<string>();
  /** The work of the user while a synchronisation gives way. */
  pass: ((mayPass: MayPass) => Promise<void>) | undefined;
  private readonly shell: SharePreordersHost;
  private readonly options: TillOptions;
  private readonly senders: ReturnType<typeof createHttpSenders>;
  private token = '';
  private generation = 0;
  private session: CatalogSession | undefined;
  private transport: SyncTransport | undefined;

  constructor(options: TillOptions) {
    const { deviceId, line, serverAddress } = options;
    this.name = deviceId;
    this.line = line;
    this.options = options;
    this.senders = createHttpSenders({
      identity: { serverAddress, appVersion: '1.0.0', platform: 'windows', deviceId },
      publishConnectivity: () => undefined,
      onForceUpgrade: () => undefined,
      onAnalyticsEvent: () => undefined,
    });
    this.clients = createServerClients(
      { request: (request) => this.senders.v2Request(request, this.token, this.scope.shopId) },
      'windows',
      () => undefined,
    );
    this.shell = {
      clients: this.clients,
      guard: { getGeneration: () => 0, isGenerationCurrent: () => true },
      loginData: null,
      endRevokedLogin: () => undefined,
      preorderAttempts: new Map(),
      requireActiveShopId: () => this.scope.shopId,
    };
  }

  /** Runs the work by the machine's own clock. */
  do<Result>(work: () => Result): Result {
    return withClockError(this.options.clockError, work);
  }

  async signIn(phone: string, readCode: () => string, elsewhere = false): Promise<void> {
    const { v2Client } = this.clients;
    await v2Client.command('auth.sendSmsCode', { phone });
    const { token, user } = await v2Client.command('auth.loginSms', { phone, code: readCode() });
    this.token = token;
    const shop = (elsewhere && user.shops.find(({ id }) => id !== user.shopId)) || user.shops[0];
    this.scope = {
      online: true,
      tenantId: user.tenantId,
      userId: user.id,
      shopId: shop?.id ?? '',
      permissions: shop?.role.permissions ?? [],
      enabledMeasureDimensions: ['weight'],
    };
  }

  /** Starts the program, on what it has left behind. */
  async start(): Promise<void> {
    const { deviceId } = this.options;
    this.storage = this.openFile();
    // No other process reads the file, and it needn't survive a power cut.
    this.storage.all('pragma synchronous = off');
    this.storage.all('pragma locking_mode = exclusive');
    const { migratedFrom } = this.storage;
    this.transport = createSyncTransport({
      requestJson: (request) => this.senders.request(request, this.token, this.scope.shopId),
      v2Client: this.clients.v2Client,
      deviceId,
      isCurrent: () => true,
    });
    this.session = await openDesktopCatalogSession(this.transport, this.scope.tenantId, {
      adapter: this.storage,
      ...(migratedFrom !== null && { migratedFromVersion: migratedFrom }),
    });
  }

  private get file(): string {
    return `${this.options.file}${this.generation}`;
  }

  private openFile(): MortalStorage {
    return new MortalStorage({ file: this.file, schema: desktopSchema, migrations: desktopMigrations });
  }

  /** Runs an action of the user. */
  async run<Name extends ActionName>(
    name: Name,
    ...args: ActionArguments<Name>
  ): Promise<ActionAnswer<Name>> {
    if (!this.session) throw new Error(`${this.name} is off`);
    const scope = { ...this.scope, online: this.seemsOnline };
    const giveWay = name === 'sync' ? this.giveWay() : undefined;
    const { answer, till } = await this.session.run(scope, { name, args }, giveWay);
    if (till) this.isRetail = till.confirmedRetailMode === true;
    return answer as ActionAnswer<Name>;
  }

  /** Sells the goods of a preorder to its customer. */
  sellPreorder(input: CashSaleInput, preorderId: string): Promise<{ readonly billNo: string }> {
    const prepare = async () =>
      (await this.run('preparePreorderCheckout', input, preorderId)) as PreorderCheckoutInput;
    return confirmPreorderCheckoutInSession(this.shell, JSON.stringify([preorderId, input]), prepare);
  }

  private giveWay(): GiveWay {
    // The work that passes is no part of the synchronisation.
    const outside = AsyncLocalStorage.snapshot();
    // The changes of others during a first pull come with the next one.
    const known = this.storage?.getLocal('sync.last-pulled-at') ? findMissing(this) : undefined;
    return async (work, mayPass = 'everybody') => {
      const passing = this.line.isSlow ? outside(async () => this.pass?.(mayPass)) : undefined;
      const result = await work.finally(() => passing);
      const missed = known ? findMissing(this).filter((name) => !known.includes(name)) : [];
      for (const name of missed) this.missedMeanwhile.add(name);
      if (!passing) await outside(async () => this.pass?.(mayPass));
      return result;
    };
  }

  /** Synchronises, and tells whether the till now has everything. */
  async isFilled(): Promise<boolean> {
    try {
      await this.run('sync');
      return true;
    } catch {
      // The line may be bad, so it can take several attempts.
      return false;
    }
  }

  async restart(): Promise<void> {
    await this.stop();
    await this.start();
  }

  /** Restarts the program on a file that an older one had open last, which knew less of each row. */
  async restartWithOlderFile(version: number, random: Random): Promise<void> {
    await this.stop();
    this.storage = this.openFile();
    if (this.waiting().length === 0) makeOlder(this.storage, version);
    else settleByVersions(this.storage, random);
    this.storage.close();
    await this.start();
  }

  /** Replaces the file by an empty one, because the server has forgotten what this till has pulled. */
  async startAnew(): Promise<void> {
    await this.stop();
    const previous = this.file;
    this.generation++;
    const storage = this.openFile();
    takeOverLocalEntries(storage, (...wanted) => readLocalEntries(previous, ...wanted));
    storage.close();
    await this.start();
  }

  async stop(): Promise<void> {
    await this.session?.close();
    this.storage?.close();
  }

  readonly rows = <Row extends object = SqlRow>(sql: string, ...params: (string | number)[]): Row[] =>
    this.storage?.all<Row>(sql, params) ?? [];

  /** The notices to the user about work that was given up. */
  readNotices(): readonly SyncNotice[] {
    const sql = `select value from local_storage where key like 'sync.notices%'`;
    return this.rows<{ value: string }>(sql).flatMap(({ value }): SyncNotice[] => JSON.parse(value));
  }

  /** The rows that the server doesn't have yet. */
  waiting(): string[] {
    return getOrderedSyncManifestTables().flatMap((table) =>
      this.rows<{ id: string }>(`select id from ${table} where _status <> 'synced'`).map(
        ({ id }) => `${table}/${id}`,
      ),
    );
  }

  /** Whether a row of that name or with that remark is among those that the server doesn't have yet. */
  isWaitingFor(name: string): boolean {
    return getOrderedSyncManifestTables().some((table) =>
      this.rows(`select * from ${table} where _status <> 'synced'`).some((row) =>
        Object.values(row).some((value) => typeof value === 'string' && value.endsWith(name)),
      ),
    );
  }

  /** The server's time of the last pull that was noted, and whether there are later rows already. */
  readPlace(): { readonly lastPulledAt: number; readonly hasLaterRows: boolean } {
    const lastPulledAt = Number(this.storage?.getLocal('sync.last-pulled-at'));
    const hasLaterRows = getOrderedSyncManifestTables().some(
      (table) =>
        this.rows(
          `select 1 from ${table} where _status = 'synced' and last_modified > ? limit 1`,
          lastPulledAt,
        ).length > 0,
    );
    return { lastPulledAt, hasLaterRows };
  }

  /** All rows that the server has. */
  async pullAll(): Promise<ReadonlyMap<string, readonly SyncRecord[]>> {
    const rows = new Map<string, SyncRecord[]>();
    let cursor: string | undefined;
    do {
      const request = { lastPulledAt: 0, schemaVersion: SCHEMA_VERSION, page: { ...(cursor && { cursor }) } };
      const answer = (await this.transport?.pull(request)) as SyncPullResponse;
      for (const [table, { created, updated }] of Object.entries(answer.changes)) {
        rows.set(table, [...(rows.get(table) ?? []), ...created, ...updated]);
      }
      cursor = answer.page?.nextCursor ?? undefined;
    } while (cursor);
    return rows;
  }
}
