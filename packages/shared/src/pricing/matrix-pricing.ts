import { unitPriceKey, unitPricesEqual } from '../money/quantity.ts';
import type { MaybePrice } from '../pricing/unit-price.ts';
import { isWritableUnitPrice, readExplicitPrice } from '../pricing/unit-price.ts';
import { mapCells } from '../sku/matrix-cells.ts';
import { CODE_SEPARATOR } from '../sku/sku-code.ts';
import {
  buildSkuAllocationKey,
  type MatrixSkuState,
  reconcileMatrixSkuCatalog,
  type SkuAllocations,
  type SkuMatrixAllocation,
  type SkuMatrixCatalog,
} from '../sku/sku-state.ts';
import { normalizeProductQuantity } from '../units/measure-goods.ts';
import { asPiecePrice, type PiecePrice } from '../units/pack.ts';

export type MatrixPriceField = 'cost' | 'archiveRetail';

/** The prices of the whole product; a cell follows them until it has a price of its own. */
export interface MatrixPricingUniform {
  readonly cost: number | null;
  readonly archiveRetail: number | null;
}

/** The prices of a cell that stay when uniform or colour-wide prices change. */
export type CellPriceOverrides = Readonly<Partial<Record<MatrixPriceField, true>>>;

/**
 * Prices and opening stock of a product that is being created. A cell's `quantity` is its opening stock,
 * `entered` its own cost and `archiveRetailPrice` its own retail price, where `null` means that it has none.
 */
export interface MatrixPricingState {
  readonly matrix: MatrixSkuState;
  readonly uniform: MatrixPricingUniform;
  readonly overrides: Readonly<Record<string, CellPriceOverrides>>;
}

export interface UniformDefaultsPayload {
  readonly cost?: number | null;
  readonly archiveRetail?: number | null;
  readonly applyCost?: boolean;
  readonly applyArchiveRetail?: boolean;
  readonly colorId?: string;
}

const EMPTY_UNIFORM: MatrixPricingUniform = { cost: null, archiveRetail: null };

const isAbsentOrWritable = (price: MaybePrice): boolean =>
  price === null || price === undefined || isWritableUnitPrice(price);

function withOwnPrice(
  cell: SkuMatrixAllocation,
  field: MatrixPriceField,
  price: PiecePrice,
): SkuMatrixAllocation {
  if (field === 'cost') return cell.entered === price ? cell : { ...cell, entered: price };
  return cell.archiveRetailPrice === price ? cell : { ...cell, archiveRetailPrice: price };
}

function withoutOwnPrice(cell: SkuMatrixAllocation, field: MatrixPriceField): SkuMatrixAllocation {
  if (field === 'cost') {
    if (cell.entered === undefined && cell.catalog === undefined) return cell;
    const { entered: _entered, catalog: _catalog, ...others } = cell;
    return others;
  }
  if (cell.archiveRetailPrice === undefined) return cell;
  const { archiveRetailPrice: _archiveRetailPrice, ...others } = cell;
  return others;
}

function ownPrice(cell: SkuMatrixAllocation, field: MatrixPriceField): number | undefined {
  if (field === 'archiveRetail') return readExplicitPrice(cell.archiveRetailPrice);
  return readExplicitPrice(cell.entered) ?? readExplicitPrice(cell.catalog);
}

/** Callers tell by identity whether an edit changed anything, so unchanged cells give the same state back. */
function updateCells(
  state: MatrixPricingState,
  update: (cell: SkuMatrixAllocation, key: string) => SkuMatrixAllocation,
): MatrixPricingState {
  let changed = false;
  const matrix = mapCells(state.matrix, (cell, key) => {
    const next = update(cell, key);
    changed ||= next !== cell;
    return next;
  });
  return changed ? { ...state, matrix } : state;
}

function updateUniform(state: MatrixPricingState, prices: Partial<MatrixPricingUniform>): MatrixPricingState {
  const uniform = { ...state.uniform, ...prices };
  const unchanged =
    uniform.cost === state.uniform.cost && uniform.archiveRetail === state.uniform.archiveRetail;
  return unchanged ? state : { ...state, uniform };
}

export function createMatrixPricingState(
  matrix: MatrixSkuState,
  uniform: MatrixPricingUniform = EMPTY_UNIFORM,
  overrides: MatrixPricingState['overrides'] = {},
): MatrixPricingState {
  return { matrix: reconcileMatrixSkuCatalog(matrix), uniform, overrides };
}

