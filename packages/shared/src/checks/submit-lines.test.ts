/*
 * Covers the checks that cart lines pass before submission, the amounts computed from them and the
 * checkout of a whole purchase. The tests start from a valid line or checkout and change only what
 * the case is about, so a failure points at one rule. Expected messages are written out in full
 * because the order of the checks decides which one appears.
 */
import { describe, expect, it } from 'vitest';
import { BusinessValidationError } from '../errors/business-validation.ts';
import { cellOf, pricedMatrix } from '../pricing/testing/priced-matrix.ts';
import { createSingleSkuState } from '../sku/sku-state.ts';
import {
  calculateSubmitCartLineAmount,
  coerceUnpricedSubmitCartLines,
  type SubmitCartLine,
  type SubmitLineRules,
  sumSubmitCartLineAmounts,
  validatePurchaseCartLinesForSubmit,
  validatePurchaseOrderCheckout,
  validateSubmitCartLinesForSubmit,
} from './submit-lines.ts';

/**
 * Valid as it stands and worth 2 × 10 = 20. The changes are spread last, so they replace these
 * values.
 */
const line = (changes: SubmitCartLine = {}): SubmitCartLine => ({
  productCode: 'A1',
  quantity: 2,
  unitPrice: 10,
  skuState: createSingleSkuState('s1'),
  ...changes,
});

/**
 * One cell holds 3 pieces and the other none. Without an argument the filled cell has no price,
 * while 0 is a price that was entered; the cases below depend on that difference.
 */
const matrixLine = (entered?: number): SubmitCartLine =>
  line({
    quantity: 3,
    skuState: pricedMatrix({ '红 M': { quantity: 3, entered }, '红 L': { quantity: 0 } }),
  });

describe('a submitted line', () => {
  // The columns are the case name, the line, the price kind, the rules and the expected message.
  // Where the rules are empty, the price kind decides about whole numbers: 1.5 pieces fail as
  // 'cost' and pass as 'retail'.
  it.each<[string, SubmitCartLine, 'cost' | 'retail', SubmitLineRules, string | undefined]>([
    ['no quantity', line({ quantity: ' ' }), 'retail', {}, '「A1」：请填写数量'],
    ['half a piece bought', line({ quantity: 1.5 }), 'cost', {}, '「A1」：数量必须为正整数'],
    ['half a piece sold', line({ quantity: 1.5 }), 'retail', {}, undefined],
    ['no number', line({ quantity: 'viele' }), 'retail', {}, '「A1」：数量必须大于 0'],
    ['half a kilogram bought', line({ quantity: 0.5, measureUnit: 'kg' }), 'cost', {}, undefined],
    [
      'too fine a length',
      line({ quantity: 1.255, measureUnit: 'cm' }),
      'cost',
      {},
      '「A1」：请填写符合商品单位精度的正数数量',
    ],
    ['a typed price', line({ unitPrice: '12.5' }), 'retail', {}, undefined],
    ['no price', line({ unitPrice: '' }), 'retail', { allowZeroPrice: true }, '「A1」：请填写单价'],
    ['a gift', line({ unitPrice: 0 }), 'retail', {}, '「A1」：单价必须大于 0'],
    ['an allowed gift', line({ unitPrice: 0 }), 'retail', { allowZeroPrice: true }, undefined],
    [
      'an amount below a cent',
      line({ unitPrice: 0.001 }),
      'retail',
      {},
      '「A1」：行金额无效，请检查数量与单价',
    ],
    ['an unpriced cell', matrixLine(), 'retail', { allowZeroPrice: true }, '「A1」：请为 红/M 填写单价'],
    ['a free cell', matrixLine(0), 'retail', {}, '「A1」：请为 红/M 填写单价'],
    ['an allowed free cell', matrixLine(0), 'retail', { allowZeroPrice: true }, undefined],
  ])('%s', (_, submitted, kind, rules, message) => {
    const check = () => validateSubmitCartLinesForSubmit([submitted], kind, rules);
    if (message === undefined) expect(check).not.toThrow();
    else expect(check).toThrow(new BusinessValidationError(message));
  });

  it('is named by its position when it has no product code', () => {
    const lines = [line(), line(), line({ productCode: '', quantity: null })];
    expect(() => validatePurchaseCartLinesForSubmit(lines)).toThrow('第 3 行：请填写数量');
    expect(() => validatePurchaseCartLinesForSubmit([])).toThrow('明细列表不能为空');
  });

  it('amounts to its priced cells, from the catalogue where they have no price of their own', () => {
    const skus = [{ colorId: '红', sizeId: 'M', costPrice: 6, retailPrice: 9 }];
    const unpriced = { ...matrixLine(), skus };
    // The cell's 3 pieces take the catalogue price of the kind asked for: 3 × 9 = 27 at retail and
    // 3 × 6 = 18 at cost. The row's own price of 10 plays no part.
    expect(calculateSubmitCartLineAmount(unpriced, 'retail')).toBe(27);
    expect(calculateSubmitCartLineAmount(unpriced, 'cost')).toBe(18);
    // 27 from the matrix plus 0.1 × 3 from a plain line, whose quantity is text and must be
    // converted.
    expect(sumSubmitCartLineAmounts([unpriced, line({ unitPrice: 0.1, quantity: '3' })], 'retail')).toBe(
      27.3,
    );
    expect(sumSubmitCartLineAmounts([], 'retail')).toBe(0);
  });
});

it('missing prices become zeros, and nothing else changes', () => {
  // 红 M has pieces but no price, so it alone gets a 0; 红 L keeps its history price of 5.
  const skuState = pricedMatrix({ '红 M': { quantity: 1 }, '红 L': { quantity: 1, history: 5 }, '蓝 M': {} });
  const original = line({ skuState, unitPrice: '12' });
  const [coerced] = coerceUnpricedSubmitCartLines([original], 'retail');
  // The row price was the text '12', which is not converted on this path, so it reads as missing.
  expect(coerced?.unitPrice).toBe(0);
  expect(coerced?.skuState).toEqual({
    ...skuState,
    allocations: { ...skuState.allocations, 红__M: { ...cellOf(skuState, '红 M'), entered: 0 } },
  });
  // The input line still holds the same state object, because the zeros go into a new one.
  expect(original.skuState).toBe(skuState);
});

it.each([
  [{}, undefined],
  [{ discountAmount: 20, payableAmount: 0 }, undefined],
  [{ discountAmount: 20.01 }, '优惠金额不能大于应收金额'],
  [{ payableAmount: -0.01 }, '扣除优惠后应付金额无效'],
  [{ paidAmount: 20.01 }, '付款金额不能大于应付金额'],
  [{ requirePaidPositive: true }, '本单付款金额必须大于 0'],
])('a purchase checkout with %o', (changes, message) => {
  // The base passes: one line of 2 × 10 matches the total of 20, with nothing paid yet. The limits
  // themselves are allowed, as the row with a discount of 20 and 0 payable shows.
  const checkout = {
    items: [line()],
    totalAmountBeforeDiscount: 20,
    discountAmount: 0,
    payableAmount: 20,
    paidAmount: 0,
    ...changes,
  };
  const check = () => validatePurchaseOrderCheckout(checkout);
  if (message === undefined) expect(check).not.toThrow();
  else expect(check).toThrow(message);
});
