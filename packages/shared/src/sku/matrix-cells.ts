/*
 * Helpers for the cells of a matrix state: one rebuilds them all through a callback, the other
 * gives a cell a readable name.
 */
import type { MatrixSkuState, SkuMatrixAllocation } from '../sku/sku-state.ts';
import { formatVisibleSkuSpecText } from '../sku/spec-axis-labels.ts';

/** The state with every cell replaced, in the same order under the same keys. */
export function mapCells(
  state: MatrixSkuState,
  change: (cell: SkuMatrixAllocation, key: string) => SkuMatrixAllocation,
): MatrixSkuState {
  // A fresh record is filled, so the given state's own allocations record isn't written to.
  const allocations: Record<string, SkuMatrixAllocation> = {};
  for (const [key, cell] of Object.entries(state.allocations)) allocations[key] = change(cell, key);
  return { ...state, allocations };
}

export function cellName(cell: Pick<SkuMatrixAllocation, 'colorName' | 'sizeName'>): string {
  return formatVisibleSkuSpecText(cell, { separator: '/' }) ?? `${cell.colorName}/${cell.sizeName}`;
}
