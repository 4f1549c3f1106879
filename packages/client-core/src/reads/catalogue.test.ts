import { describe, expect, it } from 'vitest';
import {
  Color,
  Product,
  ProductSku,
  ProductSkuSupplier,
  ProductUnitConversion,
  Size,
} from '../database/index.ts';
import { TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import {
  collectExistingProductsForSuggestion,
  findDefaultSkuForProduct,
  getDefaultSkuStatusMap,
} from './default-skus.ts';
import {
  baseUnitDisplayFields,
  fetchProductBaseUnitsForHistoryBatch,
  fetchProductPackContext,
  fetchProductPackContextsBatch,
  parseMediaReferences,
} from './pack-contexts.ts';
import { attachSkuSupplierPrices } from './supplier-prices.ts';

describe('the pack context of a product', () => {
  it('says how it is sold', async () => {
    const database = openTestDatabase();
    await storeCurrentRows(
      database,
      Product,
      { business_id: 'socks', is_pack_price: true, base_unit_name: '双' },
      { business_id: 'cloth', is_pack_price: true, measure_unit: 'kg' },
      { business_id: 'odd', is_pack_price: true },
      { business_id: 'deleted', is_deleted: true, base_unit_name: '套' },
    );
    await storeCurrentRows(
      database,
      ProductUnitConversion,
      { product_business_id: 'socks', pack_ratio: 10, pack_unit_name: '包', last_modified: 2 },
      // Another device has given the same product a pack before.
      { product_business_id: 'socks', pack_ratio: 12, pack_unit_name: '盒', last_modified: 1 },
      { product_business_id: 'cloth', pack_ratio: 10, pack_unit_name: '包' },
      { product_business_id: 'odd', pack_ratio: 2.5, pack_unit_name: '包' },
      { product_business_id: 'deleted', pack_ratio: 6, pack_unit_name: '盒' },
    );
    const none = { productIsPackPrice: false, packRatio: null, packUnitName: null, measureUnit: null };
    const ids = ['socks', 'cloth', 'odd', 'deleted', null, 'socks'];
    expect(Object.fromEntries(fetchProductPackContextsBatch(database, TENANT, ids))).toEqual({
      socks: { ...none, productIsPackPrice: true, packRatio: 10, packUnitName: '包', baseUnitName: '双' },
      cloth: { ...none, measureUnit: 'kg' },
      odd: { ...none, productIsPackPrice: true },
      deleted: { ...none, packRatio: 6, packUnitName: '盒' },
    });
    expect(fetchProductPackContext(database, TENANT, '')).toEqual(none);
    expect([...fetchProductBaseUnitsForHistoryBatch(database, TENANT, ['deleted', 'odd'])].sort()).toEqual([
      ['deleted', '套'],
      ['odd', null],
    ]);
  });

  it.each([
    [null, '件', {}],
    [null, '双', { baseUnitName: '双', showBaseUnitPriceSuffix: true }],
    ['套', '件', { baseUnitName: '套', showBaseUnitPriceSuffix: true }],
    ['a/b', '件', {}],
  ])('shows %s over %s as %o', (own, common, fields) => {
    expect(baseUnitDisplayFields(own, common)).toEqual(fields);
  });
});

it('keeps the pictures that can be read', () => {
  const picture = { assetId: 'a0000000-0000-4000-8000-000000000009', originalKey: 'k' };
  expect(parseMediaReferences(JSON.stringify([7, picture]))).toEqual([picture]);
  for (const json of [null, '', '{}', '[{']) expect(parseMediaReferences(json)).toEqual([]);
});

it('finds the SKU that stands for a product without specifications', async () => {
  const database = openTestDatabase();
  await storeCurrentRows(database, Color, { id: 'one', name: '均色' }, { id: 'red', name: '红' });
  await storeCurrentRows(database, Size, { id: 'free', name: '均码' });
  await storeCurrentRows(
    database,
    ProductSku,
    { business_id: 'a-red', product_business_id: 'a', color_id: 'red', size_id: 'free' },
    { business_id: 'a-one', product_business_id: 'a', color_id: 'one', size_id: 'free' },
    { business_id: 'b', product_business_id: 'b' },
    { business_id: 'c', product_business_id: 'c', color_id: 'lost' },
    { business_id: 'd', product_business_id: 'd', is_deleted: true },
  );
  expect(findDefaultSkuForProduct(database, TENANT, 'a')?.business_id).toBe('a-one');
  expect(findDefaultSkuForProduct(database, TENANT, 'd')).toBeNull();
  expect(Object.fromEntries(getDefaultSkuStatusMap(database, TENANT, ['a-red', 'b', 'c', 'd']))).toEqual({
    'a-red': false,
    b: true,
    c: false,
  });
});

it('takes the price of the link that counts', async () => {
  const database = openTestDatabase();
  const link = (
    business_id: string,
    sku_business_id: string,
    supplier_price: number | null,
    last_modified = 1,
  ) => ({
    business_id,
    sku_business_id,
    supplier_id: 'mill',
    supplier_price,
    last_modified,
  });
  await storeCurrentRows(
    database,
    ProductSkuSupplier,
    link('b', 'red', 5),
    link('a', 'red', 6),
    link('c', 'blue', 7),
    link('d', 'blue', 8, 2),
    link('e', 'green', null),
  );
  const items = [{ skus: [{ id: 'red' }, { id: 'blue' }, { id: 'green', supplierPrice: 9 }] }, {}];
  expect(attachSkuSupplierPrices(database, TENANT, items, 'mill')).toEqual([
    {
      skus: [
        { id: 'red', supplierPrice: 6 },
        { id: 'blue', supplierPrice: 8 },
        { id: 'green', supplierPrice: 9 },
      ],
    },
    {},
  ]);
  expect(attachSkuSupplierPrices(database, TENANT, items, null)).toBe(items);
});

it('offers the codes of products on sale as context for a new name', async () => {
  const database = openTestDatabase();
  await storeCurrentRows(
    database,
    Product,
    { code: '连衣裙', status: 'active', last_modified: 1 },
    { code: '衬衫', status: 'active', last_modified: 2 },
    { code: '停售', status: 'inactive' },
    { code: ' ', status: 'active' },
  );
  const codes = collectExistingProductsForSuggestion({
    database,
    tenantId: TENANT,
    currentProductCode: '外套',
  });
  expect(codes).toEqual(['衬衫', '连衣裙']);
});
