import { assertInventoryTransferForPersistence } from '@marwinto/shared/validation';
import {
  assertCanWriteSyncTable,
  authorizeCancelSyncWrite,
  authorizeRequiredUserSyncWrite,
  dbWriteTransaction,
  InventoryTransfer,
  type OfflineWritePolicy,
  ValidationError,
} from '../../database/index.ts';
import { BaseOrderService } from '../../documents/index.ts';
import {
  type InventoryTransferCancelParams,
  readTransferToCancel,
  writeTransferCancellation,
} from './cancel.ts';
import {
  type InventoryTransferParams,
  readNewTransfer,
  type TransferDependencies,
  writeNewTransfer,
} from './create.ts';

export interface InventoryTransferServiceDependencies extends TransferDependencies {
  readonly offlineWrites: OfflineWritePolicy;
}

/** Moves goods from the user's shop to another of the tenant's, where they arrive at once. */
export class InventoryTransferService extends BaseOrderService {
  private readonly dependencies: InventoryTransferServiceDependencies;

  constructor(dependencies: InventoryTransferServiceDependencies) {
    super(dependencies.database, dependencies.eventStore, 'InventoryTransferService');
    this.dependencies = dependencies;
  }

  getLatestByBillNo(billNo: string, tenantId: string): InventoryTransfer | null {
    return this.eventStore.getLatestState(InventoryTransfer, billNo, tenantId);
  }

  /** Answers the transfer's header. */
  async create(params: InventoryTransferParams): Promise<InventoryTransfer> {
    const { tenantId, shopId, billNo, sourceShopId, targetShopId, permissions = [] } = params;
    const permit =
      await this.dependencies.offlineWrites.assertOfflineWriteAllowed('inventory.transfer.create');
    assertInventoryTransferForPersistence(params);
    assertCanWriteSyncTable(permissions, {
      table: 'inventory_transfers',
      operation: 'create',
      record: { eventType: 'created' },
      label: '创建库存调拨单',
    });
    this.logger.info('Creating inventory transfer', { billNo, sourceShopId, targetShopId });
    const authority = { tenantId, shopId, userId: params.operatedBy, permissions };
    return dbWriteTransaction(this.database, {
      authority: authorizeRequiredUserSyncWrite(permit, authority),
      read: (transaction) => {
        this.checkDuplicateBillNo(InventoryTransfer, billNo, tenantId);
        return readNewTransfer(this.dependencies, params, transaction);
      },
      writeSync: (goods, transaction) => writeNewTransfer(this.dependencies, params, goods, transaction),
    });
  }

  /** Only the shop that sent the goods takes them back. Answers the cancelled version. */
  async cancel(params: InventoryTransferCancelParams): Promise<InventoryTransfer> {
    const { tenantId, shopId, billNo, cancelledBy, permissions = [] } = params;
    const permit =
      await this.dependencies.offlineWrites.assertOfflineWriteAllowed('inventory.transfer.cancel');
    this.logger.info('Cancelling inventory transfer', { billNo, shopId });
    assertCanWriteSyncTable(permissions, {
      table: 'inventory_transfers',
      operation: 'create',
      record: { eventType: 'cancelled', status: 'cancelled' },
      label: '作废库存调拨单',
    });
    if (!shopId) throw new ValidationError('缺少门店上下文，无法作废调拨单');
    return dbWriteTransaction(this.database, {
      authority: authorizeCancelSyncWrite(permit, { tenantId, shopId, userId: cancelledBy, permissions }),
      read: () => readTransferToCancel(this.dependencies, params),
      writeSync: (stored, transaction) =>
        writeTransferCancellation(this.dependencies, stored, params, transaction),
    });
  }
}
