/*
 * Checks the messages and defaults of the sales schemas, starting from one valid line and one
 * valid sale and changing a few fields at a time.
 */
import { expect, it } from 'vitest';
import { createSalesOrderInputSchema, salesOrderItemInputSchema } from './input-schemas.ts';
import { findSchemaIssues } from './issues.ts';
import { ID } from './testing/documents.ts';

const line = {
  skuBusinessId: ID,
  productCode: 'A1',
  sku: 'A1__红__M',
  colorName: '红',
  sizeName: 'M',
  quantity: 1,
  unitPrice: 10,
  amount: 10,
};

it.each([
  [{ packRatio: null }, []],
  [{ packRatio: 1 }, ['包装换算比须为不小于 2 的整数']],
  [{ packRatio: 2.5 }, ['包装换算比须为不小于 2 的整数']],
  [{ quantity: 0 }, ['数量必须大于 0']],
  [{ quantity: 1e11 }, ['数量超出允许范围（最大 99999999999.9999）']],
])('a sale line with %o', (changes, messages) => {
  // The changes are spread last to replace the valid values, so each message comes from the
  // changed field alone. A null ratio is allowed, while 1 and 2.5 break the same rule.
  const issues = findSchemaIssues(salesOrderItemInputSchema, { ...line, ...changes });
  expect(issues.map(({ message }) => message)).toEqual(messages);
});

it('a sale gets its defaults, and its date as a date', () => {
  const sale = {
    shopId: ID,
    customerId: ID,
    billNo: 'SO-1',
    billDate: 1_700_000_000_000,
    totalAmount: 10,
    finalAmount: 10,
    details: [line],
  };
  // The two spellings of the discount each get their own default, and the number given as billDate
  // comes out as a Date.
  expect(createSalesOrderInputSchema.parse(sale)).toMatchObject({
    billDate: new Date(1_700_000_000_000),
    paidAmount: 0,
    discountAmount: 0,
    discount_amount: 0,
    details: [{ isPackPrice: false }],
  });
  // A null date must be refused and not read as 1970, and both faults must be reported in one
  // pass.
  const issues = findSchemaIssues(createSalesOrderInputSchema, { ...sale, billDate: null, details: [] });
  expect(issues.map(({ path, message }) => [...path, message])).toEqual([
    ['billDate', '日期无效'],
    ['details', '明细列表不能为空'],
  ]);
});
