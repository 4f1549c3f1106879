/*
 * Applies one add, remove or rename to an axis of a SKU matrix, and returns a new matrix with the
 * keys of discarded cells, or a string that says why the change was refused. applyAxisChange is
 * the way in: an add goes straight to addValue, while the other two first find their value, which
 * must not be locked. AXES maps an axis to its catalogue and cell fields, so the same helpers
 * serve both. Successful edits end by reconciling the cells with the catalogue, except a removal
 * that empties the matrix. The matrix passed in is not mutated.
 */
import {
  buildSkuAllocationKey,
  createMatrixSkuState,
  type MatrixSkuState,
  reconcileMatrixSkuCatalog,
  type SkuCatalogSize,
  type SkuMatrixAllocation,
} from './sku-state.ts';
import { isSkipSkuAttributeName, SKIP_SKU_ATTRIBUTE_NAMES } from './spec-axis-labels.ts';

export type SpecEditorAxis = 'axis1' | 'axis2';

/** A value of either axis. */
export type SpecAxisValue = SkuCatalogSize;

export type ProductDraftAxisChange =
  | { readonly op: 'add'; readonly axis: SpecEditorAxis; readonly value: SpecAxisValue }
  | {
      readonly op: 'remove';
      readonly axis: SpecEditorAxis;
      /**
       * When an id is given it decides alone; the name is looked at only without one. A rename
       * follows the same rule.
       */
      readonly valueId?: string;
      readonly valueName?: string;
    }
  | {
      readonly op: 'rename';
      readonly axis: SpecEditorAxis;
      readonly valueId?: string;
      readonly from?: string;
      readonly to: string;
    };

/** The value that an axis without values takes while the other axis has some. */
export type SpecAxisFillers = Readonly<Partial<Record<SpecEditorAxis, SpecAxisValue>>>;

export type SpecAxisEditFailure =
  'empty_value_name' | 'duplicate_value' | 'ambiguous_value' | 'value_not_found' | 'locked_value';

export interface SpecAxisEditOptions {
  readonly fillers: SpecAxisFillers;
  /** Removing a value drops its cells even where they could move to a filler value. */
  readonly discardRemovedCells: boolean;
}

export interface SpecAxisEdit {
  readonly matrix: MatrixSkuState;
  /**
   * Keys as they were before the edit. They are filled only when a removal discards cells, and
   * include cells with quantity 0.
   */
  readonly discardedKeys: readonly string[];
}

/**
 * The id is the name itself, so cell keys built from it fit a matrix whose ids are names. An entry
 * in SpecAxisFillers takes precedence over this one.
 */
export const NAME_KEYED_AXIS1_FILLER: SpecAxisValue = {
  id: SKIP_SKU_ATTRIBUTE_NAMES.COLOR,
  name: SKIP_SKU_ATTRIBUTE_NAMES.COLOR,
};

export const NAME_KEYED_AXIS2_FILLER: SpecAxisValue = {
  id: SKIP_SKU_ATTRIBUTE_NAMES.SIZE,
  name: SKIP_SKU_ATTRIBUTE_NAMES.SIZE,
  sortOrder: 0,
};

const AXES = {
  axis1: {
    values: 'colors',
    lockedIds: 'lockedColorIds',
    cellId: 'colorId',
    other: 'axis2',
    filler: NAME_KEYED_AXIS1_FILLER,
  },
  axis2: {
    values: 'sizes',
    lockedIds: 'lockedSizeIds',
    cellId: 'sizeId',
    other: 'axis1',
    filler: NAME_KEYED_AXIS2_FILLER,
  },
} as const;

/**
 * Ignores outer spaces and case: ' xl ' and 'XL' are the same value.
 */
export function isSameSpecValueName(left: string, right: string): boolean {
  return left.trim().toLowerCase() === right.trim().toLowerCase();
}

function valuesOf(matrix: MatrixSkuState, axis: SpecEditorAxis): readonly SpecAxisValue[] {
  return matrix.catalog[AXES[axis].values];
}

/**
 * Changes the catalogue only; the cells are out of step until the matrix is reconciled.
 */
function withValues(
  matrix: MatrixSkuState,
  axis: SpecEditorAxis,
  values: readonly SpecAxisValue[],
): MatrixSkuState {
  return { ...matrix, catalog: { ...matrix.catalog, [AXES[axis].values]: values } };
}

