import { addQuantities, quantitiesEqual } from '../money/quantity.ts';
import type { PiecePrice } from '../units/pack.ts';
import { CODE_SEPARATOR } from './sku-code.ts';
import { isSkipSkuAttributeName, type SpecAxis } from './spec-axis-labels.ts';

export type SpecMode = 'single' | 'multi';

export interface SkuCatalogColor {
  readonly id: string;
  readonly name: string;
}

export interface SkuCatalogSize {
  readonly id: string;
  readonly name: string;
  readonly sortOrder?: number;
}

/** The values of a matrix's two axes, in display order. */
export interface SkuMatrixCatalog {
  readonly colors: readonly SkuCatalogColor[];
  readonly sizes: readonly SkuCatalogSize[];
  /** Ids of values that already exist as SKUs of the product: they are never renamed or removed. */
  readonly lockedColorIds?: readonly string[];
  readonly lockedSizeIds?: readonly string[];
}

/** One cell of a matrix. Quantities are in base units, prices per base unit; an absent price is not set. */
export interface SkuMatrixAllocation {
  readonly key: string;
  readonly colorId: string;
  readonly colorName: string;
  readonly sizeId: string;
  readonly sizeName: string;
  readonly quantity: number;
  readonly inventory: number;
  readonly entered?: PiecePrice;
  readonly history?: PiecePrice;
  readonly catalog?: PiecePrice;
  /** `null` marks a retail price that the user cleared. */
  readonly archiveRetailPrice?: PiecePrice | null;
}

/**
 * Cells by allocation key, in insertion order. A plain record, because drafts are stored as JSON; the separator
 * inside every key keeps the engine from reordering keys that look like numbers.
 */
export type SkuAllocations = Readonly<Record<string, SkuMatrixAllocation>>;

/** Under "required" a catalogue entry is pending until one of its cells has a quantity. */
export type SkuMatrixPolicy = 'optional' | 'required';

export interface SingleSkuState {
  readonly mode: 'single';
  readonly skuBusinessId?: string;
}

export interface MatrixSkuState {
  readonly mode: 'matrix';
  readonly policy: SkuMatrixPolicy;
  readonly catalog: SkuMatrixCatalog;
  readonly allocations: SkuAllocations;
}

/** The SKUs of a product that a line takes: one, or a matrix of colours by sizes. */
export type SkuState = SingleSkuState | MatrixSkuState;

export interface PendingSkuCatalogEntry {
  readonly kind: SpecAxis;
  readonly id: string;
  readonly name: string;
}

export interface CartItemQuantityParams {
  readonly skuState: SkuState;
  readonly specMode: SpecMode;
  readonly explicitQuantity: number;
  readonly defaultSingleWhenEmpty: boolean;
}

export function isSingleSkuState(state: SkuState | null | undefined): state is SingleSkuState {
  return state?.mode === 'single';
}

export function isMatrixSkuState(state: SkuState | null | undefined): state is MatrixSkuState {
  return state?.mode === 'matrix';
}

export function createSingleSkuState(skuBusinessId?: string): SingleSkuState {
  return { mode: 'single', skuBusinessId };
}

export function createSkuMatrixCatalog(params: Partial<SkuMatrixCatalog> = {}): Required<SkuMatrixCatalog> {
  return {
    colors: params.colors ?? [],
    sizes: params.sizes ?? [],
    lockedColorIds: params.lockedColorIds ?? [],
    lockedSizeIds: params.lockedSizeIds ?? [],
  };
}

export function createMatrixSkuState(
  params: {
    readonly policy?: SkuMatrixPolicy;
    readonly catalog?: Partial<SkuMatrixCatalog>;
    readonly allocations?: SkuAllocations;
  } = {},
): MatrixSkuState {
  return {
    mode: 'matrix',
    policy: params.policy ?? 'optional',
    catalog: createSkuMatrixCatalog(params.catalog),
    allocations: params.allocations ?? {},
  };
}

export function buildSkuAllocationKey(colorId: string, sizeId: string): string {
  return `${colorId}${CODE_SEPARATOR}${sizeId}`;
}

/** The cell of a colour and a size, without stock and prices. */
export function createSkuAllocation(
  color: SkuCatalogColor,
  size: SkuCatalogSize,
  quantity: number,
): SkuMatrixAllocation {
  return {
    key: buildSkuAllocationKey(color.id, size.id),
    colorId: color.id,
    colorName: color.name,
    sizeId: size.id,
    sizeName: size.name,
    quantity,
    inventory: 0,
  };
}

export function calculateSkuStateQuantity(state: SkuState): number {
  if (!isMatrixSkuState(state)) return 0;
  return addQuantities(...Object.values(state.allocations).map((cell) => cell.quantity));
}

