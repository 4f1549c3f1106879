import { createDatabaseLocalStorage, PurchaseOrder } from '../../database/index.ts';
import { SELLER, TENANT } from '../../database/testing/shop.ts';
import { type ClientRuntime, createClientRuntime } from '../../runtime/index.ts';
import { nextBillNo, scope, type TestDesk } from './desk.ts';

const unreachable = () => Promise.reject(new Error('No server was expected'));

/** Buys one piece of the same goods again and again, at any price. */
export class TestPurchases {
  private readonly runtime: ClientRuntime;
  private readonly goods: Promise<string>;

  constructor({ database, counter }: TestDesk) {
    this.runtime = createClientRuntime({
      database,
      storage: createDatabaseLocalStorage(database),
      offlineWrites: counter.catalogue.offlineWrites,
      transport: { pull: unreachable, push: unreachable },
      syncOptions: { tenantId: TENANT },
      v2Executor: unreachable,
      registerProjectionHooks: false,
    });
    this.goods = counter.catalogue.addProduct(nextBillNo('P'));
  }

  async order(supplierId: string, finalAmount: number, paidAmount = 0): Promise<string> {
    const bill = await this.billOf(nextBillNo('PO'), supplierId, finalAmount);
    const order = { ...bill, finalAmount, paidAmount, paymentMethod: 'cash' };
    return (await this.runtime.purchaseOrders.create(order)).billNo;
  }

  async voidOrder(billNo: string): Promise<void> {
    await this.runtime.purchaseOrders.cancel(cancellationOf(billNo));
  }

  /** The supplier's credit for the goods settles the shop's open orders, `preferredOrderBillNo` first. */
  async giveBack(supplierId: string, totalAmount: number, preferredOrderBillNo = ''): Promise<string> {
    const bill = await this.billOf(nextBillNo('PR'), supplierId, totalAmount);
    const originalOrderId = this.runtime.events.getLatestState(
      PurchaseOrder,
      preferredOrderBillNo,
      TENANT,
    )?.id;
    const created = await this.runtime.purchaseReturns.createPurchaseReturn({
      ...bill,
      totalAmount,
      originalOrderId,
    });
    return created.billNo;
  }

  async voidReturn(billNo: string): Promise<void> {
    await this.runtime.purchaseReturns.cancelPurchaseReturn(cancellationOf(billNo));
  }

  private async billOf(billNo: string, supplierId: string, unitPrice: number) {
    const productBusinessId = await this.goods;
    const [sku] = Object.values(this.runtime.products.readSpuDeleteState(TENANT, productBusinessId).skus);
    const line = {
      productBusinessId,
      productCode: 'P',
      skuBusinessId: sku?.business_id,
      quantity: 1,
      unitPrice,
    };
    return { ...scope, operatedBy: SELLER, billNo, supplierId, supplierName: '王姐', items: [line] };
  }
}

function cancellationOf(billNo: string) {
  return { billNo, tenantId: TENANT, cancelledBy: SELLER, permissions: scope.permissions };
}
