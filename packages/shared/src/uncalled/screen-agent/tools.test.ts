import { describe, expect, it } from 'vitest';
import { parseScreenAgentInvokeParams, validateScreenAgentInvokeParams } from './invoke-params.ts';
import { normalizeAddProductMatrixQuantities } from './matrix-quantities.ts';
import { stripScreenAgentContextMeasureFields } from './measure-fields.ts';
import {
  formatScreenAgentToolCatalogForPrompt,
  formatScreenAgentToolParamsForPrompt,
} from './parameter-prompt.ts';
import { SCREEN_AGENT_TOOL_NAMES, type ScreenAgentToolName } from './tool-names.ts';
import { screenAgentToolUsesCollection } from './tools.ts';

describe('the parameters of a tool', () => {
  const all = { scope: 'all' };
  const cell = { axis1Value: '红' };

  it.each<[ScreenAgentToolName, object, string[]]>([
    ['fillTransferQuantitiesFromStock', { collectionRef: 'inventoryTransfer', target: all }, []],
    [
      'restoreInventoryCheckBookQuantities',
      { collectionRef: 'inventoryCheck', target: all, cells: [{}] },
      ['spec_cell_requires_axis_value'],
    ],
    ['removeLines', { lineRefs: ['a', ' a '] }, ['duplicate_lineRef']],
    ['resolveSalesCustomer', {}, ['customer_identity_required']],
    ['changeSalePrices', { target: all, operation: 'percent', value: -10, unit: 'pack' }, []],
    [
      'changeCostPrices',
      { target: all, operation: 'set', value: -1, unit: 'pack', priceUnit: 'kg' },
      ['price_cannot_be_negative', 'invalid_measure_price_denomination'],
    ],
    [
      'configureProductLine',
      { lineRef: 'l1', targetIdentity: 'A12' },
      [
        'configure_product_target_requires_one_of_lineRef_targetIdentity',
        'configure_product_requires_change',
      ],
    ],
    ['configureProductLine', { lineRef: 'l1', packPlan: { ratio: null } }, []],
    [
      'configureProductLine',
      { lineRef: 'l1', packPlan: {}, productFields: {} },
      ['empty_pack_plan', 'empty_product_fields'],
    ],
    [
      'configureProductLine',
      { lineRef: 'l1', axisChanges: [{ op: 'add', axis: ' 规格1 ', valueName: '红' }] },
      [],
    ],
    [
      'configureProductLine',
      { lineRef: 'l1', productFields: { baseUnitName: '公斤' } },
      ['不能使用称重/长度/面积连续计量单位作为基本单位'],
    ],
    [
      'configureProductLine',
      {
        lineRef: 'l1',
        pricingPlan: [
          {
            role: 'saleDeal',
            scope: 'cells',
            cells: [
              { value: 10, price: { kind: 'set', value: 10 } },
              { ...cell, value: 1e11 },
            ],
          },
        ],
      },
      ['price_cell_requires_axis_value', 'price_cell_requires_one_operation', 'invalid_price'],
    ],
    [
      'configureProductLine',
      { lineRef: 'l1', axisChanges: [] },
      [expect.stringContaining('>=1 items'), 'configure_product_requires_change'],
    ],
    ['addProduct', { productCode: '  ' }, ['productCode_required']],
    ['addProduct', { costPrice: -1 }, [expect.stringContaining('>=0'), 'productCode_required']],
    ['addProduct', { attach: 'line', lineRef: 'l1' }, []],
    ['addProduct', { lineRef: 'l1' }, ['lineRef_requires_attach_line', 'productCode_required']],
    [
      'addProduct',
      { productCode: 'A12', matrixQuantities: [cell] },
      ['single_spec_forbids_matrixQuantities'],
    ],
    [
      'addProduct',
      { productCode: 'A12', specMode: 'multi', quantity: 1, matrixQuantities: [] },
      ['multi_spec_forbids_top_level_quantity', 'multi_spec_requires_matrixQuantities'],
    ],
    ['addSalesProduct', { productCode: 'A12', matrixQuantities: [cell] }, []],
    [
      'addSalesProduct',
      { productCode: 'A12', specMode: 'single', quantity: 1, matrixQuantities: [cell] },
      ['single_spec_forbids_matrixQuantities', 'multi_spec_requires_matrix_without_top_quantity'],
    ],
    [
      'addExistingProduct',
      { productCode: 'A12', collectionRef: 'purchaseReturn', forceNewLine: false },
      ['force_new_line_requires_inventory_check_identity'],
    ],
    [
      'addExistingProduct',
      { collectionRef: 'inventoryCheck', matrixQuantities: [cell] },
      ['inventory_check_requires_explicit_cell_quantity', 'product_identity_required'],
    ],
  ])('%s with %j', (name, params, messages) => {
    const result = parseScreenAgentInvokeParams(name, params);
    expect(result.ok ? [] : result.diagnostic?.issues.map(({ message }) => message)).toEqual(messages);
  });

  it('are cleaned, or refused with a reason', () => {
    expect(parseScreenAgentInvokeParams('resolvePurchaseReturnSupplier', { name: ' 老王 ' })).toEqual({
      ok: true,
      args: { name: '老王' },
    });
    expect(parseScreenAgentInvokeParams('press', {})).toEqual({ ok: false, reason: 'unknown_invoke:press' });
    expect(validateScreenAgentInvokeParams('resolveSalesCustomer', [])).toEqual({
      ok: false,
      reason: 'invalid_invoke_params:resolveSalesCustomer:customer_identity_required',
    });
  });
});

