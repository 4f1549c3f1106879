/*
 * Checks both views of a matrix state's quantities and the sum taken over a view. One uneven
 * matrix serves the first two tests, so the visible and the editable result can be compared cell
 * by cell. A helper flattens each breakdown to one string per colour, which puts order, totals and
 * sizes into a single comparison.
 */
import { describe, expect, it } from 'vitest';
import {
  buildEditableSkuBreakdown,
  buildVisibleSkuBreakdown,
  calculateAllocatedQuantity,
  type SkuBreakdown,
} from './breakdown.ts';
import { createSingleSkuState } from './sku-state.ts';
import { matrixOf } from './testing/matrix.ts';

const summary = (breakdown: SkuBreakdown) =>
  breakdown.map(
    ({ colorName, colorTotalQty, sizes }) =>
      `${colorName} ${colorTotalQty}: ${sizes.map((size) => `${size.sizeName} ${size.quantity}`).join(', ')}`,
  );

describe('SKU breakdown', () => {
  // 绿 has no cell, 紫 and L are missing from the catalogue, and 蓝 S holds an explicit 0, so each
  // source of a row or column occurs.
  const state = matrixOf('红 蓝 绿', 'M S', { '红 M': 0.2, '蓝 S': 0, '红 S': 0.1, '紫 M': 3, '蓝 L': 2 });

  it('shows the cells by colour, colours in order of their first cell, sizes in display order', () => {
    const breakdown = buildVisibleSkuBreakdown(state);
    expect(summary(breakdown)).toEqual(['红 0.3: S 0.1, M 0.2', '蓝 2: S 0, L 2', '紫 3: M 3']);
    expect(calculateAllocatedQuantity(breakdown)).toBe(5.3);
  });

  // L appears under 蓝 alone, because a size outside the catalogue widens only the colour whose
  // cell has it.
  it('offers the whole grid for editing, with colours and sizes that only cells have', () => {
    expect(summary(buildEditableSkuBreakdown(state))).toEqual([
      '红 0.3: S 0.1, M 0.2',
      '蓝 2: S 0, M 0, L 2',
      '绿 0: S 0, M 0',
      '紫 3: S 0, M 3',
    ]);
  });

  it('names a colour after the catalogue when editing, after its cells when showing', () => {
    const renamed = matrixOf('红', 'M', { '红 M': { colorName: '大红', inventory: 4 } });
    expect(buildEditableSkuBreakdown(renamed)[0]).toMatchObject({
      colorName: '红',
      sizes: [{ inventory: 4 }],
    });
    expect(buildVisibleSkuBreakdown(renamed)[0]?.colorName).toBe('大红');
  });

  it('is empty for a single SKU', () => {
    const single = createSingleSkuState('s1');
    expect([buildVisibleSkuBreakdown(single), buildEditableSkuBreakdown(single)]).toEqual([[], []]);
    expect([calculateAllocatedQuantity([]), calculateAllocatedQuantity(undefined)]).toEqual([0, 0]);
  });
});
