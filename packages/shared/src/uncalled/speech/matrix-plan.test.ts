import { describe, expect, it } from 'vitest';
import {
  planSpokenProductMatrixAddition,
  resolveExistingSpokenProductMatrixCell,
  type SpokenMatrixEntry,
  type SpokenMatrixPlanInput,
} from './matrix-plan.ts';

const value = (name: string) => ({ id: name, name });
const catalog = { axis1: ['红', '蓝', '不分色'].map(value), axis2: ['L', 'M'].map(value) };
const shop = { axis1: [value('绿')], axis2: [value('XL')] };

const plan = (entries: readonly SpokenMatrixEntry[], options: Partial<SpokenMatrixPlanInput> = {}) =>
  planSpokenProductMatrixAddition({ entries, catalog, globalCatalog: shop, ...options });
const said = (axis1Value?: string, axis2Value?: string, more: Partial<SpokenMatrixEntry> = {}) => ({
  axis1Value,
  axis2Value,
  ...more,
});

it('puts what was said into cells, and adds up what falls into one', () => {
  const entries = [
    said('红色', 'l', { quantity: 2 }),
    said('红', 'L', { unitPrice: 10 }),
    said('绿', '三叉l码', { quantity: 0, archiveUnitPrice: 30 }),
    said('酒红'),
  ];
  expect(plan(entries, { defaultUnitPrice: 9, trackQuantityDefaults: true })).toEqual({
    kind: 'apply',
    cells: [
      {
        axis1: { kind: 'existing', id: '红', name: '红', source: 'primary' },
        axis2: { kind: 'existing', id: 'L', name: 'L', source: 'primary' },
        quantity: 3,
        unitPrice: 10,
        quantityIntent: { explicitQuantity: 2, defaultCount: 1 },
      },
      {
        axis1: { kind: 'existing', id: '绿', name: '绿', source: 'global' },
        axis2: { kind: 'create', name: '3XL' },
        quantity: 0,
        unitPrice: 9,
        archiveUnitPrice: 30,
        quantityIntent: { explicitQuantity: 0, defaultCount: 0 },
      },
      {
        axis1: { kind: 'create', name: '酒红' },
        axis2: { kind: 'default', name: '不分码' },
        quantity: 1,
        unitPrice: 9,
        quantityIntent: { explicitQuantity: 0, defaultCount: 1 },
      },
    ],
    totalQuantity: 4,
    createdValues: [
      { axis: 'axis2', name: '3XL' },
      { axis: 'axis1', name: '酒红' },
    ],
  });
});

describe('a plan ends with the first thing that is unclear', () => {
  const existingOnly = { valuePolicy: 'existing-only' } as const;
  const requireSkip = { missingAxisPolicy: 'require-existing-skip' } as const;

  it.each<[string, SpokenMatrixEntry[], Partial<SpokenMatrixPlanInput>, object]>([
    ['nothing said', [], {}, { code: 'no_effect' }],
    ['no quantity', [said('红', 'L', { quantity: 0 })], {}, { code: 'no_effect' }],
    ['half a piece', [said('红', 'L', { quantity: 1.5 })], {}, { code: 'invalid_quantity', entryIndex: 0 }],
    [
      'more than can be counted',
      [said('红', 'L', { quantity: Number.MAX_SAFE_INTEGER }), said('红', 'M')],
      {},
      { code: 'invalid_quantity', entryIndex: 1 },
    ],
    [
      'a price too high',
      [said('红', 'L', { unitPrice: 1e11 })],
      {},
      { code: 'invalid_price', entryIndex: 0 },
    ],
    ['a default price below zero', [said('红', 'L')], { defaultUnitPrice: -1 }, { code: 'invalid_price' }],
    [
      'neither colour nor size',
      [said('红', 'L'), said('蓝', 'L'), said(' ')],
      {},
      { code: 'spec_axes_all_missing', entryIndex: 2, focusAxis1Id: '红' },
    ],
    [
      "a size that only the shop has, where only the product's count",
      [said('蓝', 'XL')],
      existingOnly,
      { code: 'existing_specs_unmatched', entryIndex: 0, focusAxis1Id: '蓝' },
    ],
    ['a size left out', [said('红')], requireSkip, { code: 'missing_axis_unmatched', focusAxis1Id: '红' }],
    [
      'two prices for one cell',
      [said('红', 'L', { unitPrice: 1 }), said('红色', 'L', { unitPrice: 2 })],
      {},
      { code: 'conflicting_price', entryIndex: 1 },
    ],
    [
      'a choice that is not on the list',
      [said('红', 'L')],
      { selections: [{ entryIndex: 0, axis: 'axis2', id: 'XXL' }] },
      { code: 'no_effect', entryIndex: 0 },
    ],
  ])('%s', (_what, entries, options, expected) => {
    expect(plan(entries, options)).toMatchObject({ kind: 'reject', ...expected });
  });

  it('a colour that may be two, until the user has chosen', () => {
    const alike = { catalog: { axis1: ['红', '红色'].map(value), axis2: [] } };
    const entries = [said('绿', 'L'), said('洪', 'L')];
    expect(plan(entries, alike)).toEqual({
      kind: 'decision',
      axis: 'axis1',
      entryIndex: 1,
      candidates: alike.catalog.axis1,
    });
    const selections = [{ entryIndex: 1, axis: 'axis1', id: '红色' }] as const;
    expect(plan(entries, { ...alike, selections })).toMatchObject({ kind: 'apply', totalQuantity: 2 });
  });
});

it('takes new sizes as they are said where the axis holds none', () => {
  const axisLabels = { color: '材质', size: '尺寸' };
  expect(plan([said('棉', '大xl码')], { axisLabels })).toMatchObject({
    createdValues: [{ name: '棉' }, { name: '大xl码' }],
  });
});

it('finds the cell of a product that was named', () => {
  const named = resolveExistingSpokenProductMatrixCell({ axis1Value: '红色', axis2Value: 'm', catalog });
  expect(named).toEqual({ axis1: value('红'), axis2: value('M') });
  expect(resolveExistingSpokenProductMatrixCell({ axis1Value: '红色', catalog })).toBeUndefined();
});