describe('what the model is told', () => {
  it.each([
    ['resolveSalesCustomer', '{ name?:string; phone?:string }'],
    ['removeLines', '{ lineRefs:Array<string> }'],
    ['resolveTransferShop', '{ role:"source"|"target"; identity:string }'],
    ['press', 'unknown'],
  ])('%s takes %s', (name, params) => {
    expect(formatScreenAgentToolParamsForPrompt(name, true)).toBe(params);
  });

  it('is only what the screen can do with measured goods', () => {
    const read = formatScreenAgentToolParamsForPrompt('configureProductLine', true, {
      readDimensions: ['weight'],
    });
    expect(read).toContain('measureUnit?:"kg"|"jin"|"g" — ');
    expect(read).not.toMatch(/draftMeasureUnit|priceMeasureUnit|collectionRef/);

    const draft = formatScreenAgentToolParamsForPrompt('addProduct', true, {
      draftDimensions: ['area'],
      supportsMeasureDrafts: true,
    });
    expect(draft).toContain('measureDraft?:{ archiveUnit?:"m2"; ');
    expect(draft).toContain(
      'pricingPlan?:ProductLinePricingPlan<set|delta|percent|markup>（同 configureProductLine',
    );
    expect(draft).not.toContain('priceUnit?');
  });

  it('lists the tools of a screen in one order', () => {
    const lines = formatScreenAgentToolCatalogForPrompt('purchase').split('\n');
    expect(lines.map((line) => /^- (\w+)（/.exec(line)?.[1])).toEqual([
      'configureProductLine',
      'changeCostPrices',
      'addProduct',
    ]);
    expect(lines[1]).toMatch(/；别名：设置进价、批量加价、批量减价、全部进价$/);
    expect(formatScreenAgentToolCatalogForPrompt('inventoryCheck')).toContain('collectionRef?:');
  });

  it('leaves out what is internal to a context', () => {
    const context = {
      supportsMeasureDrafts: true,
      draftMeasureUnit: 'kg',
      productLines: [{ lineRef: 'l1', measureUnit: 'kg' }, 1],
    };
    const { supportsMeasureDrafts: _, ...shown } = context;
    expect(stripScreenAgentContextMeasureFields(context, true)).toEqual(shown);
    expect(stripScreenAgentContextMeasureFields(context, false)).toEqual({
      productLines: [{ lineRef: 'l1' }, 1],
    });
  });
});

it('knows the tools that work on one list', () => {
  expect(SCREEN_AGENT_TOOL_NAMES.filter(screenAgentToolUsesCollection)).toHaveLength(8);
});

describe('the cells of goods to add', () => {
  it.each([
    ['a purchase', { costPrice: 10 }, { costPrice: 10 }],
    ['a sale', { salePrice: 0, archiveRetailPrice: 30 }, { salePrice: 0, archiveRetailPrice: 30 }],
    ['goods that exist', { unitPrice: 9 }, { unitPrice: 9 }],
  ])('of %s keep the prices that they came with', (_what, prices, expected) => {
    const matrixQuantities = [
      { axis1Value: '红', axis2Value: 'xl码', quantity: 2, ...prices },
      { axis1Value: '红', axis2Value: 'XL' },
      { axis2Value: 'L', quantity: 0 },
    ];
    expect(normalizeAddProductMatrixQuantities({ matrixQuantities })).toEqual([
      { colorName: '红', sizeName: 'XL', quantity: 3, ...expected },
      { colorName: '不分色', sizeName: 'L', quantity: 0 },
    ]);
  });

  it('are none when malformed, and refused when they contradict each other', () => {
    expect(normalizeAddProductMatrixQuantities({ matrixQuantities: [{ axis1Value: ' ' }] })).toEqual([]);
    expect(normalizeAddProductMatrixQuantities(undefined)).toEqual([]);
    const half = { matrixQuantities: [{ axis1Value: '红', quantity: 1.5 }] };
    expect(() => normalizeAddProductMatrixQuantities(half)).toThrow('invalid_quantity');
  });
});