function isLocked(matrix: MatrixSkuState, axis: SpecEditorAxis, value: SpecAxisValue): boolean {
  return matrix.catalog[AXES[axis].lockedIds]?.includes(value.id) ?? false;
}

/**
 * Such a value merely stands in for an axis without real values, so it may be replaced. A locked
 * one belongs to an existing SKU and is treated as a real value.
 */
function isUnlockedSkipValue(matrix: MatrixSkuState, axis: SpecEditorAxis, value: SpecAxisValue): boolean {
  return isSkipSkuAttributeName(value.name) && !isLocked(matrix, axis, value);
}

function cellsOfValue(
  matrix: MatrixSkuState,
  axis: SpecEditorAxis,
  value: SpecAxisValue,
): SkuMatrixAllocation[] {
  return Object.values(matrix.allocations).filter((cell) => cell[AXES[axis].cellId] === value.id);
}

/**
 * A retail price of null counts as data too, because it records that the user cleared it.
 */
function allocationCarriesData(cell: SkuMatrixAllocation): boolean {
  return (
    cell.quantity > 0 ||
    cell.inventory > 0 ||
    cell.entered !== undefined ||
    cell.archiveRetailPrice !== undefined ||
    cell.catalog !== undefined ||
    cell.history !== undefined
  );
}

/** Makes `to` the only value of the axis and moves the cells of `from` to it, with all that they hold. */
function replaceAxisBy(
  matrix: MatrixSkuState,
  axis: SpecEditorAxis,
  from: SpecAxisValue | undefined,
  to: SpecAxisValue,
): MatrixSkuState {
  // Cells of other values are not carried over, and without `from` the matrix starts with no
  // cells.
  const moved = from ? cellsOfValue(matrix, axis, from) : [];
  const allocations = Object.fromEntries(
    moved.map((cell) => {
      const next =
        axis === 'axis1'
          ? { ...cell, colorId: to.id, colorName: to.name }
          : { ...cell, sizeId: to.id, sizeName: to.name };
      // The key has to follow the new ids, because reconciling looks cells up by key and would
      // otherwise reset them to 0.
      const key = buildSkuAllocationKey(next.colorId, next.sizeId);
      return [key, { ...next, key }];
    }),
  );
  return withValues({ ...matrix, allocations }, axis, [to]);
}

/** Fills an axis that is empty beside one with values, and gives every pair of values its cell. */
function settle(matrix: MatrixSkuState, fillers: SpecAxisFillers): MatrixSkuState {
  // Recurses at most once: the filler makes the empty axis non-empty. If both axes are empty,
  // reconciling simply yields no cells.
  const { colors, sizes } = matrix.catalog;
  if (colors.length === 0 && sizes.length > 0) {
    return settle(withValues(matrix, 'axis1', [fillers.axis1 ?? AXES.axis1.filler]), fillers);
  }
  if (sizes.length === 0 && colors.length > 0) {
    return settle(withValues(matrix, 'axis2', [fillers.axis2 ?? AXES.axis2.filler]), fillers);
  }
  return reconcileMatrixSkuCatalog(matrix);
}

function addValue(
  matrix: MatrixSkuState,
  axis: SpecEditorAxis,
  added: SpecAxisValue,
  fillers: SpecAxisFillers,
): SpecAxisEdit | SpecAxisEditFailure {
  const value = { ...added, name: added.name.trim() };
  const values = valuesOf(matrix, axis);
  if (value.name === '') return 'empty_value_name';
  if (values.some(({ id, name }) => id === value.id || isSameSpecValueName(name, value.name))) {
    return 'duplicate_value';
  }

  // The length check matters because every() is true for an empty list, which has no value to take
  // cells from.
  const holdsOnlySkipValues =
    values.length > 0 && values.every((existing) => isUnlockedSkipValue(matrix, axis, existing));
  if (holdsOnlySkipValues && !isSkipSkuAttributeName(value.name)) {
    return { matrix: settle(replaceAxisBy(matrix, axis, values[0], value), fillers), discardedKeys: [] };
  }
  const kept = values.filter(
    (existing) =>
      !isUnlockedSkipValue(matrix, axis, existing) ||
      cellsOfValue(matrix, axis, existing).some(allocationCarriesData),
  );
  return { matrix: settle(withValues(matrix, axis, [...kept, value]), fillers), discardedKeys: [] };
}

