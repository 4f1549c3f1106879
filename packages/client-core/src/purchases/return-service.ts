/*
 * Creates and cancels purchase returns, and reads a stored one back as the data for a new form.
 * Both writes go the same way: get an offline permit, check the user's permissions, then open a
 * write transaction that reads first and hands what it read to the writing step. The reading and
 * writing themselves are done by functions outside the service, which get its dependencies. A
 * check that throws on the way ends the call before the writing step.
 */
import { stripLinkedSettlementProtocolRemark } from '@marwinto/shared/finance';
import { assertPurchaseReturnForPersistence } from '@marwinto/shared/validation';
import {
  assertCanWriteSyncTable,
  authorizeCancelSyncWrite,
  authorizeRequiredUserSyncWrite,
  dbWriteTransaction,
  listLatestDetailsByBillNo,
  type OfflineWritePolicy,
  PurchaseReturn,
  PurchaseReturnDetail,
  ValidationError,
} from '../database/index.ts';
import { BaseOrderService } from '../documents/index.ts';
import { buildPrefillItems, type PrefillItem } from '../reads/index.ts';
import {
  type PurchaseReturnCancelParams,
  readReturnToCancel,
  writeReturnCancellation,
} from './cancel-return.ts';
import {
  type PurchaseReturnDependencies,
  type PurchaseReturnParams,
  readReturnedGoods,
  writeReturn,
} from './create-return.ts';

export interface PurchaseReturnServiceDependencies extends PurchaseReturnDependencies {
  readonly offlineWrites: OfflineWritePolicy;
}

export interface PurchaseReturnPrefill {
  readonly order: {
    readonly supplierId: string;
    readonly supplierName: string;
    readonly remark?: string;
    /**
     * Given only when the caller asks to keep the link and the return has one.
     */
    readonly originalOrderId?: string;
  };
  readonly items: readonly PrefillItem[];
}

/** Sends goods back: they leave the stock at its cost, and the shop owes the supplier less. */
export class PurchaseReturnService extends BaseOrderService {
  private readonly dependencies: PurchaseReturnServiceDependencies;

  constructor(dependencies: PurchaseReturnServiceDependencies) {
    super(dependencies.database, dependencies.eventStore, 'PurchaseReturnService');
    this.dependencies = dependencies;
  }

  /** Answers the return's header. */
  async createPurchaseReturn(params: PurchaseReturnParams): Promise<PurchaseReturn> {
    const { tenantId, shopId, billNo, operatedBy: userId, permissions = [] } = params;
    // The permit is needed again below, where the transaction's authority is made from it together
    // with the user and shop.
    const permit = await this.dependencies.offlineWrites.assertOfflineWriteAllowed('purchase.return.create');
    assertPurchaseReturnForPersistence(params);
    assertCanWriteSyncTable(permissions, {
      table: 'purchase_returns',
      operation: 'create',
      record: { eventType: 'created' },
      label: '创建采购退货单',
    });
    // Compared only when the caller names the source's supplier; a return without one passes.
    if (params.sourceSupplierId && params.sourceSupplierId !== params.supplierId) {
      throw new ValidationError('supplierId does not match source supplier from original order');
    }
    return dbWriteTransaction(this.database, {
      authority: authorizeRequiredUserSyncWrite(permit, { tenantId, shopId, userId, permissions }),
      // The bill number is checked inside the transaction, before the goods are read, so a
      // duplicate stops the return with nothing written.
      read: (transaction) => {
        this.checkDuplicateBillNo(PurchaseReturn, billNo, tenantId);
        return readReturnedGoods(this.dependencies, params, transaction);
      },
      writeSync: (goods, transaction) => writeReturn(this.dependencies, params, goods, transaction),
    });
  }

  /** Answers the cancelled version. The documents that the return had settled owe again. */
  async cancelPurchaseReturn(params: PurchaseReturnCancelParams): Promise<PurchaseReturn> {
    const { tenantId, billNo, cancelledBy: userId, permissions = [] } = params;
    const permit = await this.dependencies.offlineWrites.assertOfflineWriteAllowed('purchase.return.cancel');
    this.logger.info('Cancelling purchase return', { billNo });
    // Cancelling is checked as the creation of a record too; the event type and status tell it
    // from a new return.
    assertCanWriteSyncTable(permissions, {
      table: 'purchase_returns',
      operation: 'create',
      record: { eventType: 'cancelled', status: 'cancelled' },
      label: '作废采购退货单',
    });
    return dbWriteTransaction(this.database, {
      read: () => readReturnToCancel(this.dependencies, params),
      // The shop is taken from the stored return, so the authority can only be worked out after
      // the read. When creating, the shop is in the parameters and the authority is made at once.
      authority: ({ head: { shopId } }) =>
        authorizeCancelSyncWrite(permit, { tenantId, shopId, userId, permissions }),
      writeSync: (stored, transaction) =>
        writeReturnCancellation(this.dependencies, params, stored, transaction),
    });
  }

  /** The data that a return is copied or reopened with. */
  getPrefillData(
    returnId: string,
    { preserveOriginalOrderLink = false }: { readonly preserveOriginalOrderLink?: boolean | undefined } = {},
  ): PurchaseReturnPrefill {
    const stored = this.database.collection(PurchaseReturn).find(returnId);
    const { supplierId, supplierName, originalOrderId } = stored;
    // The settlement text is taken out so that it is not carried into the new document's remark.
    const remark = stripLinkedSettlementProtocolRemark(stored.remark);
    // An empty remark or an unwanted link is left out as a key instead of being set to undefined.
    // The items come from the latest version of the lines.
    return {
      order: {
        supplierId,
        supplierName,
        ...(remark && { remark }),
        ...(preserveOriginalOrderLink && originalOrderId && { originalOrderId }),
      },
      items: buildPrefillItems(listLatestDetailsByBillNo(this.database, PurchaseReturnDetail, stored)),
    };
  }
}
