/*
 * Pins the exact wording that users see for figures they may or may not view. The value tests feed
 * one input through the formatter with the right and without it, so the open and the masked form
 * stand side by side. The stock tests cover the question asked before products go off sale and the
 * shortage notice, where the unit of the goods decides what is printed.
 */
import { describe, expect, it } from 'vitest';
import { measureFromCatalog } from '../units/quantity-measure.ts';
import {
  buildDeactivateInventoryConfirmMessage,
  formatInventoryShortageMessage,
  formatSensitiveInventory,
  formatSensitiveInventoryWithSkuCount,
  formatSensitiveValue,
  sensitivePositiveValueStyle,
} from './sensitive-values.ts';

describe('a sensitive value', () => {
  // The percent rows show binary rounding: 0.125 is an exact tie and goes up to 0.13, while 1.005
  // is stored slightly below its decimal value and stays at 1.00.
  it.each([
    ['currency', 1234.5, '¥1,234.5', '¥**'],
    ['currency', -20, '¥-20', '¥**'],
    ['currency', 0, '¥0', '¥**'],
    ['percent', 0.125, '0.13%', '**%'],
    ['percent', -0.125, '-0.13%', '**%'],
    ['percent', 1.005, '1.00%', '**%'],
    ['phone', '13812345678', '13812345678', '138****5678'],
    ['phone', '1234567', '1234567', '****'],
    ['phone', '12345678', '12345678', '123****5678'],
    ['phone', undefined, '', '****'],
    ['text', 0, '0', '****'],
    ['text', '', '', '****'],
  ] as const)('%s %s reads %j, masked %j', (kind, value, shown, masked) => {
    expect(formatSensitiveValue({ kind, value, allowed: true })).toBe(shown);
    expect(formatSensitiveValue({ kind, value, allowed: false })).toBe(masked);
    expect(formatSensitiveValue({ kind, value, allowed: false, mask: '—' })).toBe('—');
    // An empty mask counts as no mask, so the kind's own form comes back.
    expect(formatSensitiveValue({ kind, value, allowed: false, mask: '' })).toBe(masked);
  });

  it('masks only the stock beside a SKU count', () => {
    expect(formatSensitiveInventory(undefined, true)).toBe('');
    expect(formatSensitiveInventoryWithSkuCount(12, 3, true)).toBe('12/3');
    // Missing stock reads as 0 here, whereas the plain stock text above is empty; an SKU count of
    // 0 reads as 1.
    expect(formatSensitiveInventoryWithSkuCount(undefined, 0, true)).toBe('0/1');
    expect(formatSensitiveInventoryWithSkuCount(12, 3, false)).toBe('****/3');
  });

  it('is highlighted only when it is seen and above zero', () => {
    const styles = [
      [true, 1],
      [true, 0],
      [true, undefined],
      [false, 1],
    ] as const;
    expect(styles.map(([canView, value]) => sensitivePositiveValueStyle(canView, value, 'red'))).toEqual([
      'red',
      undefined,
      undefined,
      undefined,
    ]);
  });
});

describe('taking products with stock off sale', () => {
  const pieces = [{ inventory: 3 }, { inventory: 2 }];
  const kilograms = { inventory: 3.75, measureUnit: 'kg' };

  // Pieces add up to 3 + 2 = 5; with kilograms among them no common total exists, so only the
  // number of products is named.
  it.each([
    [pieces, true, '选中的商品中有 2 个有库存（共 5 件），确定要下架吗？'],
    [pieces, false, '选中的商品中有 2 个仍有库存，确定要下架吗？'],
    [[...pieces, kilograms], true, '选中的商品中有 3 个仍有库存，确定要下架吗？'],
  ])('asks about a batch', (units, canViewQuantity, message) => {
    expect(buildDeactivateInventoryConfirmMessage({ scope: 'batch', units, canViewQuantity })).toBe(message);
  });

  it.each([
    [true, '该商品还有 3.75 kg库存，确定要下架吗？'],
    [false, '该商品仍有库存，确定要下架吗？'],
  ])('asks about one product', (canViewQuantity, message) => {
    const options = { scope: 'single', units: [kilograms], totalQuantity: 3.75, canViewQuantity } as const;
    expect(buildDeactivateInventoryConfirmMessage(options)).toBe(message);
  });
});

it('names the stock of a shortage in the unit of the goods', () => {
  const centimetres = measureFromCatalog({ measureUnit: 'cm' }, {});
  // 1.005 becomes 1.01 here, unlike the percent row above, because a continuous measure goes
  // through the quantity formatter.
  expect(formatInventoryShortageMessage(1.005, true, centimetres)).toBe('库存1.01cm');
  expect(formatInventoryShortageMessage(2.5)).toBe('库存2.5');
  expect(formatInventoryShortageMessage(2.5, false, centimetres)).toBe('库存不足');
});