function findValue(
  matrix: MatrixSkuState,
  axis: SpecEditorAxis,
  wanted: { readonly id?: string; readonly name?: string },
  refuseAmbiguous: boolean,
): SpecAxisValue | SpecAxisEditFailure {
  const { id, name = '' } = wanted;
  const [value, another] = valuesOf(matrix, axis).filter((candidate) =>
    id === undefined ? isSameSpecValueName(candidate.name, name) : candidate.id === id,
  );
  // Without refuseAmbiguous the first match in catalogue order is taken.
  if (another && refuseAmbiguous) return 'ambiguous_value';
  if (!value) return 'value_not_found';
  return isLocked(matrix, axis, value) ? 'locked_value' : value;
}

function removeValue(
  matrix: MatrixSkuState,
  axis: SpecEditorAxis,
  removed: SpecAxisValue,
  { fillers, discardRemovedCells }: SpecAxisEditOptions,
): SpecAxisEdit {
  const discardedKeys = discardRemovedCells
    ? cellsOfValue(matrix, axis, removed).map((cell) => cell.key)
    : [];
  // Compares by reference, so `removed` must be the object from this catalogue, as findValue
  // returns it; a copy would remove nothing.
  const remaining = valuesOf(matrix, axis).filter((value) => value !== removed);
  if (remaining.length > 0) {
    return { matrix: settle(withValues(matrix, axis, remaining), fillers), discardedKeys };
  }

  const { other, filler } = AXES[axis];
  const otherAxisIsUsed = valuesOf(matrix, other).some((value) => !isUnlockedSkipValue(matrix, other, value));
  if (!otherAxisIsUsed) {
    const { lockedColorIds, lockedSizeIds } = matrix.catalog;
    const emptied = createMatrixSkuState({
      policy: matrix.policy,
      catalog: { lockedColorIds, lockedSizeIds },
    });
    return { matrix: emptied, discardedKeys };
  }
  // The last value of an axis hands its cells to the filler: if 红 goes and 红__M held 2, the
  // filler's cell for M holds 2. When cells are to be discarded, nothing is handed on.
  const heir = discardRemovedCells ? undefined : removed;
  const replaced = replaceAxisBy(matrix, axis, heir, fillers[axis] ?? filler);
  return { matrix: settle(replaced, fillers), discardedKeys };
}

function renameValue(
  matrix: MatrixSkuState,
  axis: SpecEditorAxis,
  renamed: SpecAxisValue,
  to: string,
): SpecAxisEdit | SpecAxisEditFailure {
  const name = to.trim();
  const values = valuesOf(matrix, axis);
  if (name === '') return 'empty_value_name';
  // The value itself is left out of the comparison, so a change of case alone, such as 'xl' to
  // 'XL', is allowed.
  if (values.some((value) => value.id !== renamed.id && isSameSpecValueName(value.name, name))) {
    return 'duplicate_value';
  }
  // The id stays, and with it the cell keys, so reconciling keeps quantities and prices and only
  // rewrites the names in the cells.
  const next = values.map((value) => (value === renamed ? { ...value, name } : value));
  return { matrix: reconcileMatrixSkuCatalog(withValues(matrix, axis, next)), discardedKeys: [] };
}

export function applyAxisChange(
  matrix: MatrixSkuState,
  change: ProductDraftAxisChange,
  options: SpecAxisEditOptions,
): SpecAxisEdit | SpecAxisEditFailure {
  const { axis } = change;
  if (change.op === 'add') return addValue(matrix, axis, change.value, options.fillers);

  const name = change.op === 'remove' ? change.valueName : change.from;
  // The option that discards cells also makes an ambiguous match a refusal, for a rename as well
  // as a removal.
  const value = findValue(matrix, axis, { id: change.valueId, name }, options.discardRemovedCells);
  // Failures are strings and values are objects, so the type alone tells them apart.
  if (typeof value === 'string') return value;
  return change.op === 'remove'
    ? removeValue(matrix, axis, value, options)
    : renameValue(matrix, axis, value, change.to);
}
