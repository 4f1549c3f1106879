/*
 * Checks how a product line from the desktop is resolved into priced pieces, and what is stored
 * once it is sold. The resolve helper runs the line builder alone, while sell also passes the
 * result through a test counter and reads back the sale's detail rows. The cases cover packs,
 * single and multiple SKUs, weighed goods and stock counts, each with the input it must refuse.
 */
import { beforeEach, expect, it } from 'vitest';
import { Product, ProductUnitConversion, SalesOrderDetail } from '../../database/index.ts';
import { TENANT } from '../../database/testing/shop.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';
import { TestCounter } from '../../sales/testing/counter.ts';
import { type DesktopLineInput, type DesktopLineOptions, resolvePricedProductLine } from './index.ts';

let counter: TestCounter;
// Each test opens its own counter, so product P1 can be added again and the detail rows of one
// test never show up in another.
beforeEach(async () => {
  counter = await TestCounter.open();
});

/**
 * Starts from what a sale permits, with 不支持 as the message for unsupported measured goods. Tests
 * pass only the options they change.
 */
const resolve = (line: DesktopLineInput, options: Partial<DesktopLineOptions> = {}) =>
  resolvePricedProductLine(counter.catalogue.database, TENANT, line, {
    measureError: '不支持',
    allowSingleRegistration: true,
    ...options,
  });
/**
 * Checks the expected total against the amount paid before selling. It returns every detail row in
 * the counter, so it suits tests that make a single sale.
 */
const sell = async (line: DesktopLineInput, paidAmount: number) => {
  const priced = await resolve(line);
  expect(priced.expectedTotal).toBe(paidAmount);
  await counter.sell([priced], { paidAmount });
  return counter
    .rows(SalesOrderDetail)
    .map((row) => [row.sku_business_id, row.color_name, row.size_name, row.quantity, row.unit_price]);
};
const skuOf = (productBusinessId: string, spec = '均色/均码') =>
  counter.catalogue.skus(productBusinessId)[spec]?.business_id ?? '';

it('packs are sold as pieces', async () => {
  const productBusinessId = await counter.catalogue.addProduct('P1');
  await storeCurrentRows(counter.catalogue.database, ProductUnitConversion, {
    product_business_id: productBusinessId,
    pack_ratio: 3,
    pack_unit_name: '盒',
  });
  const line = { productBusinessId, quantity: 2, unitPrice: 10, sellByPack: true };
  const sku = skuOf(productBusinessId);
  // Two packs of 3 are stored as 6 pieces, at 10 / 3 rounded to eight decimals. Six times
  // 3.33333333 is only 19.99999998, so the total of 20 has to come from the pack price.
  expect(await sell(line, 20)).toEqual([[sku, '均色', '均码', 6, 3.33333333]]);
  expect(counter.rows(SalesOrderDetail)).toMatchObject([{ is_pack_price: true, pack_ratio: 3 }]);
});

it('goods that were deleted since are named', async () => {
  const { database } = counter.catalogue;
  // The deleted row is still stored, which is how the message can name the product by its code.
  await storeCurrentRows(database, Product, { business_id: 'gone', code: 'N502', is_deleted: true });
  const line = { productBusinessId: 'gone', quantity: 1, unitPrice: 10 };
  await expect(resolve(line)).rejects.toThrow('商品「N502」已删除，请移除该商品。');
});

it('goods with one SKU can note colours and sizes', async () => {
  const productBusinessId = await counter.catalogue.addProduct('P1');
  const skuBusinessId = skuOf(productBusinessId);
  // Both cells use the product's one SKU and differ only in the colour they note. The total is 2 ×
  // 10 + 1 × 12 = 32, and the zero quantity and price on the line itself play no part.
  const cell = (colorName: string, quantity: number, unitPrice: number) => ({
    skuBusinessId,
    quantity,
    unitPrice,
    registration: { colorName, sizeName: 'M' },
  });
  const line = {
    productBusinessId,
    quantity: 0,
    unitPrice: 0,
    allocations: [cell('红', 2, 10), cell('蓝', 1, 12)],
  };
  expect(await sell(line, 32)).toEqual([
    [skuBusinessId, '红', 'M', 2, 10],
    [skuBusinessId, '蓝', 'M', 1, 12],
  ]);
  // The same line is refused once the caller doesn't allow colours and sizes to be noted on a
  // single SKU.
  await expect(resolve(line, { allowSingleRegistration: false })).rejects.toThrow('没有多个规格');
});

