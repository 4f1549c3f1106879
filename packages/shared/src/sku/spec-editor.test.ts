/*
 * Runs spec commands against small matrices and checks the resulting cells, totals and refusal
 * codes. The cases go from mode switches through adding, removing and renaming axis values to
 * quantity plans, and end with the rule that a refused command changes nothing. Matrices come from
 * matrixOf, where colours and sizes are space-separated lists and cells are named by both values;
 * quantitiesOf turns a matrix back into name and quantity pairs for comparison.
 */
import { describe, expect, it } from 'vitest';
import type { MatrixSkuState } from './sku-state.ts';
import type { ProductDraftAxisChange } from './spec-axis-edit.ts';
import {
  applyProductDraftSpecCommand,
  type ProductDraftSpecCommand,
  type ProductDraftSpecState,
} from './spec-editor.ts';
import { matrixOf, quantitiesOf } from './testing/matrix.ts';

const multi = (matrix: MatrixSkuState): ProductDraftSpecState => ({ mode: 'multi', matrix });

/**
 * For commands that must succeed: a refusal is thrown with its code as the message, so the test
 * fails with the reason.
 */
function run(
  state: ProductDraftSpecState,
  command: ProductDraftSpecCommand,
  options: { discardRemovedCells?: boolean } = {},
) {
  const result = applyProductDraftSpecCommand(state, command, {}, options);
  if (!result.ok) throw new Error(result.error.code);
  return result;
}

/** The cells after axis changes, or the code of the refusal. */
function change(matrix: MatrixSkuState, changes: ProductDraftAxisChange[], discardRemovedCells = false) {
  const result = applyProductDraftSpecCommand(
    multi(matrix),
    { axisChanges: changes },
    {},
    { discardRemovedCells },
  );
  if (!result.ok) return result.error.code;
  // A multi draft gives its list of cells. Any other mode gives the mode's name, which cannot
  // equal an expected list.
  return result.state.mode === 'multi' ? quantitiesOf(result.state.matrix) : result.state.mode;
}

/**
 * The id defaults to the name, which keeps the expected allocation keys readable, as in 蓝__M.
 */
const add = (axis: 'axis1' | 'axis2', name: string, id = name): ProductDraftAxisChange => ({
  op: 'add',
  axis,
  value: { id, name },
});
const removeColor = (valueName: string): ProductDraftAxisChange => ({
  op: 'remove',
  axis: 'axis1',
  valueName,
});
const renameColor = (from: string, to: string): ProductDraftAxisChange => ({
  op: 'rename',
  axis: 'axis1',
  from,
  to,
});

describe('switching the mode', () => {
  it('restores what each mode held', () => {
    // No matrix was stashed yet, so the switch opens an empty one with a total of 0. Adding 红 then
    // creates one cell, which set_all fills with 4. Going back finds the single quantity 7 again,
    // and returning once more finds the 4.
    const opened = run({ mode: 'single', singleQuantity: 7 }, { targetMode: 'multi' });
    expect(opened).toMatchObject({
      allocatedQuantity: 0,
      state: { matrix: { policy: 'required', allocations: {} } },
    });

    const filled = run(opened.state, {
      axisChanges: [add('axis1', '红')],
      quantityPlan: { kind: 'set_all', quantity: 4 },
    });
    const single = run(filled.state, { targetMode: 'single' });
    expect(single.allocatedQuantity).toBe(7);
    expect(run(single.state, { targetMode: 'multi' }).allocatedQuantity).toBe(4);
  });

  it('may go with values and quantities in one command', () => {
    // This works only because the steps run in order: the matrix must exist before values are
    // added, and the cells before they are patched. The names ' 红' and 'l' also show that spaces
    // and letter case are ignored when a cell is looked up.
    const result = run(
      { mode: 'single', singleQuantity: 1 },
      {
        targetMode: 'multi',
        axisChanges: [add('axis1', '红'), add('axis2', 'M'), add('axis2', 'L')],
        quantityPlan: { kind: 'patch_cells', cells: [{ axis1Value: ' 红', axis2Value: 'l', quantity: 3 }] },
      },
    );
    expect(result.state.mode === 'multi' && quantitiesOf(result.state.matrix)).toEqual([
      ['红 M', 0],
      ['红 L', 3],
    ]);
  });
});