export function resolveCellCost(
  state: MatrixPricingState,
  colorId: string,
  sizeId: string,
): number | undefined {
  const key = buildSkuAllocationKey(colorId, sizeId);
  const cell = state.matrix.allocations[key];
  const own = cell && ownPrice(cell, 'cost');
  if (own !== undefined) return own;
  // A flag without a price pins "no cost" to the cell.
  return cell && state.overrides[key]?.cost ? undefined : readExplicitPrice(state.uniform.cost);
}

export function resolveCellRetail(
  state: MatrixPricingState,
  colorId: string,
  sizeId: string,
): number | undefined {
  const own = state.matrix.allocations[buildSkuAllocationKey(colorId, sizeId)]?.archiveRetailPrice;
  return readExplicitPrice(own === undefined ? state.uniform.archiveRetail : own);
}

function resetUnpinnedCells(
  state: MatrixPricingState,
  field: MatrixPriceField,
  price: MaybePrice,
  colorId: string | undefined,
): MatrixPricingState {
  const colorPrice = colorId ? readExplicitPrice(price ?? state.uniform[field]) : undefined;
  return updateCells(state, (cell, key) => {
    if ((colorId && cell.colorId !== colorId) || state.overrides[key]?.[field]) return cell;
    return colorPrice === undefined
      ? withoutOwnPrice(cell, field)
      : withOwnPrice(cell, field, asPiecePrice(colorPrice));
  });
}

/** Sets prices for the whole product, or for one colour, in every cell that isn't pinned. */
export function applyUniformDefaults(
  state: MatrixPricingState,
  payload: UniformDefaultsPayload,
): MatrixPricingState {
  const { cost, archiveRetail, colorId } = payload;
  if (!isAbsentOrWritable(cost) || !isAbsentOrWritable(archiveRetail)) return state;

  let next = state;
  if (!colorId) {
    next = updateUniform(next, {
      ...(cost !== undefined && { cost }),
      ...(archiveRetail !== undefined && { archiveRetail }),
    });
  }
  if (payload.applyCost ?? isWritableUnitPrice(cost)) next = resetUnpinnedCells(next, 'cost', cost, colorId);
  if (payload.applyArchiveRetail ?? isWritableUnitPrice(archiveRetail)) {
    next = resetUnpinnedCells(next, 'archiveRetail', archiveRetail, colorId);
  }
  return next;
}

/** After this every cell follows the new uniform price, pinned cells included. */
export function overwriteUniformField(
  state: MatrixPricingState,
  field: MatrixPriceField,
  price: MaybePrice,
): MatrixPricingState {
  if (!isWritableUnitPrice(price)) return state;
  const cleared = updateCells(state, (cell) => withoutOwnPrice(cell, field));
  return clearCellPriceOverrides(updateUniform(cleared, { [field]: price }), field);
}

export function clearCellPriceOverrides(
  state: MatrixPricingState,
  field: MatrixPriceField,
): MatrixPricingState {
  if (!Object.values(state.overrides).some((flags) => flags[field])) return state;
  const otherField = field === 'cost' ? 'archiveRetail' : 'cost';
  const overrides: Record<string, CellPriceOverrides> = {};
  for (const [key, flags] of Object.entries(state.overrides)) {
    if (flags[otherField]) overrides[key] = { [otherField]: true };
  }
  return { ...state, overrides };
}

function pinCellPrices(
  state: MatrixPricingState,
  isTarget: (cell: SkuMatrixAllocation) => boolean,
  field: MatrixPriceField,
  price: MaybePrice,
): MatrixPricingState {
  if (!isWritableUnitPrice(price)) return state;
  const unpinned = Object.entries(state.matrix.allocations)
    .filter(([key, cell]) => isTarget(cell) && !state.overrides[key]?.[field])
    .map(([key]) => [key, { ...state.overrides[key], [field]: true }]);
  const priced = updateCells(state, (cell) =>
    isTarget(cell) ? withOwnPrice(cell, field, asPiecePrice(price)) : cell,
  );
  if (unpinned.length === 0) return priced;
  return { ...priced, overrides: { ...state.overrides, ...Object.fromEntries(unpinned) } };
}

export function broadcastMatrixFieldToColorCells(
  state: MatrixPricingState,
  colorId: string,
  field: MatrixPriceField,
  price: MaybePrice,
): MatrixPricingState {
  return colorId ? pinCellPrices(state, (cell) => cell.colorId === colorId, field, price) : state;
}

export function applyCellPrice(
  state: MatrixPricingState,
  colorId: string,
  sizeId: string,
  field: MatrixPriceField,
  price: MaybePrice,
): MatrixPricingState {
  return pinCellPrices(state, (cell) => cell.colorId === colorId && cell.sizeId === sizeId, field, price);
}

