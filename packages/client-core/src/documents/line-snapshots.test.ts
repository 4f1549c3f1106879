import { describe, expect, it } from 'vitest';
import { Color, Product, ProductSku } from '../database/index.ts';
import { TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import {
  buildDocumentLineSnapshotCore,
  loadDocumentLineSnapshotsBySkuBusinessIds,
  type SnapshotLine,
} from './line-snapshots.ts';
import { storeCurrentRows } from './testing/rows.ts';

describe('the snapshot of a line', () => {
  it('names goods without specifications by the default ones', () => {
    const line = { skuBusinessId: 'sku', productCode: 'A1', skuCode: 'A1__默认', colorName: ' ' };
    expect(buildDocumentLineSnapshotCore(line)).toMatchObject({
      sku: 'A1__默认',
      colorName: '均色',
      sizeName: '均码',
    });
  });

  it.each<[SnapshotLine, string]>([
    [{ productBusinessId: 'product', productCode: 'A1', sku: 'A1' }, 'Missing skuBusinessId for product'],
    [{ skuBusinessId: 'sku', productCode: ' ', sku: 'A1' }, 'Missing productCode for sku'],
    [{ skuBusinessId: 'sku', productCode: 'A1' }, 'Missing sku for sku'],
  ])('is refused without its names: %o', (line, message) => {
    expect(() => buildDocumentLineSnapshotCore(line)).toThrow(message);
  });
});

describe('snapshots from the catalogue', () => {
  const load = loadDocumentLineSnapshotsBySkuBusinessIds;

  it('find what is stored and what the same write creates', async () => {
    const database = openTestDatabase();
    await storeCurrentRows(database, Product, { business_id: 'cloth', code: 'A1', measure_unit: 'm' });
    await storeCurrentRows(database, Color, { id: 'red', name: '红' });
    await storeCurrentRows(database, ProductSku, {
      business_id: 'stored',
      product_business_id: 'cloth',
      sku: 'A1__红',
      color_id: 'red',
    });
    const blue = database
      .collection(Color)
      .prepareCreateFromRaw({ id: 'blue', tenant_id: TENANT, name: '蓝' });
    const sku = database.collection(ProductSku).prepareCreateFromRaw({
      tenant_id: TENANT,
      business_id: 'new',
      product_business_id: 'cloth',
      sku: 'A1__蓝',
      color_id: 'blue',
    });

    const snapshots = load(database, TENANT, ['new', 'stored', 'new', ''], [blue, sku]);
    const common = { productBusinessId: 'cloth', productCode: 'A1', sizeName: '均码', measureUnit: 'm' };
    expect([...snapshots]).toEqual([
      ['new', { ...common, skuBusinessId: 'new', sku: 'A1__蓝', colorName: '蓝' }],
      ['stored', { ...common, skuBusinessId: 'stored', sku: 'A1__红', colorName: '红' }],
    ]);
  });

  it('are refused for goods that are gone', async () => {
    const database = openTestDatabase();
    await storeCurrentRows(
      database,
      ProductSku,
      { business_id: 'orphan', product_business_id: 'gone', sku: 'A1' },
      { business_id: 'deleted', product_business_id: 'gone', sku: 'A2', is_deleted: true },
    );
    expect(() => load(database, TENANT, ['deleted', 'unknown'])).toThrow(
      '[DocumentLineSnapshotBuilder] Missing product_skus for skuBusinessIds: deleted, unknown',
    );
    expect(() => load(database, TENANT, ['orphan'])).toThrow(
      'Missing product snapshot source for skuBusinessId orphan (productBusinessId=gone)',
    );
  });
});