describe('adding values', () => {
  const skipped = matrixOf('红', '不分码', { '红 不分码': 2 });

  // With only a colour given, the size axis gets 不分码 so that a cell can exist. The first real size
  // takes over that cell and its 2 pieces; the second size starts at 0.
  it('fills the other axis, then replaces the filler and keeps its quantities', () => {
    expect(change(matrixOf('', ''), [add('axis1', '红')])).toEqual([['红 不分码', 0]]);
    expect(change(skipped, [add('axis2', ' M ')])).toEqual([['红 M', 2]]);
    expect(change(skipped, [add('axis2', 'M'), add('axis2', 'L')])).toEqual([
      ['红 M', 2],
      ['红 L', 0],
    ]);
  });

  // A skip value that stands beside a real one is dropped on the next addition, but only while it
  // holds no stock and is not locked.
  it.each([
    ['drops a vacant skip value', {}, {}, ['红 M', '红 L']],
    ['keeps one with stock', { '红 不分码': { inventory: 3 } }, {}, ['红 不分码', '红 M', '红 L']],
    ['keeps a locked one', {}, { lockedSizeIds: ['不分码'] }, ['红 不分码', '红 M', '红 L']],
  ])('%s beside real values', (_, cells, locks, expected) => {
    const { catalog } = matrixOf('红', '不分码 M');
    // The catalogue is handed in ready-made, already holding both 不分码 and M, so that a skip value
    // can start out beside a real one.
    const matrix = matrixOf('', '', cells, { catalog: { ...catalog, ...locks } });
    const result = change(matrix, [add('axis2', 'L')]);
    expect(Array.isArray(result) && result.map(([name]) => name)).toEqual(expected);
  });

  // A clash can come from the name, compared without spaces and case, or from the id: 蓝 is a new
  // name but reuses the id Red. The valid 绿 added before it does not rescue the command.
  it.each([
    [add('axis1', ' red ', 'other'), 'duplicate_value'],
    [add('axis1', '蓝', 'Red'), 'duplicate_value'],
    [add('axis1', '  '), 'empty_value_name'],
  ])('refuses %j: %s', (refused, code) => {
    expect(change(matrixOf('Red', 'M'), [add('axis1', '绿'), refused])).toBe(code);
  });
});

describe('removing values', () => {
  const state = matrixOf('红 蓝', 'M L', { '红 M': 1, '红 L': 2, '蓝 M': 3, '蓝 L': 4 });
  const onlyRed = matrixOf('红', 'M L', { '红 M': 1, '红 L': 2 });

  it('drops their cells and names them when asked to', () => {
    expect(change(state, [removeColor('蓝')])).toEqual([
      ['红 M', 1],
      ['红 L', 2],
    ]);
    // Both cells of 蓝 are reported by key, and the total falls from 10 to 3.
    const result = run(multi(state), { axisChanges: [removeColor('蓝')] }, { discardRemovedCells: true });
    expect(result).toMatchObject({ discardedAllocationKeys: ['蓝__M', '蓝__L'], allocatedQuantity: 3 });
  });

  // The axis may not stay empty while sizes remain, so 不分色 takes the place of 红. Its cells inherit
  // 1 and 2, or start at 0 when discarding was asked for.
  it('moves the cells of the last one to the filler, unless they are discarded', () => {
    expect(change(onlyRed, [removeColor('红')])).toEqual([
      ['不分色 M', 1],
      ['不分色 L', 2],
    ]);
    expect(change(onlyRed, [removeColor('红')], true)).toEqual([
      ['不分色 M', 0],
      ['不分色 L', 0],
    ]);
  });

  // The size axis holds only a skip value, so removing 红 leaves nothing to describe. Both lists
  // are cleared, and the cell goes too.
  it('empties the matrix when neither axis has a real value left', () => {
    const result = run(multi(matrixOf('红', '不分码', { '红 不分码': 2 })), {
      axisChanges: [removeColor('红')],
    });
    expect(result.state).toMatchObject({ matrix: { catalog: { colors: [], sizes: [] }, allocations: {} } });
  });

  // The last row has two colours that read the same once trimmed. It is refused even with
  // discarding on, since the name does not tell which one is meant.
  it.each([
    ['绿', {}, false, 'value_not_found'],
    ['红', { lockedColorIds: ['红'] }, false, 'locked_value'],
    [
      '红',
      {
        colors: [
          { id: '1', name: '红' },
          { id: '2', name: ' 红' },
        ],
      },
      true,
      'ambiguous_value',
    ],
  ])('of %s from %j is refused: %s', (name, catalog, discard, code) => {
    const matrix = matrixOf('', '', {}, { catalog: { ...state.catalog, ...catalog } });
    expect(change(matrix, [removeColor(name)], discard)).toBe(code);
  });
});

