/*
 * Pins down the pricing, counting and submit rules of a cart line by tables of small changes to a
 * valid base case. Each row overrides only the fields that matter to it, so its result has to be
 * read together with the base object of its block. The submit messages are compared in full, which
 * also fixes the order in which the checks run.
 */
import { describe, expect, it } from 'vitest';
import {
  findDuplicateProductLine,
  type MatrixCartSubmitLine,
  type MatrixCartSubmitOptions,
  resolveCatalogDefaultPiecePrice,
  resolveCheckSkuBaseDiff,
  resolveHydratedSkuDisplayPrice,
  resolvePartnerSwitchFallbackDisplayPrice,
  validateMatrixCartSubmitLines,
} from './quote-merge.ts';

it('takes the catalogue price of the mode only', () => {
  const price = resolveCatalogDefaultPiecePrice;
  // A SKU price of 0 is a real price and wins over the product's 12.
  expect(price({ priceMode: 'cost', skuCostPrice: 0, productCostPrice: 12 })).toBe(0);
  expect(price({ priceMode: 'retail', productRetailPrice: 19.999999995 })).toBe(20);
  // Cost prices do not stand in for a missing retail price.
  expect(price({ priceMode: 'retail', skuCostPrice: 5, productCostPrice: 12 })).toBeNull();
});

describe('display price from a quote', () => {
  // The base case has a price of 27 entered by hand against a quote of 2.5 × 12 = 30 per pack.
  const quote = {
    allowPreserveEdits: true,
    wasPriceEdited: true,
    previousDisplayPrice: 27,
    activePiecePrice: 2.5,
    sellByPack: true,
    packRatio: 12,
  };

  // NaN is not null, so it still counts as a preserved edit and is then rounded to 0. A quoted
  // pack price of 28 wins over the 30 worked out from the piece price. In the last row the pack
  // conversion still runs with a ratio of 1 and cuts 1.2345 to 1.23.
  it.each([
    [{}, 27, 30, true],
    [{ allowPreserveEdits: false }, 30, 30, false],
    [{ wasPriceEdited: false }, 30, 30, false],
    [{ previousDisplayPrice: undefined }, 30, 30, false],
    [{ previousDisplayPrice: Number.NaN }, 0, 30, true],
    [{ wasPriceEdited: false, activePackPrice: 28 }, 28, 28, false],
    [{ wasPriceEdited: false, activePiecePrice: null }, 0, 0, false],
    [{ wasPriceEdited: false, sellByPack: false }, 2.5, 2.5, false],
    [{ wasPriceEdited: false, packRatio: 1, activePiecePrice: 1.2345 }, 1.23, 1.23, false],
  ])('with %o is %s', (change, displayPrice, defaultDisplayPrice, preservedManualEdit) => {
    expect(resolveHydratedSkuDisplayPrice({ ...quote, ...change })).toEqual({
      displayPrice,
      defaultDisplayPrice,
      preservedManualEdit,
    });
  });
});

// Here a ratio of 1 skips the pack conversion, so 1.2345 keeps its decimals. A catalogue entry
// without a price gives null even though a default of 28 is at hand. Without an entry, that
// default is dropped when it equals the old partner's history, and kept when the history says 26.
it.each([
  [{ hasCatalogEntry: true, catalogPiecePrice: 2.5 }, 30],
  [{ hasCatalogEntry: true, catalogPiecePrice: 1.2345, packRatio: 1 }, 1.2345],
  [{ hasCatalogEntry: true, catalogPiecePrice: null, currentDefaultDisplayPrice: 28 }, null],
  [{ currentDefaultDisplayPrice: 28, currentHistoryDisplayPrice: 28, sellByPack: false }, null],
  [{ currentDefaultDisplayPrice: 28, currentHistoryDisplayPrice: 26, sellByPack: false }, 28],
])('falls back when the partner changes: %o to %s', (change, price) => {
  const line = { hasCatalogEntry: false, hadPartnerHistory: true, sellByPack: true, packRatio: 12 };
  expect(resolvePartnerSwitchFallbackDisplayPrice({ ...line, ...change })).toBe(price);
});

