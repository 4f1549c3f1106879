/*
 * Checks that the vocabulary tables agree with each other and that their lookups cope with stored
 * text that is no known code. The groups cover the code lists, the label functions, the document
 * categories with their permissions, and the paper sizes. The tables of cases mix ordinary codes
 * with blanks, wrong case and names that every object inherits.
 */
import { describe, expect, it } from 'vitest';
import { ALL_PERMISSIONS } from '../access/permissions.ts';
import {
  INBOUND_TYPES,
  OUTBOUND_TYPES,
  PAYMENT_METHODS,
  REFERENCE_TYPES,
  STOCK_MOVEMENT_TYPES,
} from './codes.ts';
import {
  DOCUMENT_CENTER_CATEGORIES,
  documentCenterTypeLabel,
  permittedDocumentCenterCategories,
} from './document-categories.ts';
import {
  formatExpenseTypeLabel,
  formatPaymentMethodLabel,
  formatReferenceTypeLabel,
  formatStockMovementLabel,
} from './labels.ts';
import { getLineWidth, isPrintTemplateType, isWholesalePaperSize } from './print-templates.ts';

describe('codes', () => {
  it('put every stock movement on one side', () => {
    // `toEqual` compares order too: the inbound types followed by the outbound ones must match the
    // declaration order of `STOCK_MOVEMENT_TYPES`. A type that is on both sides or on neither
    // fails.
    expect([...INBOUND_TYPES, ...OUTBOUND_TYPES]).toEqual(Object.values(STOCK_MOVEMENT_TYPES));
  });

  it('keep apart what ledger rows carry beside the reference types', () => {
    const types = new Set<string>(Object.values(REFERENCE_TYPES));
    // The set drops duplicates, so equal sizes prove that no two keys share a value.
    expect(types.size).toBe(Object.keys(REFERENCE_TYPES).length);
    // Ledger rows may carry these four codes as their cause although they are no reference types,
    // which is why `formatReferenceTypeLabel` reads `sale` as the fallback.
    const others = ['sale', 'inventory_transfer', 'inventory_transfer_cancellation', 'product_init'];
    expect(others.filter((type) => types.has(type))).toEqual([]);
    expect(Object.values(PAYMENT_METHODS)).not.toContain('balance');
  });
});

describe('labels', () => {
  it.each([
    [formatPaymentMethodLabel, 'cash', '现金'],
    [formatPaymentMethodLabel, '\u3000wechat ', '微信'],
    [formatPaymentMethodLabel, 'balance', '余额'],
    [formatPaymentMethodLabel, 'WECHAT', '其他'],
    [formatPaymentMethodLabel, ' 储值 ', '储值'],
    [formatPaymentMethodLabel, '  ', '其他'],
    [formatPaymentMethodLabel, undefined, '其他'],
    [formatPaymentMethodLabel, 'constructor', '其他'],
    [formatPaymentMethodLabel, 'ＣＡＳＨ', '其他'],
    [formatPaymentMethodLabel, '\u3400', '其他'],
    [formatReferenceTypeLabel, 'sales', '销售收款'],
    [formatReferenceTypeLabel, 'expense', '日常支出'],
    [formatReferenceTypeLabel, 'sale', '其他'],
    [formatExpenseTypeLabel, 'rent', '租金'],
    [formatExpenseTypeLabel, 'T恤', 'T恤'],
    [formatExpenseTypeLabel, 'rent2', '其他'],
  ])('%o of %j is %s', (format, code, label) => {
    expect(format(code)).toBe(label);
  });

  // The first two rows show the reference type overruling the movement type. In the third, `sale`
  // has no entry among the exchange labels, so the movement's own label is used.
  it.each([
    ['sale', 'sales_exchange_in_cancel', '退换货作废'],
    ['sale_return', 'sales_exchange_out_cancel', '退换货作废'],
    ['sale', 'sale', '销售出库'],
    ['sale_return', 'sales_cancellation', '销售退货'],
    ['init', undefined, '建档期初'],
    ['moved', 'toString', '库存变动'],
    [undefined, undefined, '库存变动'],
  ])('a movement %s for %s reads %s', (type, referenceType, label) => {
    expect(formatStockMovementLabel(type, referenceType)).toBe(label);
  });
});

describe('document categories', () => {
  // The expected ids stand in the order of the category list. `receipt` appears for either of its
  // two permissions, and `*` opens every category.
  it.each([
    [['*'], DOCUMENT_CENTER_CATEGORIES.map(({ id }) => id)],
    [[], []],
    [['sales.view'], ['sales', 'receipt']],
    [['goods.purchase.view'], ['purchase', 'purchaseReturn', 'payment']],
    [['sales.final_payment'], ['receipt']],
    [['reports.account.view'], ['expense']],
  ])('%j sees %j', (permissions, ids) => {
    expect(permittedDocumentCenterCategories(permissions).map(({ id }) => id)).toEqual(ids);
  });

  // A permission code that is misspelt in the list would hide its category from users without any
  // error, so each one is looked up among the known codes.
  it('ask for permissions that exist', () => {
    const codes = DOCUMENT_CENTER_CATEGORIES.flatMap((category) =>
      'permission' in category ? [category.permission] : category.anyPermissions,
    );
    expect(codes.filter((code) => !ALL_PERMISSIONS.includes(code))).toEqual([]);
  });

  it('have a name', () => {
    expect(documentCenterTypeLabel('salesReturn')).toBe('销退');
    // @ts-expect-error a stored text that is no category
    expect(() => documentCenterTypeLabel('invoice')).toThrow('invoice');
  });
});

it('fits paper that it does not know to the narrow line', () => {
  const sizes = ['58mm', '80mm', '110mm', '80MM', 'toString', undefined];
  // `map` also passes the index, which does no harm because each of these functions reads a single
  // parameter.
  expect(sizes.map(getLineWidth)).toEqual([32, 48, 64, 32, 32, 32]);
  expect(sizes.map(isWholesalePaperSize)).toEqual([false, true, true, false, false, false]);
  expect(['preorders', 'sales_order', undefined].map(isPrintTemplateType)).toEqual([true, false, false]);
});
