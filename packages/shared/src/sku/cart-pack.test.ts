/*
 * Checks when a cart line starts by pack and how quantities and prices change between packs and
 * pieces. The tables pair ordinary conversions with ratios that can't form a pack, such as 1, 2.5
 * or null, where each function has its own fallback. The last test covers the stricter rule for
 * stock counts, which refuse the switch instead of rounding.
 */
import { describe, expect, it } from 'vitest';
import {
  convertCartDisplayUnitPrice,
  convertCartPackQuantity,
  fillsWholePacks,
  getPackQuantityStepDelta,
  resolveDefaultSellByPack,
  validateWholePackCheckQuantities,
} from './cart-pack.ts';

const SCENES = ['sales', 'salesReturn', 'salesExchange', 'purchase', 'purchaseReturn', 'check', 'transfer'];

describe('resolveDefaultSellByPack', () => {
  const product = { isPackPrice: true, packUnitName: '箱', packRatio: 12 };
  // Returns the scenes that start by pack, so one comparison covers the accepted and the refused
  // ones.
  const packScenes = (fields: Partial<typeof product>) =>
    SCENES.filter((scene) => resolveDefaultSellByPack({ ...product, ...fields, scene }));

  it('starts sales and purchases of a pack-priced product by pack', () => {
    expect(packScenes({})).toEqual(['sales', 'purchase', 'purchaseReturn']);
  });

  // Each row spoils one condition and leaves the other two met, which shows that all of them are
  // required.
  it.each([{ isPackPrice: false }, { packUnitName: '' }, { packRatio: 1 }])('never with %j', (fields) => {
    expect(packScenes(fields)).toEqual([]);
  });
});

it.each([
  [true, 6, 6],
  [true, 2.5, 1],
  [true, 1, 1],
  [false, 6, 1],
])('steps by pack %s at ratio %d: %d', (isPackPrice, ratio, expected) => {
  expect(getPackQuantityStepDelta(isPackPrice, ratio)).toBe(expected);
});

// Zero pieces count as zero whole packs, so [24, 0] passes, while a ratio of 1 is no pack at all
// and fails even for 24.
it.each([
  [[24, 0], 12, true],
  [[24, 30], 12, false],
  [[24], 1, false],
])('typed pieces %j at ratio %d are whole packs: %s', (pieces, ratio, expected) => {
  expect(fillsWholePacks(pieces, ratio)).toBe(expected);
});

// 30 pieces at 12 don't divide and become 1 pack, and -6 becomes 0. Towards pieces the sign stays:
// -1 pack is -12. With 2.5 or null as ratio the quantity comes back unchanged.
describe('switching between packs and pieces', () => {
  it.each([
    [24, 'pack', 12, 2],
    [30, 'pack', 12, 1],
    [0, 'pack', 12, 0],
    [-6, 'pack', 12, 0],
    [2, 'piece', 12, 24],
    [1.5, 'piece', 12, 18],
    [-1, 'piece', 12, -12],
    [7, 'pack', 2.5, 7],
    [7, 'piece', null, 7],
  ])('a quantity of %d to the %s at ratio %s: %d', (quantity, to, ratio, expected) => {
    expect(convertCartPackQuantity(quantity, to === 'piece', to === 'pack', ratio)).toBe(expected);
  });

  it.each([
    [10.005, true, 2, 20.01],
    [20.01, false, 2, 10.005],
    [0.333, true, 3, 1],
    [1, false, 3, 0.33333333],
    [1.234567895, true, 1, 1.2345679],
    [Number.NaN, false, null, 0],
  ])('a price of %d to the pack %s at ratio %s: %d', (price, toPack, ratio, expected) => {
    expect(convertCartDisplayUnitPrice(price, toPack, ratio)).toBe(expected);
  });
});

// The -0 must come out as plain 0, since toEqual tells the two apart. With 7 and 5 both loose, the
// first one is reported.
it('lets a stock count switch to packs only when it holds whole packs', () => {
  const names = { ratio: 6, baseUnitName: '件', packUnitName: '箱' };
  expect(validateWholePackCheckQuantities({ ...names, quantities: [12, -0, 18, -12] })).toEqual({
    ok: true,
    packQuantities: [2, 0, 3, -2],
  });
  expect(validateWholePackCheckQuantities({ ...names, quantities: [12, 7, 5] })).toEqual({
    ok: false,
    offendingQty: 7,
    error: '当前含零散件数（7件），无法按整箱切换，请调整为 6 的倍数或按件盘点',
  });
});
