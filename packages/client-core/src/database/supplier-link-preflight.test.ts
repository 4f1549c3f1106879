import { type Database, generateId, type Model, type ModelClass } from '@marwinto/object-store';
import { describe, expect, it } from 'vitest';
import { Product, ProductSku, ProductSkuSupplier } from './schema/catalogue.ts';
import { Supplier } from './schema/partners.ts';
import { authorizeSeller, TENANT } from './testing/shop.ts';
import { openTestDatabase } from './testing/test-database.ts';
import { authorizeSystemSyncWrite, type DbWriteAuthority } from './write-authority.ts';
import { dbWriter } from './writer.ts';

const [product, sku, supplier] = [generateId(), generateId(), generateId()];
const system = authorizeSystemSyncWrite('sync_replay');

const rowOf = <M extends Model>(database: Database, model: ModelClass<M>, row: Partial<M['raw']>) =>
  database.collection(model).prepareCreateFromRaw({ tenant_id: TENANT, ...row });
const head = (businessId: string) => ({
  business_id: businessId,
  sequence: 1,
  event_type: 'created',
  event_id: generateId(),
  is_latest: true,
});
const productRow = (database: Database, change: Partial<Product['raw']> = {}) =>
  rowOf(database, Product, {
    ...head(product),
    code: 'A1',
    status: 'active',
    spec_mode: 'single',
    ...change,
  });
const skuRow = (database: Database, productId = product) =>
  rowOf(database, ProductSku, { ...head(sku), product_business_id: productId, sku: 'A1__默认' });
const supplierRow = (database: Database, change: Partial<Supplier['raw']> = {}) =>
  rowOf(database, Supplier, { id: supplier, name: '东莞制衣', ...change });
const linkRow = (database: Database, change: Partial<ProductSkuSupplier['raw']> = {}) =>
  rowOf(database, ProductSkuSupplier, {
    ...head(generateId()),
    product_business_id: product,
    sku_business_id: sku,
    supplier_id: supplier,
    ...change,
  });

type Rows = (database: Database) => Model[];

function write(database: Database, rows: Rows, authority: DbWriteAuthority): Promise<void> {
  return dbWriter(database, () => ({ ops: rows(database), result: undefined }), authority);
}

describe('the links of a SKU to its suppliers', () => {
  it.each<[string, Rows, Rows, string | undefined]>([
    [
      'all in one write',
      () => [],
      (db) => [linkRow(db), supplierRow(db), skuRow(db), productRow(db)],
      undefined,
    ],
    [
      'all stored before',
      (db) => [supplierRow(db), skuRow(db), productRow(db)],
      (db) => [linkRow(db)],
      undefined,
    ],
    ['a deleted link to nothing', () => [], (db) => [linkRow(db, { is_deleted: true })], undefined],
    ['no SKU', (db) => [supplierRow(db), productRow(db)], (db) => [linkRow(db)], 'SKU parent not found'],
    [
      'the SKU of another product',
      (db) => [supplierRow(db), productRow(db), skuRow(db, generateId())],
      (db) => [linkRow(db)],
      'does not belong to productBusinessId',
    ],
    [
      'a product that is deleted in the same write',
      (db) => [supplierRow(db), skuRow(db), productRow(db)],
      (db) => {
        const stored = db.collection(Product).query().first();
        const deletion = stored?.prepareUpdate((row) => {
          row.isDeleted = true;
        });
        return [linkRow(db), ...(deletion ? [deletion] : [])];
      },
      'Product parent not found',
    ],
    [
      'a supplier of another tenant',
      (db) => [supplierRow(db, { tenant_id: generateId() }), skuRow(db), productRow(db)],
      (db) => [linkRow(db)],
      'Supplier not found',
    ],
  ])('a SKU is linked to a supplier: %s', async (_, stored, written, refusal) => {
    const database = openTestDatabase();
    const user = await authorizeSeller({ permissions: ['*'] });
    await write(database, stored, system);
    const result = write(database, written, user);
    if (!refusal) return expect(result).resolves.toBeUndefined();
    await expect(result).rejects.toThrow(
      new RegExp(`^数据不符合同步提交要求，未写入本地数据库：.*${refusal}`),
    );
    expect(database.collection(ProductSkuSupplier).query().count()).toBe(0);
    await write(database, written, system);
    expect(database.collection(ProductSkuSupplier).query().count()).toBe(1);
  });
});
