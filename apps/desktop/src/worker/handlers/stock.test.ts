import { MANAGER, OTHER_MANAGER, StockRoom, SUPPLIER } from '@marwinto/client-core/inventory/testing';
import { ProductSearchService } from '@marwinto/client-core/search';
import { beforeEach, expect, it } from 'vitest';
import { createHandlers, type HandlerDeps } from './index.ts';

let room: StockRoom;
let bag: string;
let handlers: ReturnType<typeof createHandlers>;
beforeEach(async () => {
  room = await StockRoom.open();
  bag = await room.catalogue.addProduct('B1');
  const { database, runtime } = room;
  const { tenantId } = MANAGER;
  const deps = { tenantId, database, runtime, archiveSearch: new ProductSearchService(database, tenantId) };
  handlers = createHandlers(deps as unknown as HandlerDeps);
});

const purchase = (quantity: number) => ({
  supplierId: SUPPLIER,
  paidAmount: 0,
  clientRequestId: 'a0000000-0000-4000-8000-00000000aaaa',
  items: [{ productBusinessId: bag, quantity, unitPrice: 10 }],
});

it('books a purchase once, however often it is sent', async () => {
  const booked = await handlers.createPurchaseOrder(MANAGER, purchase(3));
  expect(await handlers.createPurchaseOrder(MANAGER, purchase(3))).toMatchObject(booked);
  expect(await handlers.listPurchaseOrders(MANAGER, '')).toMatchObject({
    items: [{ billNo: booked.billNo, finalAmount: 30 }],
  });
  await expect(handlers.createPurchaseOrder(MANAGER, purchase(4))).rejects.toThrow();

  const voider = { ...MANAGER, permissions: ['goods.purchase.void'] };
  const nothing = { items: [], hasMore: false, nextOffset: 0 };
  expect(await handlers.listPurchaseOrders(voider, '')).toEqual(nothing);
  expect(await handlers.listPurchaseReturns(voider, '')).toEqual(nothing);
  const { recommendations } = await handlers.purchaseRestockRecommendations(MANAGER, SUPPLIER);
  expect(recommendations).toMatchObject([
    { recommendationReason: 'supplier_catalog', product: { businessId: bag } },
  ]);
});

it('shows stock, counts and transfers to both shops', async () => {
  await room.buy([{ productBusinessId: bag, quantity: 3, unitPrice: 10 }]);
  const skuId = room.skuOf(bag);
  const request = { targetShopId: OTHER_MANAGER.shopId, rows: [{ skuId, label: 'B1', quantity: 5 }] };
  const assessment = await handlers.assessTransfer(MANAGER, request);
  expect(assessment).toMatchObject({
    kind: 'needs_confirmation',
    key: expect.stringMatching(/^[0-9a-f]{64}$/),
  });
  expect(await handlers.assessTransfer(MANAGER, request)).toEqual(assessment);

  const clientRequestId = 'a0000000-0000-4000-8000-00000000bbbb';
  const items = [{ productBusinessId: bag, quantity: 5 }];
  const input = { targetShopId: OTHER_MANAGER.shopId, items, clientRequestId };
  const { billNo } = await handlers.createInventoryTransfer(MANAGER, input);
  expect(await handlers.stockOverview(MANAGER, '')).toMatchObject([{ totalStock: -2 }]);
  expect(await handlers.transferShops(MANAGER)).toMatchObject([{ id: OTHER_MANAGER.shopId, name: '分店' }]);
  expect(await handlers.stockOverview(OTHER_MANAGER, 'b')).toMatchObject([{ totalStock: 5 }]);
  expect(await handlers.listInventoryTransfers(OTHER_MANAGER, 'b')).toMatchObject({
    items: [{ billNo, totalQuantity: 5 }],
  });
  expect(await handlers.readSkuMovements(OTHER_MANAGER, skuId)).toMatchObject({
    currentStock: 5,
    movements: [{ quantity: 5 }],
  });
});
