/*
 * Checks the text made from a quantity, alone and as separate parts for sign, digits, unit and
 * editing. Ordinary values are rounded to the requested decimals, while a tiny value gets more
 * decimals so that it doesn't look like zero. Anything that isn't a finite number is shown as
 * zero.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { formatQuantityDisplay, formatQuantityNumber, resolveQuantityDisplay } from './quantity-display.ts';

describe('formatQuantityNumber', () => {
  // Decimals are cut to a whole number and held between 0 and 7: 9.8 becomes 7 and -3 becomes 0,
  // while NaN gives the default of 2.
  it.each([
    [1.234, {}, '1.23'],
    [1.5, {}, '1.5'],
    [1.005, {}, '1.01'],
    [2.675, {}, '2.68'],
    [0.995, {}, '1'],
    [999.996, { grouping: true }, '1,000'],
    [-1234567.8912, { grouping: true, decimals: 4 }, '-1,234,567.8912'],
    [-2.5, { decimals: 0 }, '-3'],
    [1.23456789, { decimals: 9.8 }, '1.2345679'],
    [1.6, { decimals: -3 }, '2'],
    [1.234, { decimals: Number.NaN }, '1.23'],
    [1e21, {}, `1${'0'.repeat(21)}`],
    [-0, {}, '0'],
    [Number.NaN, {}, '0'],
    [undefined, {}, '0'],
  ])('writes %d with %j as %s', (value, options, expected) => {
    expect(formatQuantityNumber(value, options)).toBe(expected);
  });

  // 0.0004 at 0 decimals is still 0 with 2 and 3, so it shows with 4. At 7 decimals 5e-8 rounds up
  // to a visible digit, but 4e-8 rounds to zero and gets the fixed smallest text, which is larger
  // than the value.
  it.each([
    [0.004, 2, '0.004'],
    [0.0004, 0, '0.0004'],
    [-0.005, 2, '-0.01'],
    [1e-9, 2, '0.000001'],
    [-1e-9, 3, '-0.000001'],
    [5e-8, 7, '0.0000001'],
    [4e-8, 7, '0.000001'],
  ])('never shows %d as zero', (value, decimals, expected) => {
    expect(formatQuantityNumber(value, { decimals })).toBe(expected);
  });

  it('reads back as the quantity when the decimals suffice', async () => {
    await fc.assert(
      fc.property(fc.integer({ min: -1e12, max: 1e12 }), fc.boolean(), (ticks, grouping) => {
        const quantity = ticks / 10_000;
        const text = formatQuantityNumber(quantity, { decimals: 4, grouping });
        // Commas must go before `Number` can read the text. Adding 0 turns -0 into 0, which `toBe`
        // would otherwise tell apart.
        expect(Number(text.replaceAll(',', ''))).toBe(quantity + 0);
      }),
    );
  });
});

describe('resolveQuantityDisplay', () => {
  it('gives the parts of a rounded quantity', () => {
    expect(resolveQuantityDisplay(1234.567, { grouping: true, signed: true, unit: '件' })).toEqual({
      numericText: '1,234.57',
      text: '+1,234.57',
      prefixText: '+',
      digitsText: '1,234.57',
      fullText: '+1,234.57件',
      editingText: '1,234.57',
      approximate: true,
      tiny: false,
      direction: 'positive',
    });
  });

  // The editing text spells out what the shown text gives up: 1.25e-9 is eight zeros after the
  // point and then 125. With 0 decimals even 0.3 is tiny, because it rounds to zero.
  it.each([
    [-0.004, {}, { text: '-0.004', digitsText: '0.004', editingText: '-0.004', tiny: true }],
    [1e-9, {}, { text: '0.000001', editingText: '0.000000001', tiny: true }],
    [-1.25e-9, { decimals: 3 }, { text: '-0.000001', editingText: '-0.00000000125', tiny: true }],
    [0.3, { decimals: 0 }, { text: '0.3', editingText: '0.3', tiny: true }],
  ])('keeps every digit of the tiny quantity %d for editing', (value, options, expected) => {
    expect(resolveQuantityDisplay(value, options)).toMatchObject({ ...expected, approximate: false });
  });

  it('puts no sign before zero', () => {
    // NaN is shown as zero, and a zero gets no plus even when signs are asked for.
    for (const zero of [0, -0, Number.NaN]) {
      const display = resolveQuantityDisplay(zero, { signed: true });
      expect(display).toMatchObject({ text: '0', direction: 'zero', tiny: false, approximate: false });
    }
  });
});

it('shows a quantity as its display parts do', () => {
  expect(formatQuantityDisplay(-2)).toBe('-2');
  expect(formatQuantityDisplay(3, { signed: true })).toBe('+3');
  // This is the shown text, not the editing text, so 1e-7 appears as the smallest text.
  expect(formatQuantityDisplay(0.0000001)).toBe('0.000001');
});
