import { eq } from '@marwinto/object-store';
import { expect, it } from 'vitest';
import { Color, Product } from '../database/index.ts';
import { TENANT } from '../database/testing/shop.ts';
import { ProductSearchService } from '../search/index.ts';
import { listInventoryStockOverview, readInventorySkuMovements } from './stock-overview.ts';
import { MANAGER, StockRoom } from './testing/index.ts';

it('shows what the shop has, and why', async () => {
  const room = await StockRoom.open();
  const { database, catalogue, runtime } = room;
  const rice = await catalogue.addProduct('米', { measureUnit: 'kg' });
  const coat = await catalogue.addProduct('A1', { specMode: 'multi', skus: ['红/M', '蓝/M'] });
  const red = room.skuOf(coat, '红/M');
  const allocations = [{ skuBusinessId: red, quantity: 3, unitPrice: 10 }];
  const purchase = await room.buy([{ productBusinessId: coat, quantity: 3, unitPrice: 10, allocations }]);
  await database.write(() => {
    const colors = database.collection(Color).query().models();
    const blue = colors.filter(({ name }) => name === '蓝');
    database.batch(
      blue.map((color) => color.prepareUpdate((row) => Object.assign(row, { isDeleted: true }))),
    );
  });

  const search = new ProductSearchService(database, TENANT);
  const overview = await listInventoryStockOverview(database, MANAGER, search, ' ');
  expect(new Map(overview.map((product) => [product.businessId, product]))).toEqual(
    new Map([
      [
        rice,
        expect.objectContaining({ measureUnit: 'kg', specMode: 'single', packRatio: null, totalStock: 0 }),
      ],
      [
        coat,
        expect.objectContaining({
          code: 'A1',
          totalStock: 3,
          skus: [
            { skuBusinessId: red, sku: 'A1__红__M', colorName: '红', sizeName: 'M', stock: 3 },
            expect.objectContaining({ sku: 'A1__蓝__M', colorName: '均色', stock: 0 }),
          ],
        }),
      ],
    ]),
  );
  const clerk = { ...MANAGER, permissions: ['goods.product.view'] };
  const [hidden] = await listInventoryStockOverview(database, clerk, search, 'a1');
  expect(hidden).toMatchObject({ totalStock: null, skus: [{ stock: null }, { stock: null }] });

  await expect(readInventorySkuMovements(database, MANAGER, red, runtime)).resolves.toMatchObject({
    productCode: 'A1',
    skuLabel: '红/M',
    currentStock: 3,
    movements: [{ type: 'purchase', quantity: 3, referenceNo: purchase, secondaryLabel: '供应商：李厂' }],
  });
  await expect(readInventorySkuMovements(database, clerk, red, runtime)).rejects.toThrow('无权查看库存流水');
  await expect(readInventorySkuMovements(database, MANAGER, 'x', runtime)).rejects.toThrow(
    '未找到对应的商品规格',
  );
});

it('finds what is left of goods that are no longer sold, and lets it be counted, moved and sent back', async () => {
  const room = await StockRoom.open();
  const { database, catalogue, runtime } = room;
  const [old, gone, sold] = [
    await catalogue.addProduct('旧款外套'),
    await catalogue.addProduct('旧款围巾'),
    await catalogue.addProduct('新款外套'),
  ];
  await room.buy([{ productBusinessId: old, quantity: 5, unitPrice: 10 }]);
  const offSale = { productBusinessIds: [old, gone], status: 'inactive' } as const;
  await runtime.productEdit.execute({ type: 'BATCH_UPDATE_STATUS', context: MANAGER, payload: offSale });

  const search = new ProductSearchService(database, TENANT);
  const idsOf = async (keyword: string, scope = MANAGER) =>
    (await listInventoryStockOverview(database, scope, search, keyword)).map(({ businessId }) => businessId);
  expect(await idsOf('旧款')).toEqual([old]);
  expect((await idsOf('')).toSorted()).toEqual([old, sold].toSorted());
  // A list of only the goods that are left would tell the stock.
  expect(await idsOf('旧款', { ...MANAGER, permissions: [] })).toHaveLength(2);

  await room.count([{ productBusinessId: old, actualQuantity: 4 }]);
  await room.transfer([{ productBusinessId: old, quantity: 1 }]);
  await room.sendBack([{ productBusinessId: old, quantity: 1, unitPrice: 10 }]);
  expect(await room.stockOf(room.skuOf(old))).toBe(2);
  // The stock is below 0, so somebody has to count the goods.
  await room.sendBack([{ productBusinessId: old, quantity: 3, unitPrice: 10 }]);
  expect(await idsOf('旧款')).toEqual([old]);

  await catalogue.database.write(() => {
    const [head] = database.collection(Product).query(eq('business_id', old), eq('is_latest', true)).models();
    if (head) database.batch([head.prepareUpdate((row) => Object.assign(row, { isDeleted: true }))]);
  });
  await expect(room.count([{ productBusinessId: old, actualQuantity: 4 }])).rejects.toThrow(
    '款号 旧款外套 已删除，请从单据中移除',
  );
});
