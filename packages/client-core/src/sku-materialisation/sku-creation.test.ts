/*
 * Runs the SKU creation pipeline against a catalogue that each test opens for itself. Nearly all
 * tests go through `create`, which prepares the requests inside a write and adds the resulting ops
 * there, so that later reads see what was really stored. The checks then look either at the ops,
 * to see what was found missing, or at the stored rows. Colours and SKUs are matched by name
 * rather than by id, and the tests that rename, delete or duplicate a colour depend on that.
 */
import { describe, expect, it } from 'vitest';
import { Color, ProductSku } from '../database/index.ts';
import { storeRows } from '../database/schema/testing/memory-database.ts';
import { TENANT } from '../database/testing/shop.ts';
import { TestCatalogue } from '../products/testing/catalogue.ts';
import type { SkuRequest } from './sku-creation.ts';
import { buildSkuMaterializationKey } from './sku-registry.ts';

/**
 * The pipeline only prepares rows, so the ops must be added in the same write. Returning the
 * prepared result lets a test compare it with what was stored.
 */
async function create(catalogue: TestCatalogue, requests: readonly SkuRequest[]) {
  return catalogue.write((tx) => {
    const prepared = catalogue.skuPipeline.prepare(TENANT, requests);
    tx.add(prepared.ops);
    return prepared;
  });
}

