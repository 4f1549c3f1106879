/*
 * Turns the cells of a matrix SKU state into rows by colour, each with its total and its sorted
 * sizes. Both builders group the cells by colour id and finish each row through the same helper,
 * so totals and size order can't differ between them. They differ in which rows and sizes they
 * start from: the cells alone, or the catalogue grid with cells laid over it. A state that isn't a
 * matrix gives an empty breakdown, which sums to 0.
 */
import { addQuantities } from '../money/quantity.ts';
import { sortSizeQuantitiesForDisplay } from './size-order.ts';
import { isMatrixSkuState, type SkuMatrixAllocation, type SkuState } from './sku-state.ts';

export interface SizeQuantity {
  readonly sizeId: string;
  readonly sizeName: string;
  readonly quantity: number;
  readonly inventory: number;
}

export interface ColorBreakdown {
  readonly colorId: string;
  readonly colorName: string;
  readonly colorTotalQty: number;
  readonly sizes: readonly SizeQuantity[];
}

/** A matrix line's quantities by colour, the sizes of each colour in display order. */
export type SkuBreakdown = readonly ColorBreakdown[];

const sizeQuantityOf = ({ sizeId, sizeName, quantity, inventory }: SkuMatrixAllocation): SizeQuantity => ({
  sizeId,
  sizeName,
  quantity,
  inventory,
});

/**
 * The total is summed from the sizes passed in, zero placeholders included. No axis label goes to
 * the sort, so size order applies whatever the axis is called.
 */
function colorBreakdown(colorId: string, colorName: string, sizes: readonly SizeQuantity[]): ColorBreakdown {
  return {
    colorId,
    colorName,
    colorTotalQty: addQuantities(...sizes.map((size) => size.quantity)),
    sizes: sortSizeQuantitiesForDisplay(sizes),
  };
}

/** Exactly the cells that the state holds. */
export function buildVisibleSkuBreakdown(state: SkuState): SkuBreakdown {
  if (!isMatrixSkuState(state)) return [];
  // The map keeps colours in the order of their first cell, and that becomes the row order.
  const cellsByColor = Map.groupBy(Object.values(state.allocations), (cell) => cell.colorId);
  return Array.from(cellsByColor, ([colorId, cells]) =>
    colorBreakdown(colorId, cells[0]?.colorName ?? '', cells.map(sizeQuantityOf)),
  );
}

/** The whole grid that can be filled: every catalogue colour by every catalogue size, the cells laid over it. */
export function buildEditableSkuBreakdown(state: SkuState): SkuBreakdown {
  if (!isMatrixSkuState(state)) return [];
  const { colors, sizes } = state.catalog;
  const cellsByColor = Map.groupBy(Object.values(state.allocations), (cell) => cell.colorId);

  // Catalogue colours go in first, which fixes their order and name. Colours known only from cells
  // follow, named after their first cell.
  const colorNames = new Map(colors.map((color) => [color.id, color.name]));
  for (const [colorId, cells] of cellsByColor) {
    if (!colorNames.has(colorId)) colorNames.set(colorId, cells[0]?.colorName ?? '');
  }

  return Array.from(colorNames, ([colorId, colorName]) => {
    const grid = new Map<string, SizeQuantity>(
      sizes.map(({ id, name }) => [id, { sizeId: id, sizeName: name, quantity: 0, inventory: 0 }]),
    );
    // A cell replaces the zero entry of its size id in place. An id outside the catalogue is
    // appended to this colour only.
    for (const cell of cellsByColor.get(colorId) ?? []) grid.set(cell.sizeId, sizeQuantityOf(cell));
    return colorBreakdown(colorId, colorName, [...grid.values()]);
  });
}

export function calculateAllocatedQuantity(breakdown: SkuBreakdown | null | undefined): number {
  return addQuantities(...(breakdown ?? []).map((color) => color.colorTotalQty));
}
