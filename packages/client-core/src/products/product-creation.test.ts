/*
 * Runs the creation pipeline against a test catalogue and checks both what it returns and what is
 * stored afterwards. `sell` and `buy` stand for the two ways in: a sale without supplier links and
 * a purchase that records them. Both prepare the rows and add them within one write, so a refusal
 * during preparation leaves the catalogue as it was. Each test starts with a newly opened
 * catalogue and no enabled measure dimensions.
 */
import type { MeasureDimension } from '@marwinto/shared/units';
import { beforeEach, describe, expect, it } from 'vitest';
import { Product, ProductCategory, ProductSupplier, ProductUnitConversion } from '../database/index.ts';
import { TENANT } from '../database/testing/shop.ts';
import { buildSkuMaterializationKey } from '../sku-materialisation/index.ts';
import { ProductCreationPipeline } from './product-creation.ts';
import { TestCatalogue } from './testing/catalogue.ts';

let catalogue: TestCatalogue;
let pipeline: ProductCreationPipeline;
let measures: MeasureDimension[];

beforeEach(async () => {
  catalogue = await TestCatalogue.open();
  measures = [];
  // The reader is a closure over the variable, so a test may assign `measures` after the pipeline
  // has been built and still be heard.
  pipeline = new ProductCreationPipeline({ ...catalogue, readEnabledMeasureDimensions: () => measures });
});

/**
 * Derived from the method's signature, so the helpers follow it when the item type changes.
 */
type CatalogItem = Parameters<ProductCreationPipeline['prepareCatalogWithoutSupplierLinks']>[0][number];

/**
 * The smallest item that can be sold: a code and the single spec mode. `fields` come last and may
 * replace either.
 */
const item = (code: string, fields: Partial<CatalogItem> = {}): CatalogItem => ({
  identifierFields: [{ name: '款号', value: code }],
  specMode: 'single',
  ...fields,
});

function sell(...items: readonly CatalogItem[]) {
  return catalogue.write((tx) => {
    const context = { tenantId: TENANT, originBillNo: 'SO-1', permissions: ['*'] };
    const { ops, entities } = pipeline.prepareCatalogWithoutSupplierLinks(items, context);
    tx.add(ops);
    return entities;
  });
}

/**
 * Shared by all purchases in these tests, so a second purchase meets the links of the first.
 */
const supplierId = crypto.randomUUID();

function buy(...items: readonly (CatalogItem & { unitPrice?: number })[]) {
  return catalogue.write((tx) => {
    const context = { tenantId: TENANT, billNo: 'PO-1', supplierId, permissions: ['*'] };
    // The line is spread last, so a test can override the quantity of 1 and the price per piece.
    const lines = items.map((line) => ({ quantity: 1, isPackPrice: false, ...line }));
    tx.add(pipeline.prepare(lines, context).ops);
  });
}

const codes = () =>
  catalogue.database
    .collection(Product)
    .query()
    .rows()
    .map((product) => product.code);