it('goods with several SKUs are sold by cell, new ones among them', async () => {
  const productBusinessId = await counter.catalogue.addProduct('P1', { specMode: 'multi', skus: ['红/M'] });
  const red = skuOf(productBusinessId, '红/M');
  // The first allocation names a stored SKU; the second brings a temporary id with the names of a
  // size the product doesn't have yet. Together they cost 1 × 10 + 2 × 11 = 32.
  const allocations = [
    { skuBusinessId: red, quantity: 1, unitPrice: 10 },
    { skuBusinessId: 'temp_1', quantity: 2, unitPrice: 11, registration: { colorName: '红', sizeName: 'L' } },
  ];
  const line = { productBusinessId, quantity: 0, unitPrice: 0, allocations };
  const { flatItems, allocationKeys, skuState } = await resolve(line);
  expect(flatItems).toMatchObject([
    { skuBusinessId: red, colorName: '红' },
    { skuBusinessId: 'temp_1', sizeName: 'L', isUnregisteredMultiSpec: true },
  ]);
  // For a registered SKU the property must be absent, not merely false.
  expect(flatItems[0]).not.toHaveProperty('isUnregisteredMultiSpec');
  // The matrix is keyed by colour and size, so allocationKeys is needed to get from a SKU id to
  // its cell.
  expect(skuState).toMatchObject({
    allocations: { [allocationKeys.get(red) ?? '']: { quantity: 1, entered: 10 } },
  });
  const rows = await sell(line, 32);
  // After the sale the catalogue has a SKU for 红/L, and the stored row carries its id in place of
  // temp_1.
  expect(rows).toEqual([
    [red, '红', 'M', 1, 10],
    [skuOf(productBusinessId, '红/L'), '红', 'L', 2, 11],
  ]);

  // A SKU of another product is unknown to this one, and without a registration there are no names
  // to fall back on.
  const foreign = skuOf(await counter.catalogue.addProduct('P2'));
  const cellOf = (skuBusinessId: string) => [{ skuBusinessId, quantity: 1, unitPrice: 1 }];
  await expect(resolve({ ...line, allocations: cellOf(foreign) })).rejects.toThrow('规格已变更');
  // Goods with several SKUs need at least one cell; the quantity on the line can't stand in for
  // it.
  await expect(resolve({ ...line, allocations: undefined })).rejects.toThrow('请至少填写一个规格数量');
});

it('weighed goods are sold with the decimals of their unit', async () => {
  const productBusinessId = await counter.catalogue.addProduct('茶', { measureUnit: 'kg' });
  // A quarter of a kilogram at 80 comes to 20, so the quantity is not rounded to whole pieces.
  const line = { productBusinessId, quantity: 0.25, unitPrice: 80 };
  expect(await resolve(line)).toMatchObject({ measureUnit: 'kg', expectedTotal: 20 });
  // Measured goods refuse packs, a quantity as fine as 0.00001, and a list of allocations even
  // when it is empty.
  for (const change of [{ sellByPack: true }, { quantity: 0.00001 }, { allocations: [] }]) {
    await expect(resolve({ ...line, ...change })).rejects.toThrow('不支持');
  }
  await expect(resolve(line, { refuseMeasured: true })).rejects.toThrow('不支持');
});

it('a count takes what a sale does not', async () => {
  const productBusinessId = await counter.catalogue.addProduct('P1');
  const line = { productBusinessId, quantity: -1, unitPrice: 0 };
  await expect(resolve(line)).rejects.toThrow('请核对数量');
  // The options let a negative quantity through and leave prices out, so linePricing is empty and
  // the total is 0 rather than negative.
  const counted = await resolve(line, { allowNegativeQuantity: true, omitPrice: true });
  expect(counted).toMatchObject({ quantity: -1, unitPrice: 0, linePricing: {}, expectedTotal: 0 });
});
