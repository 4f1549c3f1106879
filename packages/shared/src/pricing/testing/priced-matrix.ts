import type { MatrixSkuState, SkuMatrixAllocation, SkuMatrixPolicy } from '../../sku/sku-state.ts';
import { matrixOf } from '../../sku/testing/matrix.ts';

interface PricedCell {
  readonly quantity?: number;
  readonly entered?: number;
  readonly history?: number;
  readonly catalog?: number;
  readonly archiveRetailPrice?: number | null;
}

/** A matrix from cells written as `{ '红 M': { quantity: 2, entered: 10 } }`. */
export function pricedMatrix(
  cells: Readonly<Record<string, PricedCell>>,
  policy: SkuMatrixPolicy = 'optional',
): MatrixSkuState {
  return matrixOf('', '', cells as Record<string, Partial<SkuMatrixAllocation>>, { policy });
}

export function cellOf(state: MatrixSkuState, names: string): SkuMatrixAllocation {
  const cell = state.allocations[names.replace(' ', '__')];
  if (!cell) throw new Error(`The matrix has no cell ${names}.`);
  return cell;
}
