import { type Database, eq, type RowOf } from '@marwinto/object-store';
import type { SaleStatus } from '@marwinto/shared/bridge';
import type { SpecMode } from '@marwinto/shared/sku';
import {
  authorizeRequiredUserSyncWrite,
  Color,
  createOfflineWritePolicy,
  type DbTransaction,
  dbWriteTransaction,
  latestByTenant,
  Product,
  ProductCategory,
  Size,
  type SyncWriteContext,
} from '../../database/index.ts';
import { storeRows } from '../../database/schema/testing/memory-database.ts';
import { SELLER, SHOP, TENANT } from '../../database/testing/shop.ts';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { fetchNamedSkus, type SkuRow } from '../../sku-materialisation/index.ts';
import { SkuCreationPipeline } from '../../sku-materialisation/sku-creation.ts';

export interface StoredProduct {
  readonly specMode?: SpecMode;
  /** Colour and size: `红/M`. */
  readonly skus?: readonly string[];
  readonly costPrice?: number;
  readonly retailPrice?: number;
  readonly measureUnit?: string;
  readonly isPackPrice?: boolean;
  readonly status?: SaleStatus;
}

/** A catalogue with the rows that every tenant starts from, and a manager who may do everything. */
export class TestCatalogue {
  readonly database: Database = openTestDatabase();
  readonly skuPipeline = new SkuCreationPipeline(this.database);
  isOffline = false;
  readonly offlineWrites = createOfflineWritePolicy({
    salesOnly: true,
    pending: () => false,
    isOffline: async () => this.isOffline,
  });

  static async open(): Promise<TestCatalogue> {
    const catalogue = new TestCatalogue();
    const seed = { tenant_id: TENANT, sort_order: 1 };
    await storeRows(catalogue.database, ProductCategory, [{ ...seed, name: '未分类' }]);
    await storeRows(catalogue.database, Color, [{ ...seed, name: '均色' }]);
    await storeRows(catalogue.database, Size, [{ ...seed, name: '均码' }]);
    return catalogue;
  }

  /** Answers the new product's business id. */
  async addProduct(code: string, product: StoredProduct = {}): Promise<string> {
    const [row] = await storeRows(this.database, Product, [
      {
        tenant_id: TENANT,
        business_id: crypto.randomUUID(),
        code,
        spec_mode: product.specMode ?? 'single',
        cost_price: product.costPrice ?? null,
        retail_price: product.retailPrice ?? null,
        measure_unit: product.measureUnit ?? null,
        is_pack_price: product.isPackPrice ?? false,
        status: product.status ?? 'active',
        is_latest: true,
        sequence: 1,
        event_type: 'created',
        event_id: crypto.randomUUID(),
      },
    ]);
    if (!row) throw new Error('no product was stored');
    const skus = product.skus ?? (product.specMode === 'multi' ? [] : ['均色/均码']);
    await this.write((tx) => {
      const requests = skus.map((spec) => {
        const [colorName, sizeName] = spec.split('/');
        return { productBusinessId: row.businessId, colorName, sizeName };
      });
      tx.add(this.skuPipeline.prepare(TENANT, requests).ops);
    });
    return row.businessId;
  }

  /** A write of the manager, in the read phase where documents complete the catalogue. */
  async write<Result>(
    read: (tx: DbTransaction) => Result | Promise<Result>,
    context: Partial<SyncWriteContext> = {},
  ): Promise<Result> {
    const permit = await this.offlineWrites.assertOfflineWriteAllowed('sales.order.create');
    return dbWriteTransaction(this.database, {
      authority: authorizeRequiredUserSyncWrite(permit, {
        tenantId: TENANT,
        shopId: SHOP,
        userId: SELLER,
        permissions: ['*'],
        ...context,
      }),
      read,
      writeSync: (result) => result as Result,
    });
  }

  product(productBusinessId: string): RowOf<Product> {
    const [row] = latestByTenant(this.database, Product, TENANT, eq('business_id', productBusinessId)).rows();
    if (!row) throw new Error(`${productBusinessId} is not in the catalogue`);
    return row;
  }

  /** The product's SKUs by colour and size. */
  skus(productBusinessId: string): Readonly<Record<string, SkuRow>> {
    const skus = fetchNamedSkus(this.database, TENANT, [productBusinessId]);
    return Object.fromEntries(skus.map(({ sku, colorName, sizeName }) => [`${colorName}/${sizeName}`, sku]));
  }
}