export function patchAllocationPricesWithoutOverride(
  state: MatrixPricingState,
  keys: readonly string[],
  field: MatrixPriceField,
  price: number | null,
): MatrixPricingState {
  if (!isAbsentOrWritable(price)) return state;
  const targets = new Set(keys);
  return updateCells(state, (cell, key) => {
    if (!targets.has(key)) return cell;
    if (price === null) {
      if (field === 'cost') return withoutOwnPrice(cell, field);
      return cell.archiveRetailPrice === null ? cell : { ...cell, archiveRetailPrice: null };
    }
    const own = ownPrice(cell, field);
    return own !== undefined && unitPricesEqual(own, price)
      ? cell
      : withOwnPrice(cell, field, asPiecePrice(price));
  });
}

export function applySuggestedRetailAfterCost(
  state: MatrixPricingState,
  keys: readonly string[],
  suggestedRetail: number | null,
): MatrixPricingState {
  const unpinned = keys.filter((key) => !state.overrides[key]?.archiveRetail);
  return patchAllocationPricesWithoutOverride(state, unpinned, 'archiveRetail', suggestedRetail);
}

export function setMatrixQuantityForColor(
  state: MatrixPricingState,
  colorId: string,
  quantity: number,
): MatrixPricingState {
  const openingStock = normalizeProductQuantity(quantity, undefined, 'floor');
  return updateCells(state, (cell) =>
    cell.colorId !== colorId || cell.quantity === openingStock ? cell : { ...cell, quantity: openingStock },
  );
}

/**
 * The cell that takes over the flags of a vanished one: an axis reduced to a single value has only one cell
 * left where the vanished cell's value on the other axis can live on.
 */
function successorKey(vanishedKey: string, { colors, sizes }: SkuMatrixCatalog): string | undefined {
  const separatorAt = vanishedKey.indexOf(CODE_SEPARATOR);
  if (separatorAt <= 0) return undefined;
  const colorId = vanishedKey.slice(0, separatorAt);
  const sizeId = vanishedKey.slice(separatorAt + CODE_SEPARATOR.length);
  const [onlyColor, otherColor] = colors;
  const [onlySize, otherSize] = sizes;
  if (onlySize && !otherSize && colors.some(({ id }) => id === colorId)) {
    return buildSkuAllocationKey(colorId, onlySize.id);
  }
  if (onlyColor && !otherColor && sizes.some(({ id }) => id === sizeId)) {
    return buildSkuAllocationKey(onlyColor.id, sizeId);
  }
  return undefined;
}

function inheritedFlags(flags: CellPriceOverrides, successor: SkuMatrixAllocation): CellPriceOverrides {
  return {
    ...(flags.cost && successor.entered !== undefined && { cost: true }),
    ...(flags.archiveRetail && successor.archiveRetailPrice !== undefined && { archiveRetail: true }),
  };
}

function reconcileOverrides(
  overrides: MatrixPricingState['overrides'],
  previousCells: SkuAllocations,
  { allocations, catalog }: MatrixSkuState,
): MatrixPricingState['overrides'] {
  const next: Record<string, CellPriceOverrides> = {};
  const orphans: [string, CellPriceOverrides][] = [];
  for (const [key, flags] of Object.entries(overrides)) {
    if (!allocations[key]) orphans.push([key, flags]);
    else if (previousCells[key]) next[key] = flags;
  }
  for (const [key, flags] of orphans) {
    const target = successorKey(key, catalog);
    const successor = target === undefined ? undefined : allocations[target];
    if (!successor || next[successor.key]) continue;
    const inherited = inheritedFlags(flags, successor);
    if (Object.keys(inherited).length > 0) next[successor.key] = inherited;
  }
  return next;
}

/** Follows a change of the catalogue's colours and sizes; new cells start without prices and flags. */
export function reconcileMatrixPricingCatalog(state: MatrixPricingState): MatrixPricingState {
  const matrix = reconcileMatrixSkuCatalog(state.matrix);
  const overrides = reconcileOverrides(state.overrides, state.matrix.allocations, matrix);
  return { ...state, matrix, overrides };
}

export function resolveMatrixPricingRetailPriceShape(state: MatrixPricingState): 'uniform' | 'mixed' {
  const prices = new Set(
    Object.values(state.matrix.allocations).map(({ colorId, sizeId }) => {
      const price = resolveCellRetail(state, colorId, sizeId);
      return price === undefined ? undefined : unitPriceKey(price);
    }),
  );
  return prices.size > 1 ? 'mixed' : 'uniform';
}
