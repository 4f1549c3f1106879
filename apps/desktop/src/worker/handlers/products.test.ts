import { MANAGER, OTHER_MANAGER, StockRoom, SUPPLIER } from '@marwinto/client-core/inventory/testing';
import { ProductSearchService } from '@marwinto/client-core/search';
import type { ProductSaveInput } from '@marwinto/shared/bridge';
import { beforeEach, describe, expect, it } from 'vitest';
import { createHandlers, type HandlerDeps } from './index.ts';

let room: StockRoom;
let handlers: ReturnType<typeof createHandlers>;
beforeEach(async () => {
  room = await StockRoom.open();
  const { database, runtime } = room;
  const { tenantId } = MANAGER;
  const deps = { tenantId, database, runtime, archiveSearch: new ProductSearchService(database, tenantId) };
  handlers = createHandlers(deps as unknown as HandlerDeps);
});

async function save(code: string, product: Partial<ProductSaveInput> = {}, scope = MANAGER) {
  return handlers.saveProduct(scope, { code, specMode: 'single', ...product });
}

async function add(code: string, singleInitStock = 0): Promise<string> {
  const { businessId } = await save(code, { singleInitStock });
  return businessId;
}

const as = (...permissions: string[]) => ({ ...MANAGER, permissions });

describe('products', () => {
  it('come back as they were saved, to those who may see them', async () => {
    expect(await save('A1')).toMatchObject({ product: { code: 'A1' } });
    const clerk = as('goods.product.create');
    const { businessId, product } = await save('B2', {}, clerk);
    expect(product).toBeUndefined();
    const { products } = await handlers.searchProducts(MANAGER, 'b2');
    expect(products).toMatchObject([{ businessId, code: 'B2' }]);
    expect(await handlers.nameSuggestionContext(clerk, 'B')).toContain('B2');
    expect(await handlers.attributeSuggestions(MANAGER)).toEqual({ colors: [], sizes: [] });
  });

  it('go with their stock when the user says so', async () => {
    const id = await add('A1', 3);
    await expect(handlers.deleteProduct(MANAGER, id)).rejects.toThrow('仍有库存');
    const shops = { permissionsByShop: { [MANAGER.shopId]: ['*'] }, shopNameById: {} };
    await handlers.zeroAndDeleteProduct(MANAGER, id, shops);
    expect(await handlers.searchProducts(MANAGER, '')).toEqual({ products: [] });
  });

  it('leave the archive page by page', async () => {
    const [stocked, empty] = [await add('A1', 3), await add('A2')];
    const filter = { keyword: '', status: 'active', onlyWithStock: true } as const;
    await expect(handlers.batchProductPage(MANAGER, filter)).resolves.toEqual({
      items: [{ id: stocked, code: 'A1', specMode: 'single', retailPrice: null, totalStock: 3 }],
    });
    const { items } = await handlers.archiveProductPage(as('goods.product.view'), filter);
    expect(items.map(({ code, totalStock }) => [code, totalStock]).toSorted()).toEqual([
      ['A1', null],
      ['A2', null],
    ]);
    const seller = as('sales.create');
    await expect(handlers.archiveProductPage(seller, filter)).rejects.toThrow('无权查看商品');
    const all = { keyword: '', status: 'active', limit: 1 } as const;
    const first = await handlers.archiveProductPage(MANAGER, all);
    const second = await handlers.archiveProductPage(MANAGER, { ...all, cursor: first.nextCursor });
    expect([...first.items, ...second.items].map(({ code }) => code).toSorted()).toEqual(['A1', 'A2']);

    await handlers.batchProducts(MANAGER, { ids: [empty], operation: 'inactive' });
    expect(await handlers.readProduct(MANAGER, empty)).toMatchObject({ code: 'A2', status: 'inactive' });
    expect(await handlers.readProduct(MANAGER, 'gone')).toBeNull();
  });
});

describe('a scanned tag', () => {
  const skus = ['S', 'M'].map((sizeName) => ({ colorName: '红', sizeName }));
  const tag = (sizes: string, barcode: string) =>
    room.database.storage.run(`update product_skus set barcode = ? where sku like '${sizes}'`, [barcode]);

  it('names the one colour and size that it stands for', async () => {
    const { businessId, product } = await save('M3', { specMode: 'multi', barcode: '6901', skus });
    tag('M3%S', '6901-S');
    tag('M3%M', '6901-M');
    const medium = product?.skus.find(({ sizeName }) => sizeName === 'M')?.businessId;
    const scan = (code: string, scope = MANAGER) => handlers.lookupBarcode(scope, code);
    expect(scan('6901-m')).toMatchObject({ kind: 'hit', product: { businessId }, skuBusinessId: medium });
    expect(scan('6901')).not.toHaveProperty('skuBusinessId');
    expect(scan('901-M')).toEqual({ kind: 'miss' });
    // A user who may only sell has to scan as well, but sees no stock.
    expect(scan('6901-M', as('sales.create'))).toMatchObject({
      skuBusinessId: medium,
      product: { totalStock: null },
    });
  });

  it('that several sizes or styles share names none of them', async () => {
    const { businessId } = await save('M3', { specMode: 'multi', skus });
    await save('N4');
    tag('M3%', 'ALL');
    const product = expect.objectContaining({ businessId });
    expect(handlers.lookupBarcode(MANAGER, 'all')).toEqual({ kind: 'hit', identity: 'ALL', product });
    tag('%', 'ALL');
    expect(handlers.lookupBarcode(MANAGER, 'all')).toMatchObject({ kind: 'ambiguous', candidates: [{}, {}] });
  });
});

