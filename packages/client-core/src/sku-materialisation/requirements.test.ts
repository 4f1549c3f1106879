/*
 * Pins down how a line's spec mode, matrix, quantity and scene decide which SKUs it stands on, or
 * why it is refused. A table runs lines through `analyzeSkuMaterializationRequirement`, and
 * further cases cover the wording of messages and the quantity state of drafts for new products.
 */
import { createMatrixSkuState, createSkuAllocation } from '@marwinto/shared/sku';
import { describe, expect, it } from 'vitest';
import type { CartItem, MaterializationScene } from './cart-item.ts';
import { resolveCartLineQuantityState } from './line-quantities.ts';
import {
  analyzeSkuMaterializationRequirement,
  materializationDecisionToValidationMessage,
} from './requirements.ts';

/**
 * Builds a matrix of one colour with a size per quantity: `matrixOf(3, 2)` has two cells and 5
 * pieces, `matrixOf()` has no cells at all.
 */
const matrixOf = (...quantities: readonly number[]) => {
  const cells = quantities.map((quantity, index) =>
    createSkuAllocation({ id: 'red', name: '红' }, { id: `s${index}`, name: `${index}` }, quantity),
  );
  return createMatrixSkuState({ allocations: Object.fromEntries(cells.map((cell) => [cell.key, cell])) });
};

/**
 * Lets a single-spec line keep a matrix in a sale. The table shows that it doesn't do so in a
 * purchase.
 */
const locked = { customFields: { skuQuantityModeLocked: true } };
/**
 * Has the same effect as the lock, and the table shows it for a purchase.
 */
const inventorySale = { customFields: { inventorySale: true } };

/**
 * Gives a requirement type or a problem code as one string, so the table can list both kinds of
 * outcome. Unless a row says otherwise, the line has several specs and a quantity of 5.
 */
function judge(scene: MaterializationScene, line: Partial<CartItem>): string {
  const item = {
    productBusinessId: 'p',
    productCode: 'A1',
    specMode: 'multi',
    quantity: 5,
    ...line,
  } as const;
  const decision = analyzeSkuMaterializationRequirement(item, scene);
  return decision.kind === 'valid' ? decision.requirement.type : decision.code;
}

describe('what a line stands on', () => {
  // Rows differ from their neighbours in one respect where possible. Cells of 3 and 2 fail in a
  // sale against a quantity of 6, while a stock count takes cells of 0 and 0 against 6, since it
  // doesn't compare the sum. The last rows show that temporary ids, and a SKU id without a
  // product, lead to the default SKU.
  it.each<[string, MaterializationScene, Partial<CartItem>]>([
    ['MULTI_SPEC_NOT_REFINED', 'sales', {}],
    ['MULTI_SPEC_NOT_REFINED', 'inventoryCheck', { skuState: matrixOf() }],
    ['REFINEMENT_NOT_READY', 'sales', { skuState: matrixOf(0, 0) }],
    ['REFINEMENT_NOT_READY', 'sales', { skuState: matrixOf(5), quantity: 0 }],
    ['QUANTITY_MISMATCH', 'sales', { skuState: matrixOf(3, 2), quantity: 6 }],
    ['breakdown', 'sales', { skuState: matrixOf(3, 2) }],
    ['breakdown', 'inventoryCheck', { skuState: matrixOf(0, 0), quantity: 6 }],
    ['INVALID_QUANTITY_SOURCE', 'sales', { specMode: 'single', skuState: matrixOf(5) }],
    ['INVALID_QUANTITY_SOURCE', 'purchase', { specMode: 'single', skuState: matrixOf(5), ...locked }],
    ['default-breakdown', 'sales', { specMode: 'single', skuState: matrixOf(5), ...locked }],
    ['default-breakdown', 'purchase', { specMode: 'single', skuState: matrixOf(5), ...inventorySale }],
    ['INVALID_QUANTITY_SOURCE', 'sales', { specMode: 'single', ...locked }],
    ['resolved', 'sales', { specMode: 'single', skuBusinessId: 'sku' }],
    ['default', 'sales', { specMode: 'single', skuBusinessId: 'temp_1' }],
    ['default', 'sales', { specMode: 'single', skuBusinessId: 'new_1' }],
    ['default', 'sales', { specMode: 'single', skuBusinessId: 'sku', productBusinessId: undefined }],
  ])('is %s in %s for %j', (outcome, scene, line) => {
    expect(judge(scene, line)).toBe(outcome);
  });

  it('is explained with the names of the axes', () => {
    // The label pair replaces the usual names for colour and size, so the expected texts contain
    // 口味 and 规格.
    const message = (code: 'MULTI_SPEC_NOT_REFINED' | 'QUANTITY_MISMATCH') =>
      materializationDecisionToValidationMessage(
        { kind: 'invalid', code, productLabel: 'A1' },
        { color: '口味', size: '规格' },
      );
    expect(message('MULTI_SPEC_NOT_REFINED')).toBe(
      '商品 "A1" 已选择"多规格"但还未细化口味规格。\n请在该商品的规格矩阵中完成细化后再提交。',
    );
    expect(message('QUANTITY_MISMATCH')).toBe(
      '商品 "A1" 口味规格数量与总数量不一致，请在细化面板调整后再提交',
    );
  });
});

describe('where a new product counts its quantity', () => {
  it.each([
    ['single', undefined, undefined],
    ['single', matrixOf(2), 'single_matrix_without_lock'],
    ['multi', undefined, 'multi_without_matrix'],
    ['multi', matrixOf(2), undefined],
  ] as const)('%s', (specMode, skuState, integrityError) => {
    // The lock is set on each of these lines, yet a single-spec line with a matrix is still
    // refused, because the scene is a purchase.
    const line = { specMode, skuState, quantity: 2, isNewProductDraft: true, ...locked };
    const state = resolveCartLineQuantityState(line, 'purchase');
    expect(state.integrityError).toBe(integrityError);
    expect(state.canSubmit).toBe(integrityError === undefined);
    // The cells are added up even when the state is invalid, so the refused line with a matrix
    // still reports 2.
    expect(state.allocatedQuantity).toBe(skuState ? 2 : 0);
  });
});
