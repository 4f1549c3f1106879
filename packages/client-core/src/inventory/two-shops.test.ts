import type { CatalogScope } from '@marwinto/shared/bridge';
import { expect, it } from 'vitest';
import { createDatabaseLocalStorage, createOfflineWritePolicy } from '../database/index.ts';
import {
  createPurchaseOrderAdmin,
  createPurchaseReturnAdmin,
  voidPurchaseOrderAdmin,
  voidPurchaseReturnAdmin,
} from '../purchases/index.ts';
import { createClientRuntime } from '../runtime/index.ts';
import { Branch, openBusiness } from '../sync/testing/branch.ts';
import { createInventoryCheckAdmin, voidInventoryCheckAdmin } from './check-desk/index.ts';
import {
  createInventoryTransferAdmin,
  listInventoryTransfersPage,
  voidInventoryTransferAdmin,
} from './transfer-desk/index.ts';

const unreachable = () => Promise.reject(new Error('No trade was expected'));

function runtimeOf({ database, till }: Branch) {
  const offlineWrites = createOfflineWritePolicy({
    salesOnly: true,
    pending: () => false,
    isOffline: async () => false,
  });
  return createClientRuntime({
    database,
    offlineWrites,
    storage: createDatabaseLocalStorage(database),
    transport: till.sync,
    syncOptions: { tenantId: till.tenantId },
    v2Executor: unreachable,
  });
}

it('the server takes every document, and two shops agree on stock and cost', async () => {
  const server = await openBusiness();
  const [one, other] = [await Branch.open(server, 'a'), await Branch.open(server, 'b')];
  const { tenantId, userId, shopId } = one.till;
  const shop = (await one.till.client.command(
    'org.createShop',
    { name: '二店' },
    { idempotencyKey: 'b0000000-0000-4000-8000-000000000001' },
  )) as { readonly id: string };
  await one.sync();
  const scope: CatalogScope = { online: true, tenantId, userId, shopId, permissions: ['*'] };
  const otherScope: CatalogScope = { ...scope, shopId: shop.id };

  const supplier = one.desk.row('suppliers', { name: '李厂' });
  const { goods, changes } = one.desk.product('A100');
  await one.write({ suppliers: { created: [supplier], updated: [], deleted: [] } }, changes);
  const [mine, theirs] = [runtimeOf(one), runtimeOf(other)];
  const { database } = one;
  const line = (quantity: number) => ({ productBusinessId: goods.productId, quantity, unitPrice: 12.5 });
  const purchase = { supplierId: String(supplier.id), paidAmount: 20 };
  const buy = () => createPurchaseOrderAdmin(database, scope, { ...purchase, items: [line(8)] }, mine);
  const sendBack = () => createPurchaseReturnAdmin(database, scope, { ...purchase, items: [line(1)] }, mine);
  const count = (actualQuantity: number) =>
    createInventoryCheckAdmin(
      database,
      scope,
      { items: [{ productBusinessId: goods.productId, actualQuantity }] },
      mine,
    );
  const transfer = (quantity: number) =>
    createInventoryTransferAdmin(database, scope, { targetShopId: shop.id, items: [line(quantity)] }, mine);

  const stocks = async () => {
    // By synchronising again, the first till learns that the server has taken its rows.
    for (const each of [one, other, one]) await each.sync();
    expect(one.waiting()).toEqual([]);
    expect(other.rows()).toEqual(one.rows());
    const stockIn = (id: string) => theirs.inventoryService.getSkuInventory(tenantId, id, goods.skuId);
    return [await stockIn(shopId), await stockIn(shop.id)];
  };

  const bills = {
    order: await buy(),
    back: await sendBack(),
    check: await count(6),
    sent: await transfer(4),
  };
  expect(await stocks()).toEqual([2, 4]);
  const cost = { tenantId, shopId: shop.id, skuBusinessIds: [goods.skuId] };
  expect(theirs.costs.getBatchPreciseCosts(cost).get(goods.skuId)).toMatchObject({ inventoryValue: 50 });
  const { items } = await listInventoryTransfersPage(other.database, otherScope);
  expect(items).toMatchObject([
    { sourceShopName: '总店', targetShopName: '二店', synced: true, canVoid: false },
  ]);

  await voidInventoryTransferAdmin(database, scope, bills.sent.billNo, mine);
  expect(await stocks()).toEqual([6, 0]);
  await voidInventoryCheckAdmin(database, scope, bills.check.billNo, mine);
  await voidPurchaseReturnAdmin(database, scope, bills.back.billNo, mine);
  await voidPurchaseOrderAdmin(database, scope, bills.order.billNo, mine);
  expect(await stocks()).toEqual([0, 0]);
});
