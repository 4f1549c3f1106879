/*
 * Fixes what counts as a base unit name and how it is shown. Names go through the common check and
 * the stricter one for custom names, and the refusal texts are compared with the exported messages
 * or a part of them. The later cases run on top of the same checks: preset lists, the fallback
 * from product to tenant to 件, and name comparison.
 */
import { describe, expect, it } from 'vitest';
import {
  BASE_UNIT_CONTINUOUS_RESERVED_MESSAGE,
  BASE_UNIT_INVALID_MESSAGE,
  DEFAULT_BASE_UNIT_PRESETS,
  isSameBaseOrPackUnitExact,
  normalizeBaseUnitPresets,
  resolveProductBaseUnit,
  validateBaseUnitName,
  validateCustomBaseUnitName,
} from './base-units.ts';

describe('validateBaseUnitName', () => {
  // 吨 passes here but is refused by the custom check below, since the common check knows the
  // supported measure units and not the word lists.
  it.each([' 袋 ', '吨', '一二三四五六'])('accepts %j', (name) => {
    expect(validateBaseUnitName(name)).toEqual({ ok: true, value: name.trim() });
  });

  it.each(['', '一二三四五六七', '包/箱', '包／箱', '大 包', '大　包', '¥', 'a=b', 5, null])(
    'refuses %j as malformed',
    (name) => {
      expect(validateBaseUnitName(name)).toEqual({ ok: false, error: BASE_UNIT_INVALID_MESSAGE });
    },
  );

  it.each(['公斤', ' KG ', '㎡'])('refuses the measure unit %j', (name) => {
    expect(validateBaseUnitName(name)).toEqual({ ok: false, error: BASE_UNIT_CONTINUOUS_RESERVED_MESSAGE });
  });
});

describe('validateCustomBaseUnitName', () => {
  it.each([
    ['吨', 'weight', undefined, '「称重商品」'],
    [' KG ', 'weight', 'kg', '「称重商品」'],
    ['kilograms', 'weight', undefined, '「称重商品」'],
    ['µg', 'weight', undefined, '「称重商品」'],
    ['ft', 'length', undefined, '「长度商品」'],
    ['平方厘米', 'area', undefined, '「面积商品」'],
    ['平方英尺', 'area', undefined, '「面积商品」'],
    ['M^2', 'area', 'm2', '「面积商品」'],
    ['sqm', 'area', undefined, '「面积商品」'],
    ['方', 'area', undefined, '体积计量暂不支持'],
  ])('refuses %j as a %s', (name, dimension, unitId, hint) => {
    const validation = validateCustomBaseUnitName(name);
    expect(validation).toMatchObject({ ok: false, measure: { name: name.trim(), dimension } });
    expect(validation).toHaveProperty('error', expect.stringContaining(hint));
    // The id is undefined for measures known from the word lists alone. An accepted name would
    // give false here, so it can't pass as a missing unit.
    expect(!validation.ok && validation.measure?.unit?.id).toBe(unitId);
  });

  it('leaves other names to the common check', () => {
    expect(validateCustomBaseUnitName('箱')).toEqual({ ok: true, value: '箱' });
    expect(validateCustomBaseUnitName('包/箱')).toEqual({ ok: false, error: BASE_UNIT_INVALID_MESSAGE });
  });
});

it('offers distinct valid presets, the default first', () => {
  const others = DEFAULT_BASE_UNIT_PRESETS.filter((name) => name !== '个');
  expect(normalizeBaseUnitPresets('个')).toEqual(['个', ...others]);
  expect(normalizeBaseUnitPresets('kg', [' 件 ', '件'])).toEqual(['件']);
  expect(normalizeBaseUnitPresets('件', [])).toEqual(['件']);
  // The default takes one of the 24 places, so 23 of the 30 offered names remain.
  const many = Array.from({ length: 30 }, (_, index) => `单位${index}`);
  expect(normalizeBaseUnitPresets('件', many)).toEqual(['件', ...many.slice(0, 23)]);
});

// 件 gets a price suffix as the product's own name, but not as the last fallback.
it.each([
  ['袋', { defaultUnit: '个' }, ['袋', true, true]],
  ['件', undefined, ['件', true, true]],
  [null, { defaultUnit: '个' }, ['个', true, false]],
  [null, undefined, ['件', false, false]],
  ['  ', { defaultUnit: '包/箱' }, ['件', false, false]],
])(
  'shows the unit %j of a tenant with %j as %j',
  (name, config, [unitName, showPriceSuffix, isOverridden]) => {
    expect(resolveProductBaseUnit(name, config)).toEqual({ unitName, showPriceSuffix, isOverridden });
  },
);

it('compares unit names without case and outer blanks', () => {
  expect(isSameBaseOrPackUnitExact('Box', ' box ')).toBe(true);
  // Both sides are equal after trimming, yet two empty names don't count as the same unit.
  expect(isSameBaseOrPackUnitExact('', ' ')).toBe(false);
  expect(isSameBaseOrPackUnitExact('件', 5)).toBe(false);
});
