/*
 * Decides whether a cart line's quantity comes from the line or from its matrix, and whether the
 * line can be submitted. Contradictions between mode, flags and matrix are looked for first, and
 * only a consistent line goes on to the matrix or the plain result. The scene's entry in
 * sceneMaterialization sets how strict the checks are. Everything is computed from the arguments,
 * and no state is kept.
 */
import { type SceneMaterialization, sceneMaterialization } from '@marwinto/shared/documents';
import {
  calculateSkuStateQuantity,
  createSingleSkuState,
  getPendingSkuCatalogEntries,
  isMatrixSkuState,
  isSkuQuantityModeLocked,
  type MatrixSkuState,
  type PendingSkuCatalogEntry,
  type SkuState,
} from '@marwinto/shared/sku';
import { type CartItem, isInventorySale, type MaterializationScene } from './cart-item.ts';

export type CartLineIntegrityError =
  | 'multi_without_matrix'
  | 'locked_single_without_matrix'
  | 'single_registration_not_allowed'
  | 'single_matrix_without_lock';

/** The source of a line's quantity, and whether the line can be submitted as it is. */
export interface CartLineQuantityState {
  /** The line's own quantity, the cells of its matrix, or neither because they contradict each other. */
  readonly quantitySource: 'line' | 'matrix' | 'invalid';
  readonly skuState: SkuState;
  /**
   * 'none' covers plain lines and contradictory ones alike, so quantitySource is needed to tell
   * them apart.
   */
  readonly refinementStatus: 'none' | 'pending' | 'ready';
  readonly outerQuantityMutable: boolean;
  readonly requiresSpecSelectionForIncrement: boolean;
  /**
   * The sum over the cells; a line that uses its own quantity has 0 here.
   */
  readonly allocatedQuantity: number;
  /** Colours and sizes that still wait for a quantity. */
  readonly pendingCatalogEntries: readonly PendingSkuCatalogEntry[];
  readonly canSubmit: boolean;
  /**
   * Present only when quantitySource is 'invalid'.
   */
  readonly integrityError?: CartLineIntegrityError;
}

export type CartLineQuantities = Pick<
  CartItem,
  'quantity' | 'specMode' | 'skuState' | 'customFields' | 'isNewProductDraft'
>;

export function resolveCartLineQuantityState(
  line: CartLineQuantities,
  scene: MaterializationScene,
): CartLineQuantityState {
  const state = line.skuState ?? createSingleSkuState();
  // This has to come before the states below, which don't look at the flags again and could report
  // a contradictory line as ready.
  const error = findContradiction(line, isMatrixSkuState(state), sceneMaterialization[scene]);
  if (error) return invalid(error, state);
  return isMatrixSkuState(state) ? matrixState(state, line.quantity, scene) : outerState(state);
}

function findContradiction(
  line: CartLineQuantities,
  hasMatrix: boolean,
  { allowSingleSpecRefinement }: SceneMaterialization,
): CartLineIntegrityError | undefined {
  // The order matters: a multi line and then a new draft are settled before the lock and the stock
  // sale flag are read. A line without specMode is handled like a single one.
  if (line.specMode === 'multi') return hasMatrix ? undefined : 'multi_without_matrix';
  if (line.isNewProductDraft) return hasMatrix ? 'single_matrix_without_lock' : undefined;

  const isLocked = isSkuQuantityModeLocked(line.customFields);
  // From here the rule is reversed: a plain single line must not have a matrix, but a locked line
  // or a stock sale must.
  if (!isInventorySale(line) && !isLocked) return hasMatrix ? 'single_matrix_without_lock' : undefined;
  if (!hasMatrix) return 'locked_single_without_matrix';
  // A stock sale may keep its matrix in scenes that forbid it to other single lines.
  return isInventorySale(line) || allowSingleSpecRefinement ? undefined : 'single_registration_not_allowed';
}

function matrixState(
  skuState: MatrixSkuState,
  quantity: number,
  scene: MaterializationScene,
): CartLineQuantityState {
  const { minQuantity, allowUnallocatedCatalogEntries }: SceneMaterialization = sceneMaterialization[scene];
  const allocatedQuantity = calculateSkuStateQuantity(skuState);
  const pendingCatalogEntries = allowUnallocatedCatalogEntries ? [] : getPendingSkuCatalogEntries(skuState);
  // minQuantity acts as a switch, not as a threshold. Above 0, cells adding up to 3 under a line
  // quantity of 0 still leave the line pending; at 0, an empty matrix can be ready.
  const isEmpty = minQuantity > 0 && (allocatedQuantity <= 0 || quantity <= 0);
  const isReady = !isEmpty && pendingCatalogEntries.length === 0;
  return {
    quantitySource: 'matrix',
    skuState,
    refinementStatus: isReady ? 'ready' : 'pending',
    outerQuantityMutable: false,
    requiresSpecSelectionForIncrement: true,
    allocatedQuantity,
    pendingCatalogEntries,
    canSubmit: isReady,
  };
}

function outerState(skuState: SkuState): CartLineQuantityState {
  return {
    quantitySource: 'line',
    skuState,
    refinementStatus: 'none',
    outerQuantityMutable: true,
    requiresSpecSelectionForIncrement: false,
    allocatedQuantity: 0,
    pendingCatalogEntries: [],
    canSubmit: true,
  };
}

function invalid(integrityError: CartLineIntegrityError, skuState: SkuState): CartLineQuantityState {
  return {
    quantitySource: 'invalid',
    skuState,
    refinementStatus: 'none',
    outerQuantityMutable: false,
    requiresSpecSelectionForIncrement: false,
    allocatedQuantity: calculateSkuStateQuantity(skuState),
    pendingCatalogEntries: [],
    canSubmit: false,
    integrityError,
  };
}
