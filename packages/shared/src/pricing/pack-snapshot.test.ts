import { describe, expect, it } from 'vitest';
import {
  buildPackDetailFields,
  buildPackDetailFieldsForProduct,
  buildPackDetailFieldsFromSnapshot,
  normalizeAndValidateLinePackSnapshot,
} from './pack-snapshot.ts';

const BOX = { isPackPrice: true, packRatio: 12, packUnitName: '箱' };
const WEIGHED = { isPackPrice: false, packRatio: null, packUnitName: 'kg' };

it('records the pack of a counted product and the unit of a measured one', () => {
  expect(buildPackDetailFieldsForProduct({ ...BOX, measureUnit: '公斤' })).toEqual(WEIGHED);
  expect(buildPackDetailFieldsForProduct({ ...BOX, measureUnit: null })).toEqual(BOX);
  expect(buildPackDetailFields({})).toEqual({ isPackPrice: false, packRatio: null, packUnitName: null });
  expect(buildPackDetailFieldsFromSnapshot(WEIGHED)).toEqual(WEIGHED);
});

describe('normalizeAndValidateLinePackSnapshot', () => {
  it.each([
    [
      { ...BOX, measureUnit: 'jin', packUnitName: '斤' },
      { ...WEIGHED, packUnitName: '斤' },
    ],
    [{ ...BOX, measureUnit: 'kg', packUnitName: ' ' }, WEIGHED],
    [{ ...BOX, measureUnit: null }, BOX],
    [{ ...WEIGHED }, WEIGHED],
  ])('%j becomes %j', (line, expected) => {
    expect(normalizeAndValidateLinePackSnapshot(line)).toEqual(expected);
  });

  it.each([
    [{ measureUnit: 'box', packUnitName: 'kg' }, '商品计量单位无效'],
    [{ measureUnit: 'jin', packUnitName: 'kg' }, '单据行的计量单位与商品档案不一致'],
    [{ measureUnit: 'jin', packUnitName: '箱' }, '单据行的计量单位与商品档案不一致'],
    [{ measureUnit: null, packUnitName: 'kg', packRatio: 1 }, '按件商品的单据行不能使用连续计量单位快照'],
    [{ measureUnit: ' ', packUnitName: 'kg' }, '按件商品的单据行不能使用连续计量单位快照'],
  ])('refuses %j', (line, message) => {
    expect(() => normalizeAndValidateLinePackSnapshot(line)).toThrow(message);
  });
});
