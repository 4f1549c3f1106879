/*
 * Applies one command to a product draft's spec, which is either a single quantity or a matrix of
 * cells. The command passes through a mode switch, a run of axis changes and a quantity plan, and
 * each step builds a new state while the caller's stays untouched. Helpers report failure by
 * returning a code string in place of a state, and the main function turns the first one into a
 * refusal. A command that neither changes anything nor discards a cell is refused as well.
 */
import { isValidProductQuantity } from '../units/measure-goods.ts';
import { mapCells } from './matrix-cells.ts';
import {
  calculateSkuStateQuantity,
  createMatrixSkuState,
  type MatrixSkuState,
  type SpecMode,
} from './sku-state.ts';
import {
  applyAxisChange,
  isSameSpecValueName,
  type ProductDraftAxisChange,
  type SpecAxisEditFailure,
  type SpecAxisFillers,
} from './spec-axis-edit.ts';
import { isSkipSkuAttributeName } from './spec-axis-labels.ts';

export interface SingleSpecDraft {
  readonly mode: 'single';
  readonly singleQuantity: number;
  readonly multiStash?: { readonly matrix: MatrixSkuState };
}

export interface MultiSpecDraft {
  readonly mode: 'multi';
  readonly matrix: MatrixSkuState;
  readonly singleQuantityStash?: number;
}

/** The spec of a product draft; each mode keeps what the other one held, so that switching back restores it. */
export type ProductDraftSpecState = SingleSpecDraft | MultiSpecDraft;

/** A cell is named by its key or by its two values; a missing value means the axis's skip value. */
export interface ProductDraftSpecCell {
  readonly allocationKey?: string;
  readonly axis1Value?: string;
  readonly axis2Value?: string;
  readonly quantity: number;
}

export type ProductDraftQuantityPlan =
  | { readonly kind: 'set_single'; readonly quantity: number }
  | { readonly kind: 'set_all'; readonly quantity: number }
  | { readonly kind: 'replace_cells' | 'patch_cells'; readonly cells: readonly ProductDraftSpecCell[] };

export interface ProductDraftQuantityUnit {
  readonly measureUnit?: string | null;
}

export interface ProductDraftSpecCommand {
  readonly targetMode?: SpecMode;
  readonly axisChanges?: readonly ProductDraftAxisChange[];
  readonly quantityPlan?: ProductDraftQuantityPlan;
  readonly quantityUnit?: ProductDraftQuantityUnit;
}

export type ProductDraftSpecErrorCode =
  | SpecAxisEditFailure
  | 'matrix_required'
  | 'single_required'
  | 'invalid_quantity'
  | 'cell_not_found'
  | 'cell_ambiguous'
  | 'no_effect';

export type ProductDraftSpecResult =
  | {
      readonly ok: true;
      readonly state: ProductDraftSpecState;
      /**
       * Present only when at least one cell was discarded.
       */
      readonly discardedAllocationKeys?: readonly string[];
      readonly allocatedQuantity: number;
    }
  | {
      readonly ok: false;
      readonly error: { readonly code: ProductDraftSpecErrorCode; readonly detail?: string };
    };

function switchMode(state: ProductDraftSpecState, target: SpecMode): ProductDraftSpecState {
  // Returning the same object keeps the stash, which rebuilding the state would have to copy over.
  if (state.mode === target) return state;
  if (state.mode === 'multi') {
    // The matrix moves whole into the stash. The quantity is 0 if this draft never had a single
    // one.
    return {
      mode: 'single',
      singleQuantity: state.singleQuantityStash ?? 0,
      multiStash: { matrix: state.matrix },
    };
  }
  return {
    mode: 'multi',
    matrix: state.multiStash?.matrix ?? createMatrixSkuState({ policy: 'required' }),
    singleQuantityStash: state.singleQuantity,
  };
}

function matchesSpokenValue(name: string, spoken: string | undefined): boolean {
  // A blank or missing word matches only a skip value. A spoken name goes through the shared name
  // comparison, so spelling rules stay the same as for axis edits.
  return spoken?.trim() ? isSameSpecValueName(name, spoken) : isSkipSkuAttributeName(name);
}

export function findProductDraftSpecCellKeys(
  matrix: MatrixSkuState,
  wanted: Omit<ProductDraftSpecCell, 'quantity'>,
): string[] {
  const { allocationKey, axis1Value, axis2Value } = wanted;
  // A given key settles the search, and any axis values passed along with it are ignored.
  if (allocationKey !== undefined) {
    // Only own properties count, so a key such as toString does not match something inherited.
    return Object.hasOwn(matrix.allocations, allocationKey) ? [allocationKey] : [];
  }
  return Object.entries(matrix.allocations)
    .filter(
      ([, cell]) =>
        matchesSpokenValue(cell.colorName, axis1Value) && matchesSpokenValue(cell.sizeName, axis2Value),
    )
    .map(([key]) => key);
}

function setEveryCell(matrix: MatrixSkuState, quantity: number): MatrixSkuState {
  return mapCells(matrix, (cell) => ({ ...cell, quantity }));
}

