import { describe, expect, it } from 'vitest';
import {
  buildCustomerOrderRequestSummary,
  buildWechatMiniOrderSpecLabel,
  formatWechatMiniBillingLineTexts,
  isCheckoutCatalogLineOrderable,
  isSameWechatMiniOrderIntent,
  isSameWechatMiniPricedOrderLines,
  overlayCatalogSkuRowsWithCustomerHistoryPrices,
  type PricedOrderLine,
  resolveWechatMiniSubmitLinePricing,
  validateWechatMiniPricedOrder,
} from './orders.ts';

it.each([
  ['红', 'XL', '红 / XL'],
  ['不分色', 'M', 'M'],
  [null, ' ', '默认规格'],
  [' 均色 ', '均码', '均色 / 均码'],
])('labels the spec %s, %s as %s', (colorName, sizeName, label) => {
  expect(buildWechatMiniOrderSpecLabel({ colorName, sizeName })).toBe(label);
});

it('shows a line sold by the pack in packs', () => {
  const line = {
    quantity: 24,
    unitPrice: 1.5,
    amount: 36,
    isPackPrice: true,
    packRatio: 12,
    packUnitName: '箱',
  };
  expect(formatWechatMiniBillingLineTexts(line)).toEqual({
    quantityText: '2 箱',
    unitPriceText: '¥18.00',
    lineText: '2 箱 × ¥18.00 = ¥36.00',
  });
});

it('shows a customer the price of the last trade, 0 too', () => {
  const row = (skuBusinessId: string, productBusinessId: string) => ({
    skuBusinessId,
    productBusinessId,
    unitPrice: 12,
  });
  const rows = [row('sku', 'free'), row('other', 'free'), row('other', 'other')];
  const prices = overlayCatalogSkuRowsWithCustomerHistoryPrices(rows, {
    skuLatestPieceByBusinessId: new Map([
      ['sku', 9],
      ['other', null],
    ]),
    productLatestPieceByBusinessId: new Map([['free', 0]]),
  });
  expect(prices.map(({ unitPrice }) => unitPrice)).toEqual([9, 0, 12]);
});

describe('a submitted line', () => {
  const line = { catalogRetailPrice: 1.5, baseQuantity: 24, packRatio: 12, catalogIsPackPrice: true };
  const inPieces = { isPackPrice: false, packRatio: null, packUnitName: null };

  it.each([
    [{}, { isPackPrice: true, packRatio: 12, packUnitName: '盒' }],
    [{ clientIsPackPrice: false }, inPieces],
    [{ packRatio: 1 }, inPieces],
    [{ packRatio: 2.5 }, inPieces],
    [
      { measureUnit: 'jin', clientIsPackPrice: true },
      { ...inPieces, packUnitName: '斤' },
    ],
  ])('with %j is priced %j', (change, pack) => {
    expect(resolveWechatMiniSubmitLinePricing({ ...line, ...change })).toEqual({
      unitPrice: 1.5,
      amount: 36,
      ...pack,
    });
  });

  it('needs a price', () => {
    expect(() => resolveWechatMiniSubmitLinePricing({ ...line, catalogRetailPrice: null })).toThrow(
      /^unitPrice/,
    );
  });
});

describe('a priced order', () => {
  const line: PricedOrderLine = {
    productBusinessId: 'p',
    skuBusinessId: 's',
    quantity: 3,
    unitPrice: 3.33,
    amount: 9.99,
    isPackPrice: false,
    packRatio: null,
    packUnitName: null,
  };
  const measured = (packUnitName: string, quantity: number) => ({
    ...line,
    packUnitName,
    quantity,
    unitPrice: 0,
    amount: 0,
  });

  it.each([[[]], [[line]], [[measured('kg', 1.2345)]]])('%j is valid', (lines) => {
    expect(() => validateWechatMiniPricedOrder(lines)).not.toThrow();
  });

  it.each([
    [{ ...line, quantity: 1.5 }, '商品数量与计量单位不符'],
    [{ ...line, quantity: 0 }, '商品数量与计量单位不符'],
    [measured('kg', 1.23456), '商品数量与计量单位不符'],
    [measured('cm', 1.234), '商品数量与计量单位不符'],
    [{ ...line, amount: 10 }, 'amount must equal lineAmount (expected 9.99, got 10)'],
  ])('%j is refused: %s', (fault, message) => {
    expect(() => validateWechatMiniPricedOrder([line, fault])).toThrow(message);
  });

  it('counts its products, not its lines', () => {
    const lines = [line, line, { ...line, productBusinessId: 'q' }];
    expect(buildCustomerOrderRequestSummary(lines)).toEqual({
      itemCount: 2,
      totalQuantity: 9,
      totalAmount: 29.97,
    });
  });

  it('is the same in any order, with a stored number as text', () => {
    const other = { ...line, skuBusinessId: 't' };
    expect(isSameWechatMiniPricedOrderLines([line, other], [other, { ...line, amount: '9.990' }])).toBe(true);
    expect(isSameWechatMiniPricedOrderLines([line, other], [line, line])).toBe(false);
    expect(isSameWechatMiniPricedOrderLines([line], [{ ...line, amount: 9.98 }])).toBe(false);
  });
});

it('recognises a repeated order by what is asked for', () => {
  const item = { skuBusinessId: 's', quantity: 3, isPackPrice: false };
  const order = { items: [item, { ...item, skuBusinessId: 't' }] };
  expect(isSameWechatMiniOrderIntent(order, { items: order.items.toReversed() })).toBe(true);
  expect(isSameWechatMiniOrderIntent(order, { ...order, remark: '' })).toBe(false);
  expect(isSameWechatMiniOrderIntent(order, { items: [item] })).toBe(false);
  expect(isSameWechatMiniOrderIntent(order, { items: [item, { ...item, measureUnit: 'kg' }] })).toBe(false);
});

it.each([
  [{ productDeleted: false, skuDeleted: false, productStatus: 'active' }, true],
  [{ productDeleted: false, skuDeleted: true, productStatus: 'active' }, false],
  [{ productDeleted: false, skuDeleted: false, productStatus: 'discontinued' }, false],
])('%j can be ordered: %s', (hit, isOrderable) => {
  expect(isCheckoutCatalogLineOrderable(hit)).toBe(isOrderable);
});
