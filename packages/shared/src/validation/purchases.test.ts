/*
 * Pins down the issues of purchase orders and returns, including their order, which follows the
 * order of the checks. Each row spreads its changes over a sound document, so the amounts must be
 * recomputed by hand when the line changes. Issues of single line fields start with the index,
 * without 'items' in front.
 */
import { expect, it } from 'vitest';
import { validatePurchaseOrderForPersistence, validatePurchaseReturnForPersistence } from './purchases.ts';
import { ID, issuesOf } from './testing/documents.ts';

/**
 * Two pieces at 10 give 20, the sum on which the amounts below depend.
 */
const line = { productBusinessId: ID, productCode: 'A1', quantity: 2, unitPrice: 10 };
const header = {
  tenantId: ID,
  shopId: ID,
  supplierId: ID,
  supplierName: '大发',
  billNo: 'PO-1',
  operatedBy: ID,
};
/**
 * A total of 20 less the discount of 5 leaves 15 to pay, and it is paid in full.
 */
const order = { ...header, items: [line], discountAmount: 5, finalAmount: 15, paidAmount: 15 };

it.each<[string, object, string[]]>([
  ['a sound order', {}, []],
  ['no supplier', { supplierId: '' }, ['supplierId: 请选择供应商', 'supplierId: 无效的ID格式']],
  [
    'a new product by its identifier fields',
    { items: [{ quantity: 2, unitPrice: 10, identifierFields: [{ name: '货号', value: '' }] }] },
    [],
  ],
  [
    'a new product without any',
    { items: [{ quantity: 2, unitPrice: 10, identifierFields: [] }] },
    ['0.identifierFields: 新品必须提供商品识别字段'],
  ],
  [
    'a line that names nothing',
    { items: [{ quantity: 2, unitPrice: 10 }] },
    ['items.0: 明细必须包含商品引用或新品识别字段'],
  ],
  ['half a piece', { items: [{ ...line, quantity: 0.5 }] }, ['items: 「A1」：数量必须为正整数']],
  [
    'a final amount of its own, which the payment is then held to',
    { finalAmount: 15.01, paidAmount: 15.02 },
    ['finalAmount: 应付金额与明细合计减优惠不一致', 'items: 付款金额不能大于应付金额'],
  ],
  ['a final amount that rounds to the expected one', { finalAmount: 15.004 }, []],
  [
    'a negative discount',
    { discountAmount: -1, finalAmount: undefined },
    ['items: 优惠金额不能为负数', 'discountAmount: 金额不能为负数'],
  ],
])('purchase order: %s', (_, changes, issues) => {
  expect(issuesOf(validatePurchaseOrderForPersistence({ ...order, ...changes }))).toEqual(issues);
});

// Half a piece may be returned, though not ordered: 0.5 at 10 matches the total of 5.
it.each<[string, object, string[]]>([
  ['half a piece', { items: [{ ...line, quantity: 0.5 }], totalAmount: 5 }, []],
  ['a wrong total', { totalAmount: 20.01 }, ['totalAmount: 退货总额与明细合计不一致']],
  ['no lines', { items: [] }, [': 退货明细不能为空']],
  [
    'a product that does not exist yet',
    { items: [{ ...line, productBusinessId: 'temp_1' }] },
    ['0.productBusinessId: 无效的ID格式'],
  ],
])('purchase return: %s', (_, changes, issues) => {
  // There is no discount on a return, so its total equals the line sum of 20.
  const purchaseReturn = { ...header, items: [line], totalAmount: 20 };
  expect(issuesOf(validatePurchaseReturnForPersistence({ ...purchaseReturn, ...changes }))).toEqual(issues);
});