describe('a batch', () => {
  it('asks before it takes products off sale that are in stock, and again when the stock has changed', async () => {
    const ids = [await add('A1', 3), await add('A2')];
    const deactivate = (confirmation?: string) =>
      handlers.batchProducts(MANAGER, { ids: [...ids, ...ids], operation: 'inactive', confirmation });
    const asked = await deactivate();
    expect(asked).toEqual({
      processed: [],
      skipped: [],
      confirmation: expect.stringMatching(/^[0-9a-f]{64}$/),
      message: '选中的商品中有 1 个有库存（共 3 件），确定要下架吗？',
    });
    await room.buy([{ productBusinessId: ids[0] ?? '', quantity: 1, unitPrice: 1 }]);
    const askedAgain = await deactivate(asked.confirmation);
    expect(askedAgain.message).toContain('4 件');
    await expect(deactivate(askedAgain.confirmation)).resolves.toEqual({ processed: ids, skipped: [] });
  });

  it('passes over what it can not delete', async () => {
    const [stocked, empty] = [await add('A1', 3), await add('A2')];
    const batch = { ids: [stocked, empty], operation: 'delete' } as const;
    await room.transfer([{ productBusinessId: stocked, quantity: 1 }]);
    await expect(handlers.batchProducts(MANAGER, batch)).resolves.toEqual({
      processed: [empty],
      skipped: [stocked],
      reasons: { [stocked]: '库存：总店 2、分店 1' },
    });
    const seller = as('goods.product.delete');
    await expect(handlers.batchProducts(seller, batch)).resolves.toMatchObject({
      reasons: { [stocked]: '库存：总店、分店', [empty]: '已在别处删除' },
    });
    await expect(handlers.deleteProduct(MANAGER, stocked)).rejects.toThrow(
      'A1（总店 2、分店 1）仍有库存，请先清空库存后再删除',
    );
    await expect(handlers.batchProducts(as('goods.product.disable'), batch)).rejects.toThrow(
      '无权批量管理商品',
    );
  });
});

it('keeps partners and dictionaries', async () => {
  const { id } = await handlers.savePartner(MANAGER, { partnerType: 'customer', name: '李四' });
  const search = ['customer', '李四'] as const;
  expect(await handlers.searchPartners(as('sales.create'), ...search)).toMatchObject({ partners: [{ id }] });
  await handlers.deletePartner(MANAGER, 'customer', id);
  expect(await handlers.listPartners(MANAGER, ...search)).toMatchObject({ items: [] });
  expect(await handlers.listPartners(MANAGER, 'supplier', '')).toMatchObject({
    items: [{ id: SUPPLIER }],
    hasMore: false,
    kpi: { totalCount: 1 },
  });

  const entry = await handlers.createMasterData(MANAGER, { type: 'size', name: 'XL' });
  await handlers.updateMasterData(MANAGER, { type: 'size', name: 'XXL', ...entry });
  const { items } = await handlers.listMasterData(MANAGER, 'size');
  expect(items.map(({ name }) => name)).toContain('XXL');
  await expect(handlers.deleteMasterData(MANAGER, 'size', entry.id)).resolves.toEqual({
    ok: true,
  });
});

it('tells what was sold of a product', async () => {
  const bag = await add('B1', 9);
  await room.sell([{ productBusinessId: bag, quantity: 3, unitPrice: 20 }]);
  await room.void(await room.sell([{ productBusinessId: bag, quantity: 1, unitPrice: 20 }]));
  expect(handlers.productSalesQuantity(MANAGER, bag)).toEqual({
    total: 3,
    bySku: { [room.skuOf(bag)]: 3 },
  });
  expect(handlers.productSalesQuantity(OTHER_MANAGER, bag)).toEqual({ total: 0, bySku: {} });
  expect(() => handlers.productSalesQuantity(as('sales.view'), bag)).toThrow('无权查看商品');
});
