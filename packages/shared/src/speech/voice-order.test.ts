import { expect, it } from 'vitest';
import { normalizeProductSearchKeyword } from './voice-order.ts';

it.each([
  [undefined, ''],
  ['  ', ''],
  [' ａ１２３ ', 'A123'],
  ['一二三', '123'],
  ['a一二三', 'A123'],
  ['a12杠三五', 'A12-35'],
  ['A123一字肩', 'A123一字肩'],
  ['三件套', '三件套'],
  ['abー12', 'AB-12'],
])('%j is searched as %j', (text, keyword) => {
  expect(normalizeProductSearchKeyword(text)).toBe(keyword);
});