describe('the new products of a document', () => {
  it('are created with their pack and SKUs', async () => {
    const businessId = crypto.randomUUID();
    const boxes = { isPackPrice: true, packRatio: 12, productBusinessId: businessId, costPrice: 9.99 };
    const red = { specMode: 'multi', colorName: '红', sizeName: 'M', retailPrice: 20 } as const;
    // The codes differ in case on purpose. `a1` is stored as `A1`, and `B1` and `b1` are one
    // product, which gets a SKU for each of the two sizes.
    const { products, skus } = await sell(
      item('a1', boxes),
      item('B1', red),
      item('b1', { ...red, sizeName: 'L' }),
    );

    const boxed = catalogue.product(businessId);
    // No retail price was given, so 14.99 is the one suggested from the cost of 9.99.
    expect(boxed).toMatchObject({
      code: 'A1',
      retail_price: 14.99,
      origin_bill_no: 'SO-1',
      is_pack_price: true,
    });
    expect(skus.get(buildSkuMaterializationKey(businessId))).toMatchObject({
      sku: 'A1__默认',
      cost_price: 9.99,
    });
    const packs = catalogue.database.collection(ProductUnitConversion).query().rows();
    // The item names no pack unit either, and 盒 is filled in.
    expect(packs).toMatchObject([{ product_business_id: businessId, pack_unit_name: '盒', pack_ratio: 12 }]);
    const multi = [...products.values()].find((product) => product.code === 'B1');
    expect(Object.keys(catalogue.skus(multi?.business_id ?? ''))).toEqual(['红/M', '红/L']);
  });

  it('are those of the catalogue where the code is known', async () => {
    // The product starts without SKUs. The sale adds its one SKU at the line's price of 9, while
    // the product keeps its own price of 5 and its spelling `a1`.
    const existing = await catalogue.addProduct('a1', { retailPrice: 5, skus: [] });
    const { products, skus } = await sell(item('A1', { retailPrice: 9 }));
    expect(codes()).toEqual(['a1']);
    expect([...products.keys()]).toEqual([existing]);
    expect(products.get(existing)?.retail_price).toBe(5);
    expect(skus.get(buildSkuMaterializationKey(existing))).toMatchObject({ retail_price: 9 });
  });

  it.each([
    ['已有款号 A1，请改款号或使用已有商品', { productBusinessId: crypto.randomUUID() }],
    ['库里的「A1」按件算，这单按公斤算。', { measureUnit: 'kg' }],
  ])('are refused where that is another product: %s', async (message, fields) => {
    await catalogue.addProduct('A1');
    // `B1` would be a valid new product. It must not be stored when a later line of the same
    // document is refused.
    await expect(sell(item('B1'), item('A1', fields))).rejects.toThrow(message);
    expect(codes()).toEqual(['A1']);
  });

  // In turn: a measured product while no dimension is enabled, a pack unit named like the default
  // base unit, and a pack price without a ratio.
  it.each([
    ['租户已关闭称重功能', { measureUnit: 'kg' }],
    ['商品「N1」：基本单位不能与包装单位重名', { packRatio: 6, packUnitName: '件' }],
    ['换算', { isPackPrice: true }],
  ])('are refused when they can not be sold so: %s', async (message, fields) => {
    await expect(sell(item('N1', fields))).rejects.toThrow(message);
    expect(codes()).toEqual([]);
  });

  it('are measured where the tenant does so', async () => {
    measures = ['weight'];
    await sell(item('茶', { measureUnit: 'jin' }));
    expect(codes()).toEqual(['茶']);
  });

  it('wait for the rows that every tenant gets', async () => {
    // With one of the categories deleted, the master data no longer count as complete, and
    // creation has to wait.
    await catalogue.write((tx) => {
      const category = catalogue.database.collection(ProductCategory).query().first();
      tx.add(
        category?.prepareUpdate((row) => {
          row.isDeleted = true;
        }),
      );
    });
    await expect(sell(item('A1'))).rejects.toThrow('基础资料尚未同步完成');
  });
});

describe("the supplier's price", () => {
  it('is kept with the product, and follows the purchases', async () => {
    // A function and not a value, because the links are read again after each purchase.
    const links = () =>
      catalogue.database
        .collection(ProductSupplier)
        .query()
        .rows()
        .map((link) => [link.supplier_id, link.supplier_price, link.is_default, link.event_type]);
    // `A1` has no price in its line, and its link is created with 0.
    await buy(item('A1'), { ...item('B1'), unitPrice: 3 });
    expect(links()).toEqual([
      [supplierId, 0, true, 'created'],
      [supplierId, 3, true, 'created'],
    ]);
    // `A1` is quoted at 0 again and its link stays as created; `B1` goes from 3 to 4, and the
    // event type records the change.
    await buy({ ...item('A1'), unitPrice: 0 }, { ...item('B1'), unitPrice: 4 });
    expect(links()).toEqual([
      [supplierId, 0, true, 'created'],
      [supplierId, 4, true, 'price_updated'],
    ]);
  });
});