describe('the SKU creation pipeline', () => {
  it('creates each colour, size and SKU once, however its name was typed', async () => {
    const catalogue = await TestCatalogue.open();
    const productBusinessId = await catalogue.addProduct('A1', { specMode: 'multi', skus: ['红/M'] });
    // The first request finds the stored SKU. The second and third normalise to the same names,
    // 蓝_灰 and L, so they share one key. The last has no product and is dropped before planning, so
    // neither 绿 nor XL is created.
    const { ops, skus } = await create(catalogue, [
      { productBusinessId, colorName: '红', sizeName: 'M' },
      { productBusinessId, colorName: ' 蓝__灰 ', sizeName: 'L' },
      { productBusinessId, colorName: '蓝_灰', sizeName: 'L ' },
      { productBusinessId: '', colorName: '绿', sizeName: 'XL' },
    ]);
    expect(ops.map(({ raw }) => raw.name ?? raw.sku)).toEqual(['蓝_灰', 'L', 'A1__蓝_灰__L']);
    expect([...skus.values()]).toEqual(Object.values(catalogue.skus(productBusinessId)));
    // A new colour gets the highest sort order plus its index plus one: here 2 + 0 + 1.
    expect(ops[0]?.raw.sort_order).toBe(3);
  });

  it('takes a SKU for the same when another device has created its colour again', async () => {
    const catalogue = await TestCatalogue.open();
    const productBusinessId = await catalogue.addProduct('A1', { specMode: 'multi', skus: ['红/M'] });
    // There are now two rows named 红, and the SKU points to the id of the first. Its key is built
    // from the name, so the request still finds it.
    await storeRows(catalogue.database, Color, [{ tenant_id: TENANT, name: '红', sort_order: 9 }]);
    const { ops } = await create(catalogue, [{ productBusinessId, colorName: '红', sizeName: 'M' }]);
    expect(ops).toEqual([]);
  });

  it('takes no SKU whose colour was deleted for the default one', async () => {
    const catalogue = await TestCatalogue.open();
    const skus = ['红/均码', '均色/均码'];
    const productBusinessId = await catalogue.addProduct('A1', { specMode: 'multi', skus });
    // Without its colour name, the SKU 红/均码 falls back to the default names and gets the same key
    // as 均色/均码. The lookup puts fully named SKUs first, so the real default one keeps the key.
    await catalogue.database.write(() =>
      catalogue.database.storage.run(`update colors set is_deleted = 1 where name = '红'`),
    );
    const found = await create(catalogue, [{ productBusinessId }]);
    expect([...found.skus.values()]).toMatchObject([{ sku: 'A1__默认' }]);
  });

  it('gives a SKU a code of its own when a renamed colour has left its old name behind', async () => {
    const catalogue = await TestCatalogue.open();
    const productBusinessId = await catalogue.addProduct('A1', { specMode: 'multi', skus: ['红/M'] });
    catalogue.database.storage.run(`update colors set name = '大红' where name = '红'`);
    // No colour is called 红 any more, so both the colour and the SKU are created. The renamed SKU
    // still holds the code A1__红__M, which makes `takeFreeCode` move on to ~2.
    await create(catalogue, [{ productBusinessId, colorName: '红', sizeName: 'M' }]);
    expect(catalogue.skus(productBusinessId)).toMatchObject({
      '大红/M': { sku: 'A1__红__M' },
      '红/M': { sku: 'A1__红__M~2' },
    });
  });

  // A price in the request wins over the product's, and a retail price missing from both is
  // derived from the cost, as 14.99 is from 9.99. Zero counts as a given price: it is neither
  // replaced by the product's 5 nor by a suggestion.
  it.each([
    { given: {}, product: {}, stored: { cost_price: null, retail_price: null } },
    { given: { costPrice: 9.99 }, product: {}, stored: { cost_price: 9.99, retail_price: 14.99 } },
    { given: {}, product: { costPrice: 5, retailPrice: 9 }, stored: { cost_price: 5, retail_price: 9 } },
    {
      given: { costPrice: 0, retailPrice: 0 },
      product: { costPrice: 5 },
      stored: { cost_price: 0, retail_price: 0 },
    },
  ])('prices a new SKU: $given in $product', async ({ given, product, stored }) => {
    const catalogue = await TestCatalogue.open();
    const productBusinessId = await catalogue.addProduct('A1', { ...product, skus: [] });
    await create(catalogue, [{ productBusinessId, ...given }]);
    expect(catalogue.skus(productBusinessId)['均色/均码']).toMatchObject({ sku: 'A1__默认', ...stored });
  });

  it('builds on a product of the same write, and on no other that is missing', async () => {
    const catalogue = await TestCatalogue.open();
    const id = crypto.randomUUID();
    // The missing product makes `prepare` throw before any op is added, so the write stores no
    // SKU.
    await expect(create(catalogue, [{ productBusinessId: id }])).rejects.toThrow('Product not found');
    expect(catalogue.database.collection(ProductSku).query().count()).toBe(0);

    const product = {
      id: crypto.randomUUID(),
      code: 'B2',
      cost_price: 3,
      retail_price: null,
      is_pack_price: true,
    };
    // The id is the one that just failed. A product passed along with the request is used without
    // being looked up, so it need not be stored yet.
    const { skus } = await create(catalogue, [{ productBusinessId: id, product }]);
    expect(skus.get(buildSkuMaterializationKey(id))).toMatchObject({
      product_id: product.id,
      sku: 'B2__默认',
      cost_price: 3,
      is_pack_price: true,
    });
  });

  it('creates nothing twice in one write', async () => {
    const catalogue = await TestCatalogue.open();
    const [a, b] = [
      await catalogue.addProduct('A1', { specMode: 'multi' }),
      await catalogue.addProduct('B1', { specMode: 'multi' }),
    ];
    const red = { colorName: '红', sizeName: 'M' };
    // None of these rows is stored while the write runs, so a query alone would miss them. The
    // first call creates 红, M and a SKU for `a`, the second only a SKU for `b`, and the last two
    // find everything among the uncommitted rows.
    await catalogue.write((tx) => {
      for (const productBusinessId of [a, b, a]) {
        tx.add(catalogue.skuPipeline.prepare(TENANT, [{ productBusinessId, ...red }]).ops);
      }
      tx.add(catalogue.skuPipeline.prepareAttributesOnly(TENANT, [red]));
    });
    expect(catalogue.database.collection(Color).query().count()).toBe(2);
    expect(catalogue.database.collection(ProductSku).query().count()).toBe(2);
  });

  it('creates only the colours and sizes for lines that just note them', async () => {
    const catalogue = await TestCatalogue.open();
    const noted = await catalogue.write((tx) => {
      // An empty size becomes the default size, and default names are left out, so only 红 and M
      // remain, colours first.
      const ops = catalogue.skuPipeline.prepareAttributesOnly(TENANT, [
        { colorName: '红', sizeName: '' },
        { colorName: '均色', sizeName: 'M' },
      ]);
      tx.add(ops);
      return ops;
    });
    expect(noted.map(({ raw }) => raw.name)).toEqual(['红', 'M']);
  });
});
