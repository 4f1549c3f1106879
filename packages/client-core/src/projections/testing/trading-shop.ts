/*
 * Sets up a complete shop on a database file: models, both projection services, their write hooks
 * and the storage for hints. Local writes go through the program's writer, and rows from the
 * server go through pull, which stages what they invalidate, applies them and then rebuilds.
 * Everything that must outlast a restart is in the file, so reopen needs only the file and the
 * tenant to go on.
 */
import {
  applyRemoteChanges,
  Database,
  generateId,
  type Model,
  type ModelClass,
  Storage,
} from '@marwinto/object-store';
import { createDatabaseLocalStorage } from '../../database/local-storage.ts';
import {
  isProjectionMetaReady,
  PROJECTION_SPECS,
  type ProjectionKind,
} from '../../database/projection-protocol/index.ts';
import { MOBILE_MODEL_CLASSES } from '../../database/schema/registry.ts';
import { schema } from '../../database/schema/schema.ts';
import { authorizeSystemSyncWrite } from '../../database/write-authority.ts';
import { dbWriteTransaction } from '../../database/writer.ts';
import { stagePullProjectionInvalidationInWriter } from '../../sync/projection-invalidation/index.ts';
import {
  pauseProjectionRebuilds,
  registerInventoryProjectionWriteHook,
  registerPartnerAccountProjectionWriteHook,
} from '../engine/index.ts';
import { fetchProjectionMeta } from '../generations.ts';
import { bindProjectionHintStorage, recordProjectionHints } from '../hints.ts';
import { InventoryProjectionService } from '../inventory.ts';
import { PartnerAccountProjectionService } from '../partner-accounts.ts';

type ServerRecord = Readonly<Record<string, unknown>> & { readonly id: string };

/** A shop at work, whose writes, pulls and rebuilds take the same ways as the program's. */
export class TradingShop {
  readonly tenantId: string;
  readonly database: Database;
  private readonly file: string;
  readonly inventory: InventoryProjectionService;
  readonly accounts: PartnerAccountProjectionService;
  /** Ends the work, and has the hints saved for the next start. */
  readonly stop: () => void;

  /**
   * A new shop gets a tenant of its own; reopen passes the old one, as its rows would not be found
   * otherwise.
   */
  constructor(file: string, tenantId: string = generateId()) {
    const database = new Database(new Storage({ file, schema }), MOBILE_MODEL_CLASSES);
    this.file = file;
    this.tenantId = tenantId;
    this.database = database;
    this.inventory = new InventoryProjectionService(database);
    this.accounts = new PartnerAccountProjectionService(database);
    this.stop = bindProjectionHintStorage(database, createDatabaseLocalStorage(database));
    registerInventoryProjectionWriteHook(database, () => this.inventory);
    registerPartnerAccountProjectionWriteHook(database, () => this.accounts);
  }

  /** The next start of the program. */
  reopen(): TradingShop {
    // Doesn't call stop, so the caller decides whether hints are saved first. The file is closed
    // before it is opened again.
    this.database.storage.close();
    return new TradingShop(this.file, this.tenantId);
  }

  /**
   * Only looks at the stored state; it starts no build.
   */
  isReady(kind: ProjectionKind): boolean {
    const spec = PROJECTION_SPECS[kind];
    return isProjectionMetaReady(spec, fetchProjectionMeta(this.database, spec, this.tenantId));
  }

  async ensureReady(): Promise<void> {
    await Promise.all([
      this.inventory.ensureProjectionReadyForTenant(this.tenantId),
      this.accounts.ensureProjectionReadyForTenant(this.tenantId),
    ]);
  }

  rows<M extends Model>(model: ModelClass<M>): Readonly<M['raw']>[] {
    const rows = this.database.collection(model).query().rows();
    // Not every model has a tenant, so this is checked row by row, and rows without one are left
    // out.
    return rows.filter((row) => 'tenant_id' in row && row.tenant_id === this.tenantId);
  }

  prepareCreate<M extends Model>(model: ModelClass<M>, row: Partial<M['raw']>): M {
    // The row comes last, so a copied row that names its tenant keeps it. Nothing is stored until
    // the model is passed to write.
    return this.database.collection(model).prepareCreateFromRaw({ tenant_id: this.tenantId, ...row });
  }

  write(prepare: () => readonly Model[]): Promise<void> {
    return dbWriteTransaction(this.database, {
      authority: authorizeSystemSyncWrite('sync_replay', { mode: 'systemReconcile' }),
      // prepare is called only here, inside the transaction, so the rows it picks are those of
      // that moment.
      writeSync: (_, transaction) => transaction.add(prepare()),
    });
  }

  /** Takes rows over from the server, past the models. */
  async pull(
    table: string,
    updated: readonly ServerRecord[],
    deleted: readonly string[] = [],
  ): Promise<void> {
    const { database } = this;
    // Keeps rebuilds from starting between the change and the recording of its hints.
    const resumeRebuilds = await pauseProjectionRebuilds(database);
    try {
      // New rows are passed as updated too; the list of created ones stays empty.
      const changes = { [table]: { created: [], updated, deleted } };
      const receipts = await database.write(() => {
        const options = { isInitialPull: false, affectedTenantIds: [this.tenantId] };
        // Has to come before the changes are applied: until then, the old rows still tell which
        // shop and SKU a movement is about to leave.
        const staged = stagePullProjectionInvalidationInWriter(database, changes, options);
        applyRemoteChanges(database, changes);
        return staged.receipts;
      });
      void recordProjectionHints(receipts, database);
    } finally {
      // Also after a failed write, or rebuilds would stay paused for good.
      resumeRebuilds();
    }
    // Only after resuming, and awaited, so that pull doesn't end before both services have dealt
    // with their pending tenants.
    await Promise.all([this.inventory.rebuildPendingTenants(), this.accounts.rebuildPendingTenants()]);
  }
}
