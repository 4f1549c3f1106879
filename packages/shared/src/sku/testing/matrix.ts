import {
  createMatrixSkuState,
  createSkuAllocation,
  type MatrixSkuState,
  type SkuMatrixAllocation,
  type SkuMatrixCatalog,
  type SkuMatrixPolicy,
} from '../sku-state.ts';

type CellFields = Partial<SkuMatrixAllocation> | number;

const entries = (names: string) =>
  names
    .split(' ')
    .filter(Boolean)
    .map((name) => ({ id: name, name }));

/** A matrix whose values have their names as ids; cells are written as `{ '红 M': 2 }`. */
export function matrixOf(
  colors: string,
  sizes: string,
  cells: Readonly<Record<string, CellFields>> = {},
  options: { policy?: SkuMatrixPolicy; catalog?: Partial<SkuMatrixCatalog> } = {},
): MatrixSkuState {
  const allocations = Object.entries(cells).map(([names, fields]) => {
    const [colorId = '', sizeId = ''] = names.split(' ');
    const cell = createSkuAllocation({ id: colorId, name: colorId }, { id: sizeId, name: sizeId }, 0);
    return [cell.key, { ...cell, ...(typeof fields === 'number' ? { quantity: fields } : fields) }] as const;
  });
  return createMatrixSkuState({
    policy: options.policy ?? 'required',
    catalog: { colors: entries(colors), sizes: entries(sizes), ...options.catalog },
    allocations: Object.fromEntries(allocations),
  });
}

/** The quantities of a matrix's cells, in order. */
export function quantitiesOf(state: MatrixSkuState): [string, number][] {
  return Object.values(state.allocations).map((cell) => [
    `${cell.colorName} ${cell.sizeName}`,
    cell.quantity,
  ]);
}
