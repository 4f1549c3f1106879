import { buildVoidReopenOrderRemark } from '@marwinto/shared/finance';
import { assertPurchaseOrderForPersistence } from '@marwinto/shared/validation';
import {
  assertCanWriteSyncTable,
  authorizeCancelSyncWrite,
  authorizeRequiredUserSyncWrite,
  COUNTER_TABLES,
  dbWriteTransaction,
  listLatestDetailsByBillNo,
  type OfflineWritePolicy,
  PurchaseOrder,
  PurchaseOrderDetail,
} from '../database/index.ts';
import { BaseOrderService } from '../documents/index.ts';
import { buildPrefillItems, type PrefillItem } from '../reads/index.ts';
import { type PurchaseOrderCancelParams, purchaseCancellation } from './cancel-order.ts';
import { addPurchase, type PurchaseOrderDependencies, type PurchaseOrderParams } from './create-order.ts';
import { buildNewProductDraftCreationInputs, buildPurchaseCreateIntent } from './new-product-drafts/index.ts';

export interface PurchaseOrderServiceDependencies extends PurchaseOrderDependencies {
  readonly offlineWrites: OfflineWritePolicy;
}

export interface PurchaseOrderPrefill {
  readonly order: {
    readonly supplierId: string;
    readonly supplierName: string;
    readonly discountAmount: number;
    readonly remark: string;
  };
  readonly items: readonly PrefillItem[];
}

/** Buys goods: they come into the stock, and the shop owes the supplier what it didn't pay at once. */
export class PurchaseOrderService extends BaseOrderService {
  private readonly dependencies: PurchaseOrderServiceDependencies;

  constructor(dependencies: PurchaseOrderServiceDependencies) {
    super(dependencies.database, dependencies.eventStore, 'PurchaseOrderService');
    this.dependencies = dependencies;
  }

  getLatestByBillNo(billNo: string, tenantId: string): PurchaseOrder | null {
    return this.eventStore.getLatestState(PurchaseOrder, billNo, tenantId);
  }

  /** Stores the purchase with all that it brings into the catalogue, or nothing, and answers its header. */
  async create(
    params: PurchaseOrderParams,
    { skipDuplicateCheck = false }: { readonly skipDuplicateCheck?: boolean | undefined } = {},
  ): Promise<PurchaseOrder> {
    const { tenantId, shopId, billNo, operatedBy: userId, permissions = [] } = params;
    const permit = await this.dependencies.offlineWrites.assertOfflineWriteAllowed('purchase.order.create');
    this.logger.info('Creating purchase order', { billNo, supplierName: params.supplierName });
    assertPurchaseOrderForPersistence(params);
    const intent = buildPurchaseCreateIntent(params, permissions);
    assertCanWriteSyncTable(permissions, {
      table: 'purchase_orders',
      operation: 'create',
      record: { eventType: 'created' },
      label: '创建进货单',
    });
    const newProducts = params.items
      .filter((line) => line.isNewProductDraft && line.productBusinessId && line.identifierFields?.length)
      .flatMap(buildNewProductDraftCreationInputs);
    return dbWriteTransaction(this.database, {
      authority: authorizeRequiredUserSyncWrite(permit, { tenantId, shopId, userId, permissions }),
      neverReads: COUNTER_TABLES,
      read: (transaction) => {
        if (!skipDuplicateCheck) this.checkDuplicateBillNo(PurchaseOrder, billNo, tenantId);
        return addPurchase(this.dependencies, { params, intent, newProducts }, transaction);
      },
      writeSync: (order) => order,
    });
  }

  /** Takes back the goods and the money that came with the order. Later payments and returns stay. */
  async cancel(params: PurchaseOrderCancelParams): Promise<PurchaseOrder> {
    const { tenantId, cancelledBy, permissions = [] } = params;
    const permit = await this.dependencies.offlineWrites.assertOfflineWriteAllowed('purchase.order.cancel');
    assertCanWriteSyncTable(permissions, {
      table: 'purchase_orders',
      operation: 'create',
      record: { eventType: 'cancelled', status: 'cancelled' },
      label: '作废进货单',
    });
    const authority = authorizeCancelSyncWrite(permit, { tenantId, userId: cancelledBy, permissions });
    return this.cancelOrder(purchaseCancellation(this.dependencies, params, authority));
  }

  /** The data that an order is copied or reopened with. */
  getPrefillData(orderId: string): PurchaseOrderPrefill {
    const order = this.database.collection(PurchaseOrder).find(orderId);
    return {
      order: {
        supplierId: order.supplierId,
        supplierName: order.supplierName,
        discountAmount: order.discountAmount,
        remark: buildVoidReopenOrderRemark(order.billNo, order.remark),
      },
      items: buildPrefillItems(listLatestDetailsByBillNo(this.database, PurchaseOrderDetail, order)),
    };
  }
}
