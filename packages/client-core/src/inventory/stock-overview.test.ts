import { expect, it } from 'vitest';
import { Color } from '../database/index.ts';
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
