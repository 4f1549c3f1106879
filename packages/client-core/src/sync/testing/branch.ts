import { Desk, type OpenServer, openServer, type Till } from '@marwinto/local-server/testing';
import type { Database } from '@marwinto/object-store';
import type { SyncChangeSet } from '@marwinto/shared/sync';
import { getOrderedSyncManifestTables } from '@marwinto/shared/tables';
import { onTestFinished } from 'vitest';
import { createConflictResolver } from '../../conflicts/index.ts';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import type { SyncOptions, SyncTransport } from '../manager/engine.ts';
import { SyncManager } from '../manager/sync-manager.ts';
import { writeLocally } from './write-locally.ts';

export type ServerOptions = Parameters<typeof openServer>[0];

/** A new business whose server listens on this machine, for one test. */
export async function openBusiness(options?: ServerOptions): Promise<OpenServer> {
  const server = await openServer(options);
  onTestFinished(() => server.close());
  return server;
}

export interface BranchOptions extends Partial<SyncOptions> {
  readonly database?: Database;
  /** Stands between the till and the server. */
  readonly transport?: (till: Till) => SyncTransport;
}

/** A till with a database of its own, which writes without asking anybody. */
export class Branch {
  readonly till: Till;
  readonly desk: Desk;
  readonly database: Database;
  readonly manager: SyncManager;

  constructor(till: Till, { database = openTestDatabase(), transport, ...options }: BranchOptions = {}) {
    this.till = till;
    this.desk = new Desk(till);
    this.database = database;
    this.manager = new SyncManager(database, transport?.(till) ?? till.sync, {
      tenantId: till.tenantId,
      conflictResolver: createConflictResolver(database),
      ...options,
    });
  }

  static async open(server: OpenServer, name: string, options?: BranchOptions): Promise<Branch> {
    return new Branch(await server.signIn(name), options);
  }

  sync(): Promise<void> {
    return this.manager.sync();
  }

  write(...changes: readonly SyncChangeSet[]): Promise<void> {
    return writeLocally(this.database, ...changes);
  }

  /** Every synchronised row by table and id, without what only this device notes of it. */
  rows(): Readonly<Record<string, unknown>> {
    const { storage } = this.database;
    return Object.fromEntries(
      getOrderedSyncManifestTables().flatMap((table) =>
        storage
          .all<{ id: string }>(`select * from ${table} order by id`)
          .map((row) => [`${table}/${row.id}`, { ...row, _status: undefined, _changed: undefined }]),
      ),
    );
  }

  /** The tables with rows that wait to be pushed. */
  waiting(): string[] {
    const { storage } = this.database;
    return getOrderedSyncManifestTables().filter((table) =>
      storage.first(`select 1 from ${table} where _status <> 'synced' limit 1`),
    );
  }
}
