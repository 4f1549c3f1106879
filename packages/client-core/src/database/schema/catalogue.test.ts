import type { Database } from '@marwinto/object-store';
import { beforeEach, describe, expect, it } from 'vitest';
import { Color, Product, ProductSku, ProductSkuSupplier, ProductSupplier, Size } from './catalogue.ts';
import { openMemoryDatabase, storeRows } from './testing/memory-database.ts';

const live = { tenant_id: 't', is_latest: true };
let database: Database;

beforeEach(() => {
  database = openMemoryDatabase();
});

describe('the spec mode of a product', () => {
  it.each([
    [null, '[Product.specMode] invalid value (businessId=coat): null'],
    ['matrix', '[Product.specMode] invalid value (businessId=coat): "matrix"'],
  ])('is not guessed from %j', async (stored, message) => {
    const [product] = await storeRows(database, Product, [{ business_id: 'coat', spec_mode: stored }]);
    expect(product?.specModeRaw).toBe(stored);
    expect(() => product?.specMode).toThrow(message);
  });

  it('keeps its value when another is refused', async () => {
    const [product] = await storeRows(database, Product, [{ business_id: 'coat', spec_mode: 'single' }]);
    const change = () =>
      product?.prepareUpdate((draft) => {
        draft.specMode = 'matrix' as 'multi';
      });
    expect(change).toThrow('[Product.specMode] invalid value (setter input): "matrix"');
    expect(product?.specMode).toBe('single');
  });
});

describe('the default SKU', () => {
  it.each([
    ['no-colour', 'no-size', true],
    ['red', 'no-size', false],
    ['no-colour', 'large', false],
    ['', 'no-size', false],
    ['no-colour', 'not pulled yet', false],
  ])('with colour %j and size %j: %s', async (color_id, size_id, isDefault) => {
    await storeRows(database, Color, [
      { id: 'no-colour', name: '均色' },
      { id: 'red', name: '红色' },
    ]);
    await storeRows(database, Size, [
      { id: 'no-size', name: '均码' },
      { id: 'large', name: 'L' },
    ]);
    const [sku] = await storeRows(database, ProductSku, [{ color_id, size_id }]);
    expect(sku?.isDefault()).toBe(isDefault);
  });
});

describe('the live rows of goods', () => {
  const sku = { ...live, business_id: 'coat-red', product_business_id: 'coat', sku: 'COAT__红色' };

  it('are found among older and deleted ones and those of other tenants', async () => {
    await storeRows(database, Product, [
      { ...live, id: 'old', business_id: 'coat', is_latest: false },
      { ...live, id: 'foreign', business_id: 'coat', tenant_id: 'other' },
      { ...live, id: 'current', business_id: 'coat' },
    ]);
    await storeRows(database, ProductSku, [
      { ...sku, id: 'red' },
      { ...sku, id: 'blue', business_id: 'coat-blue', sku: 'COAT__蓝色' },
      { ...sku, id: 'black', business_id: 'coat-black', sku: 'COAT' },
      { ...sku, id: 'gone', business_id: 'coat-gone', is_deleted: true },
    ]);
    const link = { ...live, business_id: 'link', product_business_id: 'coat' };
    const [ofProduct] = await storeRows(database, ProductSupplier, [link]);
    const [ofSku] = await storeRows(database, ProductSkuSupplier, [{ ...link, sku_business_id: 'coat-red' }]);

    expect(ofProduct?.fetchLatestProduct()?.id).toBe('current');
    expect(ofProduct?.getCurrentState()?.id).toBe(ofProduct?.id);
    expect(ofSku?.fetchLatestProduct()?.id).toBe('current');
    expect(ofSku?.fetchLatestSku()?.id).toBe('red');
    expect(ProductSku.getProductSkus(database, 't', 'coat').map(({ id }) => id)).toEqual([
      'black',
      'red',
      'blue',
    ]);
  });

  it('are gone with the deletion, while the history stays', async () => {
    const [deleted] = await storeRows(database, ProductSku, [
      { ...sku, sequence: 2, event_type: 'deleted', is_deleted: true },
      { ...sku, sequence: 1, event_type: 'created', is_latest: false },
    ]);
    expect(deleted?.getCurrentState()).toBeNull();
    expect(deleted?.getEventHistory().map(({ event_type }) => event_type)).toEqual(['created', 'deleted']);
  });
});
