/*
 * Checks the rules for product heads and pack conversions with plain calls on small literal
 * objects. The first table pairs a stored head with an incoming one and compares the refusal's
 * message, where undefined stands for acceptance. The second table gives the facts about a product
 * and its conversions and compares selected parts of the verdict.
 */
import { describe, expect, it } from 'vitest';
import {
  evaluateProductHeadTransition,
  evaluateProductPackConversionInvariant,
  type ProductHeadUnits,
  type ProductPackFacts,
} from './product-head.ts';

const UNIT_CHANGED = '商品建档后不能修改基础数量单位，请新建商品';
/**
 * The evaluator takes this text from an imported constant, so spelling it out here makes a change
 * of that wording fail the test.
 */
const BAD_MEASURE = '连续计量商品必须有合法计量单位、采用单规格且不使用包装换算';

// Columns are the name, the stored head, the incoming head and the expected message. In the last
// row the deleted head no longer locks its unit, but its kg still fills the gap in { specMode:
// 'multi' }, and the merged head is refused as a measured product that isn't single-spec.
it.each<[string, ProductHeadUnits | undefined, ProductHeadUnits, string | undefined]>([
  ['pieces to kilograms', {}, { measureUnit: 'kg' }, UNIT_CHANGED],
  ['kilograms to pieces', { measureUnit: 'kg' }, { measureUnit: '' }, UNIT_CHANGED],
  ['a head without its unit', { measureUnit: 'kg', specMode: 'single' }, {}, undefined],
  ['a deletion', { measureUnit: 'kg' }, { measureUnit: null, isDeleted: true }, undefined],
  ['a first spec mode', {}, { specMode: 'multi' }, undefined],
  ['another spec mode', { specMode: 'single' }, { specMode: 'multi' }, '商品 specMode 创建后不可修改'],
  [
    'new kilograms in packs',
    undefined,
    { measureUnit: 'kg', specMode: 'single', isPackPrice: true },
    BAD_MEASURE,
  ],
  ['new kilograms without a spec mode', undefined, { measureUnit: 'kg', isPackPrice: true }, undefined],
  ['a new unknown unit', undefined, { measureUnit: '箱', specMode: 'single' }, BAD_MEASURE],
  ['the unit of a deleted head', { measureUnit: 'kg', isDeleted: true }, { specMode: 'multi' }, BAD_MEASURE],
])('product head: %s', (_, currentHead, incoming, message) => {
  const verdict = evaluateProductHeadTransition({ currentHead, incoming });
  expect(verdict.ok ? undefined : verdict.message).toBe(message);
});

describe('pack conversions', () => {
  const box = { id: 'c1', packUnitName: '箱', packRatio: 12 };
  it.each<[string, ProductPackFacts, object]>([
    ['none', { product: {}, activeConversions: [] }, { ok: true }],
    ['no product', { activeConversions: [box] }, { ok: true }],
    [
      'of kilograms',
      { product: { measureUnit: 'kg' }, activeConversions: [box, { id: 'c2' }] },
      { kind: 'continuous_measure_disallow_conversion', target: 'conversion', conversionId: 'c1' },
    ],
    [
      'of one, behind a pack price',
      { product: { isPackPrice: true }, activeConversions: [{ ...box, packRatio: 1 }] },
      { kind: 'pack_price_requires_conversion', target: 'product', field: 'isPackPrice' },
    ],
    [
      'removed from under a pack price',
      { product: { isPackPrice: true }, activeConversions: [], hasDeletedConversionInBatch: true },
      { kind: 'pack_conversion_delete_blocked', target: 'conversion' },
    ],
    [
      'named like the base unit',
      {
        product: {},
        activeConversions: [
          { id: 'c0', packUnitName: ' ' },
          { ...box, packUnitName: ' 件 ' },
        ],
      },
      { kind: 'unit_name_collision', target: 'conversion', field: 'packUnitName', conversionId: 'c1' },
    ],
    [
      "named like the tenant's base unit",
      {
        product: {},
        activeConversions: [{ ...box, packUnitName: '个' }],
        defaultBaseUnit: '个',
        preferProductTargetOnNameCollision: true,
      },
      { kind: 'unit_name_collision', target: 'product', field: 'baseUnitName' },
    ],
  ])('%s', (_, facts, verdict) => {
    // toMatchObject ignores keys that a row leaves out, so code and message go unchecked here, as
    // does the conversionId that the last verdict also carries.
    expect(evaluateProductPackConversionInvariant(facts)).toMatchObject(verdict);
  });
});