it.each([
  [{ actualDisplayQty: 2, bookBaseQty: 20, sellByPack: true }, 24, 4],
  [{ actualDisplayQty: 2, sellByPack: true }, 24, null],
  [{ actualDisplayQty: -0, bookBaseQty: 3, sellByPack: false }, 0, -3],
])('counts %o', (counted, actualBaseQty, diffBaseQty) => {
  // `toStrictEqual` tells -0 from 0, so the last row fails unless the sign of the zero is removed.
  // The first row is 2 × 12 = 24 pieces, 4 more than the book's 20.
  expect(resolveCheckSkuBaseDiff({ ...counted, packRatio: 12 })).toStrictEqual({
    actualBaseQty,
    diffBaseQty,
  });
});

describe('submit checks', () => {
  // The second SKU has no price and a quantity of -1, so the price checks must pass over it;
  // otherwise the rows that expect null would fail.
  const line = (productCode: string, change: Partial<MatrixCartSubmitLine> = {}): MatrixCartSubmitLine => ({
    productBusinessId: productCode,
    productCode,
    totalQty: 2,
    quoteStatus: 'loaded',
    quotedCustomerId: 'C1',
    skus: [
      { skuBusinessId: 'S', defaultPrice: null },
      { skuBusinessId: 'unused', defaultPrice: null },
    ],
    qtyBySku: { S: 2, unused: -1 },
    priceBySku: {},
    ...change,
  });
  const byHand = { priceBySku: { S: 0 }, priceEditedBySku: { S: true } };
  // The base line is quoted for C1, so asking for C2 makes its quote the wrong one.
  const needsC2 = { requiredCustomerId: 'C2' };
  const notQuoted = '款号 A 尚未获取当前客户报价，请重试报价或手动录入单价';
  const unpriced = '款号 A 缺少单价，请明确录入后再提交';

  // In the row with a loading quote, line A comes first but the message names B, because
  // quantities are checked on all lines before quotes. An edited price of 0 is enough to replace a
  // failed quote, whereas a price of 5 without the edited flag is not.
  it.each<[string, MatrixCartSubmitLine[], MatrixCartSubmitOptions, string | null]>([
    ['no lines', [], {}, '请至少选择一个商品并填写数量'],
    ['no lines, own message', [], { emptyMessage: '空' }, '空'],
    ['a repeated product', [line('A'), line('A')], {}, null],
    [
      'a repeated product, refused',
      [line('A'), line('A')],
      { checkDuplicateProduct: true },
      '商品「A」在列表中出现多次，请合并后再提交',
    ],
    [
      'no quantity behind a loading quote',
      [line('A', { quoteStatus: 'loading' }), line('B', { totalQty: 0 })],
      needsC2,
      '款号 B 数量为 0，请填写大于 0 的数量或移除该行',
    ],
    ['a loading quote', [line('A', { quoteStatus: 'loading' })], needsC2, '报价加载中，请稍候再提交'],
    ['a quote for another partner', [line('A')], needsC2, notQuoted],
    ['a quote for the partner', [line('A')], { requiredCustomerId: 'C1' }, null],
    ['a failed quote', [line('A', { quoteStatus: 'failed' })], { requiredCustomerId: 'C1' }, notQuoted],
    ['a failed quote, priced by hand', [line('A', { quoteStatus: 'failed', ...byHand })], needsC2, null],
    ['a price not entered by hand', [line('A', { priceBySku: { S: 5 } })], needsC2, notQuoted],
    ['no price', [line('A')], { requirePrice: true }, unpriced],
    ['a price of 0', [line('A', { priceBySku: { S: 0 } })], { requirePrice: true }, null],
    [
      'a default price',
      [line('A', { skus: [{ skuBusinessId: 'S', defaultPrice: 3 }] })],
      { requirePrice: true },
      null,
    ],
  ])('answer %s', (_, lines, options, message) => {
    expect(validateMatrixCartSubmitLines(lines, options)).toBe(message);
  });

  it('neither report nor remember a line that may repeat', () => {
    const free = { productBusinessId: 'A', allowDuplicate: true };
    const item = { productBusinessId: 'A' };
    // Were the first exempt line remembered, the ordinary one after it would be reported as its
    // duplicate.
    expect(findDuplicateProductLine([free, item, free])).toBeNull();
    expect(findDuplicateProductLine([item, free, { ...item }])).toEqual(item);
  });
});