export function resolveCartItemQuantity(params: CartItemQuantityParams): number {
  const allocated = calculateSkuStateQuantity(params.skuState);
  if (allocated > 0) return allocated;
  if (params.specMode === 'multi') return 0;
  if (params.explicitQuantity > 0) return params.explicitQuantity;
  return params.defaultSingleWhenEmpty ? 1 : params.explicitQuantity;
}

/** Adds `delta` to every size of the colour; it is not divided among them. */
export function applyColorTotalDelta(state: MatrixSkuState, colorId: string, delta: number): MatrixSkuState;
export function applyColorTotalDelta(state: SkuState, colorId: string, delta: number): SkuState;
export function applyColorTotalDelta(state: SkuState, colorId: string, delta: number): SkuState {
  if (!isMatrixSkuState(state)) return state;
  const color = state.catalog.colors.find((entry) => entry.id === colorId);
  if (!color) return state;

  const changed: Record<string, SkuMatrixAllocation> = {};
  for (const size of state.catalog.sizes) {
    const key = buildSkuAllocationKey(colorId, size.id);
    const cell = state.allocations[key];
    if (cell) {
      const quantity = Math.max(0, addQuantities(cell.quantity, delta));
      if (!quantitiesEqual(quantity, cell.quantity)) changed[key] = { ...cell, quantity };
    } else if (delta > 0) {
      changed[key] = createSkuAllocation(color, size, delta);
    }
  }
  if (Object.keys(changed).length === 0) return state;
  return { ...state, allocations: { ...state.allocations, ...changed } };
}

type AllocationPrices = Pick<SkuMatrixAllocation, 'entered' | 'history' | 'catalog' | 'archiveRetailPrice'>;

/** The price layers that the cell has, for a cell that takes its place. */
export function allocationPrices(cell: SkuMatrixAllocation | undefined): AllocationPrices {
  if (!cell) return {};
  const { entered, history, catalog, archiveRetailPrice } = cell;
  return {
    ...(entered !== undefined && { entered }),
    ...(history !== undefined && { history }),
    ...(catalog !== undefined && { catalog }),
    ...(archiveRetailPrice !== undefined && { archiveRetailPrice }),
  };
}

/** Makes the cells match the catalogue exactly: one for each colour and size, colour by colour. */
export function reconcileMatrixSkuCatalog(state: MatrixSkuState): MatrixSkuState;
export function reconcileMatrixSkuCatalog(state: SkuState): SkuState;
export function reconcileMatrixSkuCatalog(state: SkuState): SkuState {
  if (!isMatrixSkuState(state)) return state;
  const allocations: Record<string, SkuMatrixAllocation> = {};
  for (const color of state.catalog.colors) {
    for (const size of state.catalog.sizes) {
      const key = buildSkuAllocationKey(color.id, size.id);
      const previous = state.allocations[key];
      allocations[key] = {
        ...createSkuAllocation(color, size, previous?.quantity ?? 0),
        inventory: previous?.inventory ?? 0,
        ...allocationPrices(previous),
      };
    }
  }
  return { ...state, allocations };
}

/** Leaves a matrix alone that is still being built, that is, one without colours or without sizes. */
export function finalizeMatrixSkuState(state: SkuState): SkuState {
  if (!isMatrixSkuState(state)) return state;
  if (state.catalog.colors.length === 0 || state.catalog.sizes.length === 0) return state;
  return reconcileMatrixSkuCatalog(state);
}

function pendingEntries(
  kind: SpecAxis,
  entries: readonly SkuCatalogColor[],
  lockedIds: readonly string[] | undefined,
  allocatedIds: readonly string[],
): PendingSkuCatalogEntry[] {
  const settled = new Set([...(lockedIds ?? []), ...allocatedIds]);
  return entries
    .filter((entry) => !settled.has(entry.id) && !isSkipSkuAttributeName(entry.name))
    .map(({ id, name }) => ({ kind, id, name }));
}

export function getPendingSkuCatalogEntries(state: SkuState): PendingSkuCatalogEntry[] {
  if (!isMatrixSkuState(state) || state.policy !== 'required') return [];
  const { colors, sizes, lockedColorIds, lockedSizeIds } = state.catalog;
  const allocated = Object.values(state.allocations).filter((cell) => cell.quantity > 0);
  return [
    ...pendingEntries(
      'color',
      colors,
      lockedColorIds,
      allocated.map((cell) => cell.colorId),
    ),
    ...pendingEntries(
      'size',
      sizes,
      lockedSizeIds,
      allocated.map((cell) => cell.sizeId),
    ),
  ];
}

export function hasPendingSkuCatalogEntries(state: SkuState): boolean {
  return getPendingSkuCatalogEntries(state).length > 0;
}
