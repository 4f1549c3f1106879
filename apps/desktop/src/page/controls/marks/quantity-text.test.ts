/*
 * Checks the text quantityText makes of numbers, null and strings with units.
 */
import { expect, it } from 'vitest';
import { quantityText } from './quantity-text.ts';

// The expected minus is the sign −, not the hyphen typed in; a range such as 2000-3000 stays
// untouched.
it.each([
  [26713.5, {}, '26,713.5'],
  [-1000, {}, '−1,000'],
  [1000, { signed: true }, '+1,000'],
  [1.23456, { decimals: 2 }, '1.23'],
  [0.12345, {}, '0.1235'],
  [null, {}, '—'],
  // With their units.
  ['-12000 件 · 2000.125 kg', {}, '−12,000 件 · 2,000.125 kg'],
  ['12000双', {}, '12,000双'],
  ['5 盒2000-3000', {}, '5 盒2000-3000'],
  ['****', {}, '****'],
])('writes %j with %j as %s', (quantity, options, text) => {
  expect(quantityText(quantity, options)).toBe(text);
});
