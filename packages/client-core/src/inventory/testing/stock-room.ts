import type { Model, ModelClass, RowOf } from '@marwinto/object-store';
import type { CatalogScope, PurchaseItem, PurchaseOrderInput } from '@marwinto/shared/bridge';
import { Customer, createDatabaseLocalStorage, Shop, Supplier } from '../../database/index.ts';
import { CUSTOMER, OTHER_SHOP, SELLER, SHOP, TENANT } from '../../database/testing/shop.ts';
import { resolvePricedProductLine } from '../../document-lines/index.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';
import { TestCatalogue } from '../../products/testing/catalogue.ts';
import {
  createPurchaseOrderAdmin,
  createPurchaseReturnAdmin,
  voidPurchaseOrderAdmin,
  voidPurchaseReturnAdmin,
} from '../../purchases/index.ts';
import { type ClientRuntime, createClientRuntime } from '../../runtime/index.ts';
import { confirmRetailSettlement } from '../../tenant-settings/index.ts';
import {
  createInventoryCheckAdmin,
  type InventoryCheckInput,
  voidInventoryCheckAdmin,
} from '../check-desk/index.ts';
import {
  createInventoryTransferAdmin,
  type InventoryTransferInput,
  voidInventoryTransferAdmin,
} from '../transfer-desk/index.ts';

export const SUPPLIER = 'a0000000-0000-4000-8000-000000000020';
export const MANAGER: CatalogScope = {
  online: true,
  tenantId: TENANT,
  shopId: SHOP,
  userId: SELLER,
  permissions: ['*'],
};
export const OTHER_MANAGER: CatalogScope = { ...MANAGER, shopId: OTHER_SHOP };

const unreachable = () => Promise.reject(new Error('No server was expected'));

let numbers = 0;

/** Numbers made within one second could be the same. */
function nextBillNo(prefix: string): string {
  numbers += 1;
  return `${prefix}-${numbers}`;
}

/** Two shops of one tenant, a supplier and everything that moves goods, as the desk's forms call it. */
export class StockRoom {
  readonly catalogue: TestCatalogue;
  readonly runtime: ClientRuntime;

  private constructor(catalogue: TestCatalogue) {
    const { database, offlineWrites } = catalogue;
    this.catalogue = catalogue;
    this.runtime = createClientRuntime({
      database,
      offlineWrites,
      storage: createDatabaseLocalStorage(database),
      transport: { pull: unreachable, push: unreachable },
      syncOptions: { tenantId: TENANT },
      v2Executor: unreachable,
    });
  }

  static async open(): Promise<StockRoom> {
    const catalogue = await TestCatalogue.open();
    const { database } = catalogue;
    await storeCurrentRows(
      database,
      Shop,
      { id: SHOP, name: '总店', status: 'active' },
      { id: OTHER_SHOP, name: '分店', status: 'active' },
    );
    await storeCurrentRows(database, Supplier, { id: SUPPLIER, name: '李厂' });
    await storeCurrentRows(database, Customer, { id: CUSTOMER, name: '张三', phone: '13800000001' });
    confirmRetailSettlement(database, TENANT, { enabled: false });
    return new StockRoom(catalogue);
  }

  get database() {
    return this.catalogue.database;
  }

  skuOf(productBusinessId: string, spec = '均色/均码'): string {
    const sku = this.catalogue.skus(productBusinessId)[spec];
    if (!sku) throw new Error(`${spec} is not in the catalogue`);
    return sku.business_id;
  }

  /** The stock of a SKU, by default in the shop where the user works. */
  async stockOf(skuBusinessId: string, shopId = SHOP): Promise<number> {
    return this.runtime.inventoryService.getSkuInventory(TENANT, shopId, skuBusinessId);
  }

  async buy(
    items: readonly PurchaseItem[],
    order: Partial<Pick<PurchaseOrderInput, 'paidAmount' | 'discountAmount' | 'businessCalendarDay'>> = {},
    scope = MANAGER,
  ): Promise<string> {
    const input = { supplierId: SUPPLIER, items, paidAmount: 0, billNo: nextBillNo('PO'), ...order };
    return (await createPurchaseOrderAdmin(this.database, scope, input, this.runtime)).billNo;
  }

  async sendBack(
    items: readonly PurchaseItem[],
    order: { readonly originalOrderId?: string; readonly reason?: string } = {},
    scope = MANAGER,
  ) {
    const input = { supplierId: SUPPLIER, items, billNo: nextBillNo('PR'), ...order };
    return (await createPurchaseReturnAdmin(this.database, scope, input, this.runtime)).billNo;
  }

  async count(items: InventoryCheckInput['items'], scope = MANAGER): Promise<string> {
    const input = { items, billNo: nextBillNo('CHK') };
    return (await createInventoryCheckAdmin(this.database, scope, input, this.runtime)).billNo;
  }

  async transfer(items: InventoryTransferInput['items'], scope = MANAGER): Promise<string> {
    const targetShopId = scope.shopId === SHOP ? OTHER_SHOP : SHOP;
    const input = { items, targetShopId, billNo: nextBillNo('TRF') };
    return (await createInventoryTransferAdmin(this.database, scope, input, this.runtime)).billNo;
  }

  async sell(lines: readonly PurchaseItem[], scope = MANAGER, paidAmount = 0): Promise<string> {
    const billNo = nextBillNo('SO');
    const { tenantId, shopId, userId: operatedBy, permissions } = scope;
    const items = [];
    for (const line of lines) {
      items.push(await resolvePricedProductLine(this.database, tenantId, line, { measureError: '' }));
    }
    const sale = { tenantId, shopId, operatedBy, permissions, customerId: CUSTOMER, paymentMethod: 'cash' };
    await this.runtime.sales.create({ ...sale, billNo, items, paidAmount } as const);
    return billNo;
  }

  /** Voids a document by its number, after the server has taken it. */
  async void(billNo: string, scope = MANAGER): Promise<void> {
    this.synchronise();
    const { database, runtime } = this;
    switch (billNo.split('-')[0]) {
      case 'PO':
        return voidPurchaseOrderAdmin(database, scope, billNo, runtime);
      case 'PR':
        return voidPurchaseReturnAdmin(database, scope, billNo, runtime);
      case 'CHK':
        return voidInventoryCheckAdmin(database, scope, billNo, runtime);
      case 'TRF':
        return voidInventoryTransferAdmin(database, scope, billNo, runtime);
      default:
        await runtime.sales.cancel({
          billNo,
          tenantId: TENANT,
          cancelledBy: scope.userId,
          permissions: scope.permissions,
        });
    }
  }

  synchronise(): void {
    const { collections, storage } = this.database;
    for (const table of collections.keys()) {
      storage.run(`update "${table}" set _status = 'synced', _changed = '' where _status <> 'synced'`);
    }
  }

  rows<M extends Model>(model: ModelClass<M>): RowOf<M>[] {
    return this.database.collection(model).query().rows();
  }
}
