import type { ProductUnits } from '@marwinto/shared/bridge';
import { afterEach, expect, it } from 'vitest';
import { setDefaultUnit } from '../../state/index.ts';
import { stockText } from './stock-text.ts';

afterEach(() => setDefaultUnit(undefined));

it.each<readonly [Partial<ProductUnits>, string]>([
  [{}, '1,061 双'],
  [{ packRatio: 6, packUnitName: '手' }, '1,061 双'],
  [{ baseUnitName: '条' }, '1,061 条'],
  [{ measureUnit: 'm' }, '1,061 m'],
])('counts the stock of goods with %o in their own unit, else in that of the shop', (units, text) => {
  setDefaultUnit('双');
  const product = { specMode: 'single', baseUnitName: null, measureUnit: null } as const;
  expect(stockText(1061, { ...product, packRatio: null, packUnitName: null, ...units })).toBe(text);
});
