/*
 * Judges a single document line without touching the database: either it is refused with a problem
 * code, or it gets a requirement that says which SKUs it stands on. The line's matrix is flattened
 * into a breakdown once, and both the search for problems and the choice of requirement use it.
 * The scene decides whether zeros count, which changes both steps. A refused line's code is turned
 * into the user's message separately, where the names of the axes are known.
 */
import { sceneMaterialization } from '@marwinto/shared/documents';
import { quantitiesEqual } from '@marwinto/shared/money';
import {
  buildVisibleSkuBreakdown,
  calculateAllocatedQuantity,
  createSingleSkuState,
  isMatrixSkuState,
  type SkuBreakdown,
  type SpecAxisLabelsInput,
  specAxisPair,
} from '@marwinto/shared/sku';
import { type CartItem, type MaterializationScene, productLabelOf } from './cart-item.ts';
import { resolveCartLineQuantityState } from './line-quantities.ts';

/** One cell of a line's matrix. */
export interface BreakdownEntry {
  readonly colorName: string;
  readonly sizeName: string;
  readonly quantity: number;
  /** The stock on the books. */
  readonly inventory: number;
}

/** The SKUs that a line stands on. */
export type SkuMaterializationRequirement =
  | { readonly type: 'resolved'; readonly skuBusinessId: string }
  /** The one SKU of a product without colours and sizes. */
  | { readonly type: 'default'; readonly productBusinessId: string }
  /** The same SKU for all cells: their colours and sizes are only noted on the document. */
  | {
      readonly type: 'default-breakdown';
      readonly productBusinessId: string;
      readonly entries: readonly BreakdownEntry[];
    }
  | {
      readonly type: 'breakdown';
      readonly productBusinessId: string;
      readonly entries: readonly BreakdownEntry[];
    };

/**
 * A line is reported with one problem only, the first that `findProblem` meets.
 */
export type MaterializationProblem =
  | 'MULTI_SPEC_NOT_REFINED'
  | 'INVALID_QUANTITY_SOURCE'
  | 'PENDING_CATALOG_ENTRIES'
  | 'REFINEMENT_NOT_READY'
  | 'QUANTITY_MISMATCH';

export interface InvalidMaterialization {
  readonly kind: 'invalid';
  readonly code: MaterializationProblem;
  readonly productLabel: string;
}

export type MaterializationDecision =
  { readonly kind: 'valid'; readonly requirement: SkuMaterializationRequirement } | InvalidMaterialization;

const TEMP_ID_PREFIX = 'temp_';
export const NEW_ID_PREFIX = 'new_';

/** Whether an id stands for something that isn't stored yet. */
function isEphemeralBusinessId(id: string): boolean {
  // Such ids must not pass as a stored SKU: a line that carries one falls back to the default SKU
  // of its product.
  return id.startsWith(TEMP_ID_PREFIX) || id.startsWith(NEW_ID_PREFIX);
}

/** The cells of a line's matrix; none for a line on one SKU. */
export function deriveVisibleBreakdown({ skuState }: Pick<CartItem, 'skuState'>): SkuBreakdown {
  // A line without a state is treated as a single one, which gives an empty breakdown.
  return buildVisibleSkuBreakdown(skuState ?? createSingleSkuState());
}

export function analyzeSkuMaterializationRequirement(
  item: CartItem,
  scene: MaterializationScene = 'sales',
): MaterializationDecision {
  // Derived before the verdict, since an empty breakdown is itself a problem in scenes that count
  // zeros.
  const breakdown = deriveVisibleBreakdown(item);
  const code = findProblem(item, breakdown, scene);
  return code
    ? { kind: 'invalid', code, productLabel: productLabelOf(item) }
    : { kind: 'valid', requirement: requirementOf(item, breakdown, countsZeros(scene)) };
}

/** Whether lines with a quantity of 0 count: a stock count records goods that are gone, too. */
function countsZeros(scene: MaterializationScene): boolean {
  return sceneMaterialization[scene].minQuantity === 0;
}

