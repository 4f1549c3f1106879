/*
 * Checks which SKUs a document finds, creates or refuses, and what its finished lines look like.
 * Each test adds products to a fresh test catalogue, and most send their lines through
 * `materialize`, which runs the materializer inside a catalogue write. The results are compared
 * with the returned items and with the stored rows. Within a test the steps build on each other,
 * since SKUs created by one write are found by the next.
 */
import { createMatrixSkuState, createSkuAllocation, type MatrixSkuState } from '@marwinto/shared/sku';
import { asPiecePrice } from '@marwinto/shared/units';
import { beforeEach, describe, expect, it } from 'vitest';
import { Color, Product, ProductSku } from '../database/index.ts';
import { SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { TestCatalogue } from '../products/testing/catalogue.ts';
import type { CartItem, MaterializationScene } from './cart-item.ts';
import { type SkuMaterializationContext, SkuMaterializer } from './materializer.ts';
import { buildSkuMaterializationKey } from './sku-registry.ts';

let catalogue: TestCatalogue;
let materializer: SkuMaterializer;
let costBaseline: number;

beforeEach(async () => {
  catalogue = await TestCatalogue.open();
  costBaseline = 7;
  // The cost baseline of 7 is what shows up as cost_price when a document brings no usable cost of
  // its own.
  materializer = new SkuMaterializer({
    ...catalogue,
    costPolicy: { resolveMaterializationCostBaseline: () => costBaseline },
  });
});

/** Cells by colour and size: `{ '红/M': 2 }`, with the ids that the page gives to what it doesn't know. */
function matrix(cells: Readonly<Record<string, number>>, entered?: number): MatrixSkuState {
  const allocations = Object.entries(cells).map(([spec, quantity]) => {
    const [color = '', size = ''] = spec.split('/');
    const cell = createSkuAllocation(
      { id: `temp_${color}`, name: color },
      { id: `temp_${size}`, name: size },
      quantity,
    );
    // `entered` applies to all cells of the matrix. It is left out when not given, so that the
    // cells fall back on the price of the line.
    return { ...cell, ...(entered !== undefined && { entered: asPiecePrice(entered) }) };
  });
  return createMatrixSkuState({
    allocations: Object.fromEntries(allocations.map((cell) => [cell.key, cell])),
  });
}

function materialize(
  scene: MaterializationScene,
  items: readonly CartItem[],
  context: Partial<SkuMaterializationContext> = {},
) {
  // A till needs no more than the right to trade.
  const permissions = ['sales.create', 'goods.purchase.create'];
  // The context is spread last, so a test can add a price resolver or replace one of the defaults.
  return catalogue.write(
    (tx) => materializer.ensureSkuEntities(items, { tenantId: TENANT, shopId: SHOP, scene, tx, ...context }),
    { permissions },
  );
}

describe('the SKUs of a document', () => {
  it('are found, and created once where they are missing', async () => {
    const productBusinessId = await catalogue.addProduct('A1', { specMode: 'multi', skus: ['红/M'] });
    const line: CartItem = { productBusinessId, specMode: 'multi', quantity: 5, unitPrice: 80 };
    // 蓝/L is missing and wanted by both lines, so it must be created just once. 绿/L has a quantity
    // of 0, and in a sale it may lead neither to a SKU nor to an item.
    const { items, skusByBusinessId } = await materialize('sales', [
      { ...line, id: '1', skuState: matrix({ '红/M': 3, '蓝/L': 2, '绿/L': 0 }) },
      { ...line, id: '2', skuState: matrix({ '蓝/L': 5 }, 75) },
    ]);
    const skus = catalogue.skus(productBusinessId);
    expect(Object.keys(skus)).toEqual(['红/M', '蓝/L']);
    expect(skus['蓝/L']).toMatchObject({ sku: 'A1__蓝__L', cost_price: 7 });
    // The first line splits into two items that share its id and its price of 80; the second keeps
    // the 75 entered on its cell.
    expect(items).toMatchObject([
      { id: '1', productCode: 'A1', colorName: '红', quantity: 3, unitPrice: 80 },
      { id: '1', skuBusinessId: skus['蓝/L']?.business_id, sizeName: 'L', quantity: 2, unitPrice: 80 },
      { id: '2', skuBusinessId: skus['蓝/L']?.business_id, quantity: 5, unitPrice: 75 },
    ]);
    // Three items stand on two SKUs, and the map lists each SKU once.
    expect([...skusByBusinessId.values()]).toEqual(Object.values(skus));
  });

  it('are those that lines name, whose products need not be known', async () => {
    const productBusinessId = await catalogue.addProduct('A1');
    const sku = catalogue.skus(productBusinessId)['均色/均码'];
    const named = { skuBusinessId: sku?.business_id, quantity: 2, unitPrice: 0, originalDetailId: 'sold' };
    // Three lines go in and two come out: the middle one names neither product nor SKU and is
    // dropped. The other two get product and code through their SKU.
    const { items } = await materialize('salesExchangeReturn', [
      named,
      { quantity: 1, unitPrice: 1 },
      { ...named, colorName: '红 ' },
    ]);
    expect(items).toMatchObject([
      { productBusinessId, productCode: 'A1', skuId: sku?.id, colorName: '均色', originalDetailId: 'sold' },
      { productBusinessId, colorName: '红', sizeName: '均码', unitPrice: 0 },
    ]);
  });

  it('come from the new products of the same write', async () => {
    const productBusinessId = crypto.randomUUID();
    const product = {
      id: crypto.randomUUID(),
      code: 'N1',
      cost_price: 1,
      retail_price: 2,
      is_pack_price: false,
    };
    // 红/M is prepared together with the product below, while 红/L is left for the materializer to
    // create.
    const skuState = matrix({ '红/M': 1, '红/L': 1 });
    const item: CartItem = { productBusinessId, specMode: 'multi', quantity: 2, unitPrice: 3, skuState };
    const { items } = await catalogue.write(async (tx) => {
      const { ops, skus } = catalogue.skuPipeline.prepare(TENANT, [
        { productBusinessId, product, colorName: '红', sizeName: 'M' },
      ]);
      // The prepared rows join the same transaction that the materializer writes to, so product
      // SKUs and document lines stand or fall together.
      tx.add(ops);
      const context = { tenantId: TENANT, shopId: SHOP, scene: 'purchase', tx } as const;
      const preparedProducts = new Map([[productBusinessId, product]]);
      return materializer.ensureSkuEntities([item], { ...context, preparedProducts, preparedSkus: skus });
    });
    // The costs tell the two origins apart: 1 is the product's cost, used for the prepared SKU,
    // and 3 is the purchase price of the line.
    expect(items.map((line) => [line.sku, line.costPrice])).toEqual([
      ['N1__红__M', 1],
      ['N1__红__L', 3],
    ]);
  });

  it('are priced by the document that needs them first', async () => {
    // The product's own cost of 4 appears in none of the expected prices, which shows that the
    // document or the baseline decides.
    const productBusinessId = await catalogue.addProduct('A1', { specMode: 'multi', costPrice: 4 });
    const line = (spec: string, unitPrice: number | undefined): CartItem => ({
      productBusinessId,
      specMode: 'multi',
      quantity: 1,
      unitPrice,
      skuState: matrix({ [spec]: 1 }),
    });
    await materialize('purchase', [line('红/M', 12.5)]);
    await materialize('purchase', [line('红/L', 12.5)], {
      resolveCreateSkuPrices: ({ unitPrice }) => ({ costPrice: unitPrice, retailPrice: 30 }),
    });
    // A count at price 0 gives no cost, so the baseline of 7 steps in; the next count, at 9, sets
    // the cost itself.
    await materialize('inventoryCheck', [line('蓝/M', 0)]);
    await materialize('inventoryCheck', [line('蓝/L', 9)]);
    const prices = Object.entries(catalogue.skus(productBusinessId)).map(([spec, sku]) => [
      spec,
      sku.cost_price,
      sku.retail_price,
    ]);
    // Retail is one and a half times the cost, as in 12.5 to 18.75, 7 to 10.5 and 9 to 13.5. The
    // 30 comes from the resolver passed in with the second purchase.
    expect(prices).toEqual([
      ['红/M', 12.5, 18.75],
      ['红/L', 12.5, 30],
      ['蓝/M', 7, 10.5],
      ['蓝/L', 9, 13.5],
    ]);
  });

  it('stay as they are when the document is refused', async () => {
    const productBusinessId = await catalogue.addProduct('A1', { specMode: 'multi' });
    const item: CartItem = {
      productBusinessId,
      specMode: 'multi',
      quantity: 1,
      skuState: matrix({ '红/M': 1 }),
    };
    await expect(materialize('sales', [item])).rejects.toThrow('「A1 红/M」：请填写单价');
    const unknown = { ...item, productBusinessId: undefined, isNewProduct: true, unitPrice: 1 };
    await expect(materialize('purchase', [unknown])).rejects.toThrow('SPU not found');
    // Both refused documents asked for 红/M, which would have needed a SKU and the colour 红, and
    // neither may remain.
    expect(catalogue.database.collection(ProductSku).query().count()).toBe(0);
    expect(catalogue.database.collection(Color).query().count()).toBe(1);
    // The same unpriced item passes as a transfer, with 0 as its price, so the missing price was
    // all that stopped the sale.
    await expect(materialize('inventoryTransfer', [item])).resolves.toMatchObject({
      items: [{ unitPrice: 0 }],
    });
  });
});

it('refuses goods that were deleted while they stood on the bill, by their name', async () => {
  const { database } = catalogue;
  const one = await catalogue.addProduct('A1');
  const many = await catalogue.addProduct('A2', { specMode: 'multi', skus: ['红/M'] });
  const { business_id: skuBusinessId } = Object.values(catalogue.skus(one))[0] ?? {};
  const sold = { quantity: 1, unitPrice: 9 };
  const single: CartItem = {
    ...sold,
    productBusinessId: one,
    productCode: 'A1',
    skuBusinessId,
    specMode: 'single',
  };
  const multi: CartItem = {
    ...sold,
    productBusinessId: many,
    specMode: 'multi',
    skuState: matrix({ '红/M': 1 }),
  };
  // Marks all rows of the table with direct SQL, which leaves the lines prepared above unchanged,
  // like a bill that was filled before the deletion.
  const remove = (model: typeof ProductSku | typeof Product) =>
    database.storage.run(`update ${model.table.name} set is_deleted = 1`, []);

  // SKUs go before products so that both messages can be seen: while the product still exists the
  // error speaks of its 规格, and afterwards of the product itself.
  remove(ProductSku);
  await expect(materialize('sales', [single])).rejects.toThrow('商品「A1」的规格已删除，请移除该商品。');
  remove(Product);
  await expect(materialize('sales', [single])).rejects.toThrow('商品「A1」已删除，请移除该商品。');
  await expect(materialize('purchase', [{ ...multi, productCode: 'A2' }])).rejects.toThrow(
    '商品「A2」已删除，请移除该商品。',
  );
});

describe('a line on the one SKU of its product', () => {
  // A single line whose lock lets it carry a matrix. Its cells only note colours and sizes, and
  // both stand on the default SKU.
  const registration: CartItem = {
    specMode: 'single',
    quantity: 3,
    unitPrice: 8,
    skuState: matrix({ '红/M': 1, '蓝/均码': 2 }),
    customFields: { skuQuantityModeLocked: true },
  };

  it('notes colours and sizes that exist from then on', async () => {
    const productBusinessId = await catalogue.addProduct('A1');
    const { items } = await materialize('sales', [{ ...registration, productBusinessId }]);
    const skuBusinessId = catalogue.skus(productBusinessId)['均色/均码']?.business_id;
    expect(items).toMatchObject([
      { skuBusinessId, sku: 'A1__默认', colorName: '红', sizeName: 'M', quantity: 1 },
      { skuBusinessId, colorName: '蓝', sizeName: '均码', quantity: 2 },
    ]);
    // Though no SKU was created for them, 红 and 蓝 are now stored as colours after the default 均色.
    const colors = catalogue.database.collection(Color).query().rows();
    expect(colors.map(({ name }) => name)).toEqual(['均色', '红', '蓝']);
  });

  it('shows the name under which stock is sold', async () => {
    const productBusinessId = await catalogue.addProduct('库存');
    const customFields = { inventorySale: true, displaySku: '尾货 A' };
    // These customFields replace those of the registration, so the lock is gone and the stock sale
    // flag alone accounts for the matrix.
    const { items } = await materialize('sales', [{ ...registration, productBusinessId, customFields }]);
    expect(items[0]).toMatchObject({ sku: '尾货 A', skuCode: '库存__默认' });
  });

  it('is refused with the SKU of another product', async () => {
    const productBusinessId = await catalogue.addProduct('A1');
    const other = catalogue.skus(await catalogue.addProduct('B1'))['均色/均码'];
    // The product is A1 but the SKU belongs to B1, and this mismatch must stop the sale.
    const item = { ...registration, productBusinessId, skuBusinessId: other?.business_id };
    await expect(materialize('sales', [item])).rejects.toThrow('默认规格不属于当前商品');
  });
});

describe('without connection', () => {
  it('a sale takes only what the catalogue has', async () => {
    const productBusinessId = await catalogue.addProduct('A1', {
      specMode: 'multi',
      skus: ['红/M', '均色/均码'],
    });
    const sale = (spec: string, line: Partial<CartItem> = {}) =>
      materialize('sales', [
        {
          productBusinessId,
          specMode: 'multi',
          quantity: 1,
          unitPrice: 1,
          skuState: matrix({ [spec]: 1 }),
          ...line,
        },
      ]);
    // Spread over the multi line, this turns it into a registration on the default SKU, which is
    // why the product above also has 均色/均码.
    const registration = { specMode: 'single', customFields: { skuQuantityModeLocked: true } } as const;
    catalogue.isOffline = true;
    await expect(sale('红/M')).resolves.toMatchObject({ items: [{ sku: 'A1__红__M' }] });
    await expect(sale('蓝/M')).rejects.toThrow('离线模式下不可新建 SKU，请只销售已有规格');
    await expect(sale('红/M', registration)).resolves.toMatchObject({ items: [{ sku: 'A1__默认' }] });
    // The default SKU exists, but the colour 蓝 doesn't, so the refusal concerns colours and sizes
    // and not a SKU.
    await expect(sale('蓝/M', registration)).rejects.toThrow('离线模式下不可新建颜色/尺码');
    catalogue.isOffline = false;
    // Once back online the sale that failed first goes through and creates its SKU.
    await expect(sale('蓝/M')).resolves.toMatchObject({ items: [{ sku: 'A1__蓝__M' }] });
  });
});

describe('counted and transferred quantities', () => {
  it('fit the unit of their product, unless they are on the books already', async () => {
    const productBusinessId = await catalogue.addProduct('A1');
    const rope = await catalogue.addProduct('绳', { measureUnit: 'm' });
    // The unit kg entered on the first line must give way to that of the product, which has none.
    // The rope's 2.25 fits its unit m in each call.
    const count = (quantity: number, bookQuantitySnapshot?: number) =>
      materialize('inventoryCheck', [
        { productBusinessId, quantity, bookQuantitySnapshot, measureUnit: 'kg' },
        { productBusinessId: rope, quantity: 2.25 },
      ]);
    // 1.5 is not a whole number of pieces, but it equals the books and passes; 2.5 against 1.5
    // below is a real change and fails.
    await expect(count(1.5, 1.5)).resolves.toMatchObject({
      items: [{ quantity: 1.5, measureUnit: undefined, bookQuantitySnapshot: 1.5 }, { measureUnit: 'm' }],
    });
    await expect(count(2.5, 1.5)).rejects.toThrow('商品「A1」的数量不符合商品单位精度');
    // A count may be negative, while a transfer of the same -2 is refused.
    await expect(count(-2)).resolves.toBeDefined();
    await expect(materialize('inventoryTransfer', [{ productBusinessId, quantity: -2 }])).rejects.toThrow(
      '精度',
    );
  });

  it('include the cells that were counted as empty', async () => {
    const productBusinessId = await catalogue.addProduct('A1', { specMode: 'multi' });
    const skuState = matrix({ '红/M': 0, '红/L': 4 });
    const { items } = await materialize('inventoryCheck', [
      { productBusinessId, specMode: 'multi', quantity: 0, skuState },
    ]);
    // The cell with 0 stays, unlike in a sale, and the line's own quantity of 0 has no influence
    // on the 4.
    expect(items.map((item) => item.quantity)).toEqual([0, 4]);
  });
});

describe('a write of its own', () => {
  const user = { tenantId: TENANT, userId: SELLER, permissions: ['*'] };

  it('completes lines, and gives the SKU of a colour and a size', async () => {
    const productBusinessId = await catalogue.addProduct('A1', { specMode: 'multi' });
    const { items } = await materializer.materializeSkuLines({
      ...user,
      shopId: SHOP,
      operatedBy: SELLER,
      scene: 'salesExchangeOut',
      items: [
        { productBusinessId, specMode: 'multi', quantity: 1, unitPrice: 1, skuState: matrix({ '红/M': 1 }) },
      ],
    });
    // 红/M exists since the write above, so it can be looked up without connection, and the space
    // in ' 红' doesn't matter. 蓝/M would have to be created and fails until the connection is back.
    catalogue.isOffline = true;
    const red = { ...user, productBusinessId, colorName: ' 红', sizeName: 'M' };
    await expect(materializer.materializeSku(red)).resolves.toMatchObject({
      business_id: items[0]?.skuBusinessId,
    });
    const blue = { ...red, colorName: '蓝' };
    await expect(materializer.materializeSku(blue)).rejects.toThrow('离线');
    catalogue.isOffline = false;
    const created = await materializer.materializeSku(blue);
    expect(created).toEqual(catalogue.skus(productBusinessId)['蓝/M']);
    expect(buildSkuMaterializationKey(productBusinessId, blue)).toBe(`${productBusinessId}__蓝__M`);
  });
});
