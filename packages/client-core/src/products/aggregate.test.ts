import { beforeEach, describe, expect, it } from 'vitest';
import { CostFallbackService, MovingAverageCostService, StockWriteCostPolicyService } from '../cost/index.ts';
import { OperationLog, ProductSupplier, StockMovement, Supplier } from '../database/index.ts';
import { storeRows } from '../database/schema/testing/memory-database.ts';
import { OTHER_SHOP, SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { OperationLogService } from '../master-data/index.ts';
import { SkuRefinementService } from '../sku-materialisation/index.ts';
import { ProductAggregate } from './aggregate.ts';
import { ProductCategoryPolicyService } from './category-policy.ts';
import { TestCatalogue } from './testing/catalogue.ts';

let catalogue: TestCatalogue;
let products: ProductAggregate;

beforeEach(async () => {
  catalogue = await TestCatalogue.open();
  const { database, offlineWrites } = catalogue;
  const fallback = new CostFallbackService(database, new MovingAverageCostService(database));
  products = new ProductAggregate({
    ...catalogue,
    log: new OperationLogService(database, offlineWrites),
    categoryPolicy: new ProductCategoryPolicyService(database),
    skuRefinement: new SkuRefinementService(database),
    costPolicy: new StockWriteCostPolicyService(database, fallback),
  });
});

describe('a product', () => {
  it('is created with its SKUs', async () => {
    const create = (
      ...[data, skus]: [Parameters<ProductAggregate['createSpu']>[1], { colorName: string }[]?]
    ) =>
      catalogue.write((tx) => {
        const { ops, productBusinessId } = products.createSpu(TENANT, data, skus, SELLER);
        tx.add(ops);
        return productBusinessId;
      });
    const single = await create({ code: ' 短袖a1 ', specMode: 'single', barcode: '６９０１' }, [
      { colorName: '红' },
    ]);
    expect(catalogue.product(single)).toMatchObject({
      code: '短袖A1',
      pinyin: 'duanxiu',
      barcode: '6901',
      cost_price: 0,
      retail_price: null,
      status: 'active',
    });
    expect(catalogue.skus(single)).toMatchObject({ '均色/均码': { sku: '短袖A1__默认', retail_price: 0 } });

    const multi = await create({ code: 'B1', specMode: 'multi', retailPrice: 9 }, [
      { colorName: '红' },
      { colorName: '红 ' },
    ]);
    expect(catalogue.skus(multi)).toMatchObject({ '红/均码': { retail_price: 9 } });
    expect(catalogue.skus(await create({ code: 'C1', specMode: 'multi' }))).toEqual({});
    const logs = catalogue.database.collection(OperationLog).query().rows();
    expect(logs.map((log) => log.action)).toEqual(['create_spu', 'create_spu', 'create_spu']);
  });

  it('changes in place, but for its code', async () => {
    const id = await catalogue.addProduct('A1', { retailPrice: 9, costPrice: 5 });
    await catalogue.write((tx) => {
      tx.add(products.updateSpu(TENANT, id, { code: 'A1', costPrice: 6, retailPrice: null }, SELLER));
    });
    expect(catalogue.product(id)).toMatchObject({ cost_price: 6, retail_price: 9, event_type: 'updated' });
    expect(() => products.updateSpu(TENANT, id, { code: 'B1' })).toThrow('必须通过重命名命令完成');
    expect(() => products.updateSpu(TENANT, id, { costPrice: -1 })).toThrow();
    expect(() => products.updateSpu(TENANT, 'gone', {})).toThrow('SPU not found: gone');
  });

  it('takes its SKUs along when it is deleted', async () => {
    const id = await catalogue.addProduct('A1', { specMode: 'multi', skus: ['红/M', '红/L'] });
    await catalogue.write((tx) => tx.add(products.deleteSpu(TENANT, id, SELLER)));
    expect(() => catalogue.product(id)).toThrow();
    expect(catalogue.skus(id)).toEqual({});
  });

  it('names its suppliers, the usual one first', async () => {
    const id = await catalogue.addProduct('A1');
    const [usual, other] = await storeRows(catalogue.database, Supplier, [{ name: '甲' }, { name: '乙' }]);
    const link = { tenant_id: TENANT, product_business_id: id, is_latest: true };
    await storeRows(catalogue.database, ProductSupplier, [
      { ...link, supplier_id: 'gone' },
      { ...link, supplier_id: other?.id },
      { ...link, supplier_id: usual?.id, is_default: true },
    ]);
    expect(products.getProductSuppliers(TENANT, id).map((supplier) => supplier.supplierName)).toEqual([
      '甲',
      '乙',
    ]);
  });
});

describe('a SKU', () => {
  it('is created once, and deleted only when no shop has it in stock', async () => {
    const id = await catalogue.addProduct('A1', { specMode: 'multi' });
    const create = () =>
      catalogue.write((tx) => {
        const { ops, sku } = products.createSku(TENANT, id, { colorName: '红', sizeName: 'M', costPrice: 2 });
        tx.add(ops);
        return sku;
      });
    const sku = await create();
    await expect(create()).resolves.toEqual(catalogue.skus(id)['红/M']);
    expect(products.isDefaultSku(TENANT, sku.business_id)).toBe(false);

    const movement = { tenant_id: TENANT, sku_business_id: sku.business_id };
    await storeRows(catalogue.database, StockMovement, [
      { ...movement, shop_id: SHOP, quantity: 2 },
      { ...movement, shop_id: SHOP, quantity: -2 },
      { ...movement, shop_id: OTHER_SHOP, quantity: -1 },
    ]);
    expect(() => products.deleteSku(TENANT, sku.business_id)).toThrow(
      `SKU still has non-zero inventory in shop ${OTHER_SHOP}: -1`,
    );
    await storeRows(catalogue.database, StockMovement, [{ ...movement, shop_id: OTHER_SHOP, quantity: 1 }]);
    await catalogue.write((tx) => tx.add(products.deleteSku(TENANT, sku.business_id)));
    expect(catalogue.skus(id)).toEqual({});
  });
});
