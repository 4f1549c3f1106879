import {
  type AnyRow,
  type Database,
  eq,
  type Model,
  type ModelClass,
  type RowOf,
} from '@marwinto/object-store';
import { historyByBillNo, latestByTenant, latestHeaderByBillNo } from '../database/index.ts';

interface VersionRow extends AnyRow {
  tenant_id: string;
  bill_no: string;
  sequence: number;
  is_latest: boolean;
  is_deleted: boolean;
  created_at: number;
  last_modified: number;
}

/** One version of a document or of one of its lines. */
export interface DocumentVersion extends Model<VersionRow> {
  readonly tenantId: string;
  readonly shopId: string;
  readonly billNo: string;
  isLatest: boolean;
  isDeleted: boolean;
  readonly sequence: number;
  readonly eventId: string;
  readonly createdAt: Date;
  readonly lastModified: Date;
}

/** The new version comes first: its id becomes the parent of the line versions. */
export type PreparedVersion<M extends DocumentVersion> = readonly [version: M, ...rest: Model[]];

/**
 * Reads the versions of documents and prepares new ones. A version is never rewritten: a change adds a further one and
 * takes the mark of being the latest from the one before. The caller stores all prepared rows in one write.
 */
export class EventStore {
  private readonly database: Database;

  constructor(database: Database) {
    this.database = database;
  }

  getLatestState<M extends DocumentVersion>(
    model: ModelClass<M>,
    billNo: string,
    tenantId: string,
  ): M | null {
    if (!billNo || !tenantId) return null;
    return latestHeaderByBillNo(this.database, model, { tenantId, billNo }).first();
  }

  /** The one latest version of a document, or those of all its lines. */
  getPreviousLatest<M extends DocumentVersion>(model: ModelClass<M>, billNo: string, tenantId: string): M[] {
    return latestByTenant(this.database, model, tenantId, eq('bill_no', billNo)).models();
  }

  getNextSequence<M extends DocumentVersion>(model: ModelClass<M>, billNo: string, tenantId: string): number {
    if (!tenantId) throw new Error('tenantId is required for getNextSequence');
    return (this.getLatestState(model, billNo, tenantId)?.sequence ?? 0) + 1;
  }

  /** All versions of a document, from the first to the latest. */
  getEventHistory<M extends DocumentVersion>(
    model: ModelClass<M>,
    billNo: string,
    tenantId: string,
  ): RowOf<M>[] {
    if (!tenantId) throw new Error('tenantId is required for getEventHistory');
    return historyByBillNo(this.database, model, { tenantId, billNo }).with(eq('is_deleted', false)).rows();
  }

  prepareEventSync<M extends DocumentVersion>(
    model: ModelClass<M>,
    initialize: (version: M) => void,
    previousLatest: readonly DocumentVersion[] = [],
    preparedSideEffects: readonly Model[] = [],
  ): PreparedVersion<M> {
    const version = this.prepareVersion(model, initialize);
    return [version, ...this.prepareDeactivateOps(previousLatest), ...preparedSideEffects];
  }

  prepareEventsSync<M extends DocumentVersion>(
    model: ModelClass<M>,
    initializers: readonly ((version: M) => void)[],
    preparedSideEffects: readonly Model[] = [],
  ): Model[] {
    const versions = initializers.map((initialize) => this.prepareVersion(model, initialize));
    return [...versions, ...preparedSideEffects];
  }

  prepareDeactivateOps<M extends DocumentVersion>(records: readonly M[]): M[] {
    return records.map((record) =>
      record.prepareUpdate((version) => {
        version.isLatest = false;
      }),
    );
  }

  private prepareVersion<M extends DocumentVersion>(
    model: ModelClass<M>,
    initialize: (version: M) => void,
  ): M {
    return this.database.collection(model).prepareCreate((version) => {
      version.isLatest = true;
      version.isDeleted = false;
      initialize(version);
    });
  }
}