describe('renaming values', () => {
  const state = matrixOf('Red 蓝', 'M', { 'Red M': 1, '蓝 M': 2 });

  // Only the displayed name changes. The key stays Red__M, so the quantity stays attached, and a
  // change of letter case is not mistaken for a clash with the value itself.
  it('keeps their cells', () => {
    const result = run(multi(state), { axisChanges: [renameColor('red', ' RED ')] });
    expect(result.state).toMatchObject({
      matrix: { allocations: { Red__M: { colorName: 'RED', quantity: 1 } } },
    });
  });

  it.each([
    [renameColor('Red', ' 蓝'), 'duplicate_value'],
    [renameColor('Red', ' '), 'empty_value_name'],
    [renameColor('Red', 'Red'), 'no_effect'],
  ])('refuses %j: %s', (rename, code) => {
    expect(change(state, [rename])).toBe(code);
  });
});

describe('quantities', () => {
  const state = multi(matrixOf('红 蓝', 'M L', { '红 M': 1, '红 L': 2, '蓝 M': 3, '蓝 L': 4 }));
  // Two colours with the ids a and b share the name 红, so naming a cell by its values finds two
  // matches.
  const twoReds = multi(matrixOf('', '', { 'a M': { colorName: '红' }, 'b M': { colorName: '红' } }));
  const red = { axis1Value: '红', axis2Value: 'M', quantity: 9 };

  // The patch names the same cell twice, first by values with 9 and then by key with 8, and the
  // later entry wins. Replacing sets the cells that are not named to 0.
  it.each([
    ['set_all', { kind: 'set_all', quantity: 5 }, [5, 5, 5, 5]],
    [
      'patch_cells',
      { kind: 'patch_cells', cells: [red, { allocationKey: '红__M', quantity: 8 }] },
      [8, 2, 3, 4],
    ],
    ['replace_cells', { kind: 'replace_cells', cells: [red] }, [9, 0, 0, 0]],
  ] as const)('%s', (_, quantityPlan, expected) => {
    const { state: next } = run(state, { quantityPlan });
    expect(next.mode === 'multi' && quantitiesOf(next.matrix).map(([, quantity]) => quantity)).toEqual(
      expected,
    );
  });

  // Leaving out axis2Value asks for the size skip value, which this matrix lacks, so no cell is
  // found. The key toString must not reach the method that plain objects inherit.
  it.each([
    [state, { kind: 'patch_cells', cells: [{ axis1Value: '红', quantity: 1 }] }, 'cell_not_found'],
    [state, { kind: 'patch_cells', cells: [{ allocationKey: 'toString', quantity: 1 }] }, 'cell_not_found'],
    [state, { kind: 'patch_cells', cells: [{ ...red, quantity: 1.5 }] }, 'invalid_quantity'],
    [twoReds, { kind: 'patch_cells', cells: [red] }, 'cell_ambiguous'],
    [state, { kind: 'set_all', quantity: -1 }, 'invalid_quantity'],
    [state, { kind: 'set_single', quantity: 1 }, 'single_required'],
    [{ mode: 'single', singleQuantity: 1 }, { kind: 'set_all', quantity: 1 }, 'matrix_required'],
    [{ mode: 'single', singleQuantity: 1 }, { kind: 'set_single', quantity: 1.5 }, 'invalid_quantity'],
    [{ mode: 'single', singleQuantity: 1 }, { kind: 'set_single', quantity: 1 }, 'no_effect'],
  ] as const)('%#: refuses %j', (current, quantityPlan, code) => {
    expect(applyProductDraftSpecCommand(current, { quantityPlan })).toEqual({ ok: false, error: { code } });
  });

  it('of a measured draft may have decimals', () => {
    // The same 1.5 is refused above without a unit; kg is what makes the decimal acceptable.
    const command = {
      quantityPlan: { kind: 'set_single', quantity: 1.5 },
      quantityUnit: { measureUnit: 'kg' },
    } as const;
    expect(run({ mode: 'single', singleQuantity: 0 }, command).allocatedQuantity).toBe(1.5);
  });
});

// The first change succeeds before the second fails, so an edit made in place would show up as a
// difference from the clone.
it('a refused command leaves the state as it was', () => {
  const matrix = matrixOf('红', 'M', { '红 M': 1 });
  const before = structuredClone(matrix);
  expect(change(matrix, [add('axis1', '蓝'), removeColor('绿'), add('axis1', '紫')])).toBe('value_not_found');
  expect(matrix).toEqual(before);
});