function findProblem(
  item: CartItem,
  breakdown: SkuBreakdown,
  scene: MaterializationScene,
): MaterializationProblem | undefined {
  const isMulti = item.specMode === 'multi';
  // Comes first, so that a line still to be split gets this message and not one about its
  // quantities.
  if (isMulti && !isMatrixSkuState(item.skuState)) return 'MULTI_SPEC_NOT_REFINED';

  const state = resolveCartLineQuantityState(item, scene);
  if (state.quantitySource === 'invalid') return 'INVALID_QUANTITY_SOURCE';
  if (state.pendingCatalogEntries.length > 0) return 'PENDING_CATALOG_ENTRIES';
  // Ends the checks for scenes that count zeros. Cells of 0 are valid there, and their sum needn't
  // match the line's quantity; a line with several specs only has to have a cell.
  if (countsZeros(scene)) return isMulti && breakdown.length === 0 ? 'MULTI_SPEC_NOT_REFINED' : undefined;
  if (state.refinementStatus === 'pending') return 'REFINEMENT_NOT_READY';

  const isSplit = state.quantitySource === 'matrix';
  // Compares only where the matrix supplies the quantity: cells of 3 and 2 against a line quantity
  // of 6 are a mismatch, against 5 they pass.
  return isSplit && !quantitiesEqual(state.allocatedQuantity, item.quantity)
    ? 'QUANTITY_MISMATCH'
    : undefined;
}

function requirementOf(
  { productBusinessId, skuBusinessId, specMode }: CartItem,
  breakdown: SkuBreakdown,
  withZeros: boolean,
): SkuMaterializationRequirement {
  // Comes before the look at the SKU id, so a line with a SKU but no product isn't resolved.
  // `collectNeededSkus` skips such a requirement.
  if (!productBusinessId) return { type: 'default', productBusinessId: '' };
  // Where zeros don't count, a matrix that adds up to 0 is ignored, and the line goes on to its
  // own SKU or the default one.
  if (breakdown.length > 0 && (withZeros || calculateAllocatedQuantity(breakdown) > 0)) {
    // With a single spec the cells are only notes on one SKU; otherwise each cell needs a SKU of
    // its own.
    const type = specMode === 'single' ? 'default-breakdown' : 'breakdown';
    return { type, productBusinessId, entries: entriesOf(breakdown, withZeros) };
  }
  // Reached only without usable cells, so a matrix takes precedence over a SKU id on the line.
  if (skuBusinessId && !isEphemeralBusinessId(skuBusinessId)) return { type: 'resolved', skuBusinessId };
  return { type: 'default', productBusinessId };
}

function entriesOf(breakdown: SkuBreakdown, withZeros: boolean): BreakdownEntry[] {
  // Cells of 3 and 0 give one entry in a sale and two in a stock count. Dropping the zeros in a
  // sale also keeps SKUs from being created for cells that nobody filled in.
  return breakdown.flatMap(({ colorName, sizes }) =>
    sizes
      .filter(({ quantity }) => withZeros || quantity > 0)
      .map(({ sizeName, quantity, inventory }) => ({ colorName, sizeName, quantity, inventory })),
  );
}

export function materializationDecisionToValidationMessage(
  { code, productLabel }: InvalidMaterialization,
  labels?: SpecAxisLabelsInput,
): string {
  const axes = specAxisPair(labels);
  // Typed as a full record, so a new problem code doesn't compile until it has a text. Each text
  // continues the sentence that begins with the product's label.
  const problems: Readonly<Record<MaterializationProblem, string>> = {
    PENDING_CATALOG_ENTRIES: `已新增${axes}但未填写数量，请在细化面板完成后再提交`,
    REFINEMENT_NOT_READY: `的${axes}数量尚未完成，请在细化面板填写后再提交`,
    INVALID_QUANTITY_SOURCE: '规格状态异常，请移除后重新添加',
    MULTI_SPEC_NOT_REFINED: `已选择"多规格"但还未细化${axes}。\n请在该商品的规格矩阵中完成细化后再提交。`,
    QUANTITY_MISMATCH: `${axes}数量与总数量不一致，请在细化面板调整后再提交`,
  };
  return `商品 "${productLabel}" ${problems[code]}`;
}
