/*
 * Checks the validators for stock transfers, inventory checks, money documents and partners by
 * their complete issue lists, in order. Each group starts from a sound input and spreads changes
 * over it. Much of what is expected follows from values the validators fill in or rename before
 * the schema sees them, so an issue can carry another field's name than the one the caller set.
 */
import { describe, expect, it } from 'vitest';
import {
  validateCustomerForPersistence,
  validateExpenseForPersistence,
  validateInventoryCheckForPersistence,
  validateInventoryTransferForPersistence,
  validatePaymentForPersistence,
  validateReceiptForPersistence,
  validateSupplierForPersistence,
} from './stock-finance-partners.ts';
import { ID, issuesOf, OTHER_ID } from './testing/documents.ts';

it.each<[string, object, string[]]>([
  ['a sound one', {}, []],
  ['of a SKU to be created', { items: [{ skuBusinessId: 'new_1', quantity: 1 }] }, []],
  [
    'of nothing that is known, from another shop',
    { items: [{ quantity: 1 }], sourceShopId: OTHER_ID },
    [
      'items.0: 明细必须包含可解析的商品或规格引用',
      'sourceShopId: 调出店必须是当前门店，请先切换当前门店，再重新填写调拨单',
    ],
  ],
  [
    'without lines, to the shop itself',
    { items: [], targetShopId: ID },
    [': 调拨明细不能为空', 'targetShopId: 调入店不能与调出店相同，请重新选择'],
  ],
])('inventory transfer: %s', (_, changes, issues) => {
  // The user's shop is also the source, as the rules demand. Changing the source alone breaks
  // that, and setting the target to ID sends the goods to where they already are.
  const transfer = {
    shopId: ID,
    sourceShopId: ID,
    targetShopId: OTHER_ID,
    billNo: 'TR-1',
    items: [{ productBusinessId: ID, quantity: 1 }],
  };
  expect(issuesOf(validateInventoryTransferForPersistence({ ...transfer, ...changes }))).toEqual(issues);
});

describe('an inventory check', () => {
  const data = { shopId: ID, billNo: 'CHK-1' };
  // The book quantity is below zero on purpose: a count of 3 must be able to correct a stock of
  // -2.
  const counted = { skuBusinessId: ID, bookQuantity: -2, actualQuantity: 3, costPrice: 1 };

  it('may correct a negative book quantity, and comes back as it was given', () => {
    const details = [counted];
    const result = validateInventoryCheckForPersistence(data, details);
    // The details must be the caller's own array, not the reduced lines made for the schema.
    expect(result.ok && result.value.details).toBe(details);
  });

  // Three equal lines give one issue, not one for each repeat. Without details, or with a refused
  // one, a second issue on "details" follows, because the input schema is then given an empty
  // list.
  it.each<[string, (typeof counted & { packRatio?: number })[], string[]]>([
    ['thrice the same SKU', [counted, counted, counted], ['details: 盘点单不能包含重复规格，请合并后再提交']],
    ['no details', [], [': 盘点明细不能为空', 'details: 数值或数量过小']],
    [
      'a pack of one',
      [{ ...counted, packRatio: 1 }],
      ['0.packRatio: 包装换算比须为不小于 2 的整数', 'details: 数值或数量过小'],
    ],
  ])('with %s', (_, details, issues) => {
    expect(issuesOf(validateInventoryCheckForPersistence(data, details))).toEqual(issues);
  });
});

describe('money', () => {
  // Holds both a customer and a supplier, so the same object serves receipts, payments and
  // expenses.
  const money = { shopId: ID, customerId: ID, supplierId: ID, amount: 10 };

  it('is dated now and paid in cash unless told otherwise', () => {
    expect(issuesOf(validateReceiptForPersistence({ ...money, remark: null }))).toEqual([]);
    expect(issuesOf(validatePaymentForPersistence({ ...money, billDate: '2024-05-01' }))).toEqual([]);
    // An empty payment method is not replaced by cash, and a bad billDate is reported as
    // receiptDate, the name under which it is checked.
    expect(
      issuesOf(validateReceiptForPersistence({ ...money, paymentMethod: '', billDate: 'soon' })),
    ).toEqual(['receiptDate: 日期无效', 'paymentMethod: 不在可选范围内']);
  });

  it('must be something', () => {
    expect(issuesOf(validateExpenseForPersistence({ ...money, expenseType: '', amount: 0 }))).toEqual([
      'expenseType: 费用类型不能为空',
      'amount: 金额必须大于0',
    ]);
    // A negative amount breaks two rules and is reported twice, while the 0 above breaks just one.
    expect(issuesOf(validateReceiptForPersistence({ ...money, amount: -1 }))).toEqual([
      'amount: 金额不能为负数',
      'amount: 金额必须大于0',
    ]);
  });

  it('spent keeps its description as the remark that is checked', () => {
    // The number 5 is no text. Its issue names the remark, since the description takes the place
    // of a missing remark before the check.
    const expense = { ...money, expenseType: 'rent', description: 5 };
    expect(issuesOf(validateExpenseForPersistence(expense))).toEqual(['remark: 内容类型不正确']);
  });
});

it('a customer needs a phone, a supplier only a name', () => {
  expect(issuesOf(validateCustomerForPersistence({ name: '李', mobile: '1' }))).toEqual([]);
  // An empty phone counts as given, so the mobile number doesn't step in for it.
  expect(issuesOf(validateCustomerForPersistence({ name: '李', phone: '', mobile: '1' }))).toEqual([
    'phone: 手机号必填',
  ]);
  expect(issuesOf(validateCustomerForPersistence({ name: '' }))).toEqual([
    'name: 名称不能为空',
    'phone: 手机号必填',
  ]);
  expect(issuesOf(validateSupplierForPersistence({ name: '大发', phone: null }))).toEqual([]);
  // One character over the limit of 100.
  expect(issuesOf(validateSupplierForPersistence({ name: 'x'.repeat(101) }))).toEqual([
    'name: 名称长度不能超过100',
  ]);
});
