import type { Database, Model, ModelClass, RowOf } from '@marwinto/object-store';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import {
  type Customer,
  type DbTransaction,
  findOptionalById,
  type OfflineWritePolicy,
  type Supplier,
  type SyncWriteContext,
  ValidationError,
} from '../database/index.ts';
import {
  NOOP_SYNC_SETTLED_GATE,
  type OperationLogParams,
  type OperationLogService,
  type SyncSettledGate,
} from '../master-data/index.ts';
import { prepareOpeningArFlowCreate } from './opening-flow.ts';

export interface ContactDependencies {
  readonly database: Database;
  readonly offlineWrites: OfflineWritePolicy;
  readonly log: OperationLogService;
  readonly syncSettledGate?: SyncSettledGate | undefined;
}

/** The base of the writes of customers and of suppliers. */
export abstract class ContactWrites {
  protected readonly database: Database;
  protected readonly offlineWrites: OfflineWritePolicy;
  protected readonly gate: SyncSettledGate;
  protected abstract readonly partnerType: PartnerType;
  private readonly log: OperationLogService;

  constructor({
    database,
    offlineWrites,
    log,
    syncSettledGate = NOOP_SYNC_SETTLED_GATE,
  }: ContactDependencies) {
    this.database = database;
    this.offlineWrites = offlineWrites;
    this.log = log;
    this.gate = syncSettledGate;
  }

  /** Throws when the partner is gone: another user may have deleted him since this one opened him. */
  protected findLive<M extends Model & { readonly isDeleted: boolean }>(model: ModelClass<M>, id: string): M {
    const partner = findOptionalById(this.database.collection(model), id);
    if (partner && !partner.isDeleted) return partner;
    throw new ValidationError('往来单位不存在或已删除');
  }

  /** Nothing is logged for a write that names no user. */
  protected addLog(
    tx: DbTransaction,
    { userId, tenantId }: SyncWriteContext,
    { id }: RowOf<Customer | Supplier>,
    entry: Pick<OperationLogParams, 'operationType' | 'action' | 'remark'>,
  ): void {
    if (!userId) return;
    const { partnerType: module } = this;
    const resourceType = `${module}s`;
    tx.add(this.log.prepareLogOp({ ...entry, tenantId, userId, module, resourceType, resourceId: id }));
  }

  /** Adds the opening balance, which belongs to a shop. A write without a shop has none. */
  protected addOpeningFlow(
    tx: DbTransaction,
    { tenantId, shopId, userId = '' }: SyncWriteContext,
    partnerId: string,
    openingAmount: number,
  ): void {
    if (openingAmount === 0 || !shopId) return;
    const { partnerType } = this;
    const owner = { tenantId, shopId, partnerType, partnerId, operatedBy: userId };
    tx.add(prepareOpeningArFlowCreate(this.database, { ...owner, openingAmount }));
  }
}
