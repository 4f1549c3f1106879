import { expect, it } from 'vitest';
import { isSamePackUnitName } from './pack-unit-name.ts';

it.each([
  ['香', '箱', true],
  [' 箱 ', '箱', true],
  ['B O X', 'box', true],
  ['大 香', '大箱', true],
  ['盒', '箱', false],
  ['箱', 'xiang1', false],
  ['', '', false],
  ['箱', '', false],
  [undefined, '箱', false],
])('hears %j for the pack unit %j: %s', (spoken, catalog, expected) => {
  expect(isSamePackUnitName(spoken, catalog)).toBe(expected);
});
