import { describe, expect, it } from 'vitest';
import {
  type CartLine,
  createCartLine,
  fromAdminProduct,
  registerCartLineSpecs,
  updateCartLineQuantities,
  updateCartLineSkuPrice,
} from '../lines/index.ts';
import { findProduct } from '../testing/goods.ts';
import {
  buildCheckLinesPayload,
  buildPurchaseLinesPayload,
  buildSaleLinesPayload,
  buildTransferLinesPayload,
  findUncountedLine,
  formatCheckQuantityDiff,
  resolveLineBaseQuantity,
  sumCartLineTotals,
  summarizeCheckLines,
  validateCartLinesForSubmit,
} from './index.ts';

const line = (id: string, scene: CartLine['scene'] = 'sales', quantity?: number) =>
  createCartLine(fromAdminProduct(findProduct(id)), scene, quantity);
const taken = (each: CartLine, quantities: Record<string, number>) =>
  updateCartLineQuantities([each], each.productId, quantities)[0] as CartLine;
const M = 'M307-藏青M';
const L = 'M307-藏青L';

it('a bill counts each unit by itself', () => {
  const lines = [line('T118', 'sales', 2), line('W66', 'sales', 5), line('B08', 'sales', 1.5)];
  expect(sumCartLineTotals([...lines, line('M307')])).toEqual({
    totalQty: 8.5,
    grossAmount: 520.5,
    activeCount: 3,
    quantityText: '2 手 · 5 条 · 1.5 m · 0 件',
  });
  const [tee] = lines;
  expect(tee && resolveLineBaseQuantity(tee, 'T118-')).toBe(10);
});

describe('what is sent', () => {
  const [hoodie] = updateCartLineSkuPrice([taken(line('M307'), { [M]: 2, [L]: 3 })], 'M307', L, 90) as [
    CartLine,
  ];

  it('of a sale names the sizes taken and their average price', () => {
    expect(buildSaleLinesPayload([hoodie, line('T118', 'sales', 3)])).toEqual([
      {
        productId: 'M307',
        quantity: 5,
        unitPrice: 88,
        sellByPack: false,
        allocations: [
          { skuBusinessId: M, quantity: 2, unitPrice: 85 },
          { skuBusinessId: L, quantity: 3, unitPrice: 90 },
        ],
      },
      { productId: 'T118', quantity: 3, unitPrice: 140, sellByPack: true },
    ]);
    expect(buildPurchaseLinesPayload([line('W66')])).toEqual([
      { productBusinessId: 'W66', quantity: 1, unitPrice: 35.5 },
    ]);
  });

  it('goes from the smallest size on, however its product lists them', () => {
    const listed = { ...hoodie, skus: hoodie.skus.toReversed() };
    const [item] = buildSaleLinesPayload([listed]);
    expect(item?.allocations?.map(({ skuBusinessId }) => skuBusinessId)).toEqual([M, L]);
  });

  it('of registered colours tells the one SKU apart by them', () => {
    const registered = registerCartLineSpecs(line('W66', 'sales', 2), ['红', '蓝'], ['L'], () => '');
    const [item] = buildSaleLinesPayload([taken(registered, { 'W66-__蓝__L': 1 })]);
    expect(item?.allocations).toEqual([
      {
        skuBusinessId: 'W66-',
        registration: { colorName: '红', sizeName: 'L' },
        quantity: 2,
        unitPrice: 35.5,
      },
      {
        skuBusinessId: 'W66-',
        registration: { colorName: '蓝', sizeName: 'L' },
        quantity: 1,
        unitPrice: 35.5,
      },
    ]);
  });

  it('of a transfer leaves out what is empty, of a count nothing that was counted', () => {
    const moved = taken(line('M307', 'transfer'), { [M]: 2 });
    expect(buildTransferLinesPayload([moved])[0]?.allocations).toEqual([{ skuBusinessId: M, quantity: 2 }]);
    const counted = taken(line('M307', 'check'), { [M]: 0 });
    expect(buildCheckLinesPayload([counted])[0]?.allocations).toHaveLength(16);
    expect(buildCheckLinesPayload([counted])[0]?.allocations?.[0]).toEqual({
      skuBusinessId: M,
      actualQuantity: 0,
      bookQuantity: 18,
    });
  });
});

describe('a count', () => {
  it('tells the difference to the book in base units', () => {
    const lines = [{ ...line('W66', 'check'), qtyBySku: { 'W66-': 80 } }, line('T118', 'check')];
    expect(formatCheckQuantityDiff(lines)).toBe('-4 条 · 0 件');
    expect(summarizeCheckLines(lines)).toMatchObject({ skuCount: 2, totalActual: 1340, netDiff: -4 });
  });

  it('tells what is missing in one size although another has as much too many', () => {
    // The book stock is 18 and 24.
    const counted = taken(line('M307', 'check'), { [M]: 21, [L]: 21 });
    expect(summarizeCheckLines([counted])).toMatchObject({ netDiff: 0, gain: 3, loss: 3 });
  });

  it('that may not know the stock sends only what somebody has counted', () => {
    const product = fromAdminProduct(findProduct('M307'));
    const hidden = { ...product, skus: product.skus.map((sku) => ({ ...sku, stock: null })) };
    const blind = createCartLine(hidden, 'check');
    expect(findUncountedLine([blind])).toBe('多规格盘点请至少填写一个规格的实盘数量');
    const counted = taken(blind, { [L]: 0 });
    expect(findUncountedLine([counted])).toBeNull();
    expect(buildCheckLinesPayload([counted])).toEqual([
      { productBusinessId: 'M307', allocations: [{ skuBusinessId: L, actualQuantity: 0 }] },
    ]);
    expect(formatCheckQuantityDiff([counted])).toBeNull();
  });
});

it.each([
  [[], '请至少选择一个商品并填写数量'],
  [[line('M307')], '款号 M307 加绒连帽卫衣 数量为 0，请填写大于 0 的数量或移除该行'],
  [[{ ...line('W66'), quoteStatus: 'loading' as const }], '报价加载中，请稍候再提交'],
  [[line('W66')], '款号 W66 羊绒围巾 尚未获取当前客户报价，请重试报价或手动录入单价'],
  [updateCartLineSkuPrice([line('W66')], 'W66', 'W66-', 30), null],
])('what keeps a bill back: %#', (lines, problem) => {
  expect(validateCartLinesForSubmit(lines, undefined, { requiredCustomerId: 'chen' })).toBe(problem);
});