function applyCellPlan(
  matrix: MatrixSkuState,
  cells: readonly ProductDraftSpecCell[],
  replacesOthers: boolean,
): MatrixSkuState | ProductDraftSpecErrorCode {
  // A fresh object is made in both cases, so the writes in the loop do not reach the caller's
  // matrix.
  const allocations = { ...(replacesOthers ? setEveryCell(matrix, 0) : matrix).allocations };
  for (const wanted of cells) {
    if (!isValidProductQuantity(wanted.quantity)) return 'invalid_quantity';
    // The search may use the original matrix because this loop changes quantities only, not keys
    // or names. Asking for a second match is enough to detect ambiguity.
    const [key = '', another] = findProductDraftSpecCellKeys(matrix, wanted);
    const cell = allocations[key];
    if (!cell) return 'cell_not_found';
    if (another !== undefined) return 'cell_ambiguous';
    // If two entries name the same cell, the later one overwrites the earlier: 9 and then 8 leaves
    // 8.
    allocations[key] = { ...cell, quantity: wanted.quantity };
  }
  return { ...matrix, allocations };
}

function applyQuantityPlan(
  state: ProductDraftSpecState,
  plan: ProductDraftQuantityPlan,
  quantityUnit: ProductDraftQuantityUnit | undefined,
): ProductDraftSpecState | ProductDraftSpecErrorCode {
  if (plan.kind === 'set_single') {
    if (state.mode !== 'single') return 'single_required';
    // The unit is passed on for a single quantity only. Matrix cells are checked without it, so
    // 1.5 can pass here with kg but not in a cell.
    if (!isValidProductQuantity(plan.quantity, quantityUnit)) return 'invalid_quantity';
    return { ...state, singleQuantity: plan.quantity };
  }
  if (state.mode !== 'multi') return 'matrix_required';
  if (plan.kind === 'set_all') {
    if (!isValidProductQuantity(plan.quantity)) return 'invalid_quantity';
    return { ...state, matrix: setEveryCell(state.matrix, plan.quantity) };
  }
  const matrix = applyCellPlan(state.matrix, plan.cells, plan.kind === 'replace_cells');
  // A string is a failure code and is passed up as it is; anything else is the new matrix.
  return typeof matrix === 'string' ? matrix : { ...state, matrix };
}

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null;

function holdsSameData(left: unknown, right: unknown): boolean {
  if (Object.is(left, right)) return true;
  if (!isRecord(left) || !isRecord(right)) return false;
  // Taking the fields of both sides catches one that exists on the right only. A field that is
  // absent equals one set to undefined, and the order of fields does not matter.
  const fields = new Set([...Object.keys(left), ...Object.keys(right)]);
  // Calling every on an iterator needs a runtime with iterator helpers.
  return fields.values().every((field) => holdsSameData(left[field], right[field]));
}

function isSameSpec(left: ProductDraftSpecState, right: ProductDraftSpecState): boolean {
  // Since holdsSameData ignores field order, the cell keys are compared again as lists. A command
  // that only reorders cells therefore counts as a change.
  const cellKeys = (state: ProductDraftSpecState) =>
    state.mode === 'multi' ? Object.keys(state.matrix.allocations) : [];
  return holdsSameData(left, right) && holdsSameData(cellKeys(left), cellKeys(right));
}

/** Applies the whole command or none of it: mode, then axis values, then quantities, each on the last result. */
export function applyProductDraftSpecCommand(
  current: ProductDraftSpecState,
  command: ProductDraftSpecCommand,
  fillers: SpecAxisFillers = {},
  options: { readonly discardRemovedCells?: boolean } = {},
): ProductDraftSpecResult {
  const refuse = (code: ProductDraftSpecErrorCode): ProductDraftSpecResult => ({
    ok: false,
    error: { code },
  });
  const { targetMode, axisChanges = [], quantityPlan, quantityUnit } = command;
  const axisOptions = { fillers, discardRemovedCells: options.discardRemovedCells ?? false };

  const discardedKeys = new Set<string>();
  let state = targetMode ? switchMode(current, targetMode) : current;
  for (const change of axisChanges) {
    // Checked inside the loop, so an empty list of changes is accepted in single mode.
    if (state.mode !== 'multi') return refuse('matrix_required');
    const edit = applyAxisChange(state.matrix, change, axisOptions);
    if (typeof edit === 'string') return refuse(edit);
    state = { ...state, matrix: edit.matrix };
    // Keys are gathered over all the changes, and the set keeps a key from being reported twice.
    for (const key of edit.discardedKeys) discardedKeys.add(key);
  }
  if (quantityPlan) {
    const planned = applyQuantityPlan(state, quantityPlan, quantityUnit);
    if (typeof planned === 'string') return refuse(planned);
    state = planned;
  }
  // Discarding a cell counts as an effect even if later changes bring the state back to what it
  // was.
  if (discardedKeys.size === 0 && isSameSpec(current, state)) return refuse('no_effect');

  return {
    ok: true,
    state,
    ...(discardedKeys.size > 0 && { discardedAllocationKeys: [...discardedKeys] }),
    allocatedQuantity:
      state.mode === 'multi' ? calculateSkuStateQuantity(state.matrix) : state.singleQuantity,
  };
}
