/*
 * Checks with tables of written texts how a row's fields are cleaned, how numbers are read, when a
 * row counts as returned, and how amounts and data faults are judged.
 */
import { describe, expect, it } from 'vitest';
import {
  checkDataQuality,
  parseBusinessNumber,
  processBusinessFields,
  validateBusinessAmount,
} from './business-fields.ts';

const process = (fields: Record<string, string>) => processBusinessFields(new Map(Object.entries(fields)));

describe('a field', () => {
  it.each([
    ['款号', '退货A123', 'A123', true],
    ['款号', 'A123退', 'A123', true],
    ['款号', '[退]A123', 'A123', true],
    ['款号', 'A123（退货）', 'A123', true],
    ['款号', '退', '退', true],
    ['款号', '连衣裙退货', '连衣裙', false],
    ['款号', '补A12', 'A12', false],
    ['名称', '新款', '新款', false],
    ['名称', '【特价】连衣裙【新】', '连衣裙【新】', false],
  ])('%s %s is %s, maybe returned: %s', (field, text, cleaned, isSuspected) => {
    const { processed, warnings, isReturn } = process({ [field]: text });
    expect(processed.get(field)).toBe(cleaned);
    expect(warnings).toEqual(isSuspected ? ['款号含退货标记，请确认是否为退货行'] : []);
    // A mark in the code or name of the goods raises at most a warning. It never makes the row a
    // return by itself.
    expect(isReturn).toBe(false);
  });

  it.each([
    ['¥1,280.00', 1280, '移除货币符号: ¥; 移除千分位'],
    ['12·5', 12.5, '规范手写小数分隔符'],
    ['35', 35, undefined],
    ['24/22', undefined, '无效数字，保持空值'],
    ['面议', undefined, '无效数字，保持空值'],
  ])('reads the number %s as %s', (text, value, reason) => {
    expect(parseBusinessNumber(text)).toMatchObject({ value, reason, original: text });
  });
});

it.each([
  [{ 数量: '-3件', 备注: '' }, true, 3],
  [{ 数量: '3', 备注: '已退款' }, true, 3],
  [{ 数量: '3', 名称: '退货专用袋' }, false, 3],
  [{ 数量: '', 备注: '' }, false, 0],
])('%j is returned: %s', (fields, isReturn, quantity) => {
  // A negative quantity or a refund in the remarks makes a return, and the quantity comes out
  // positive. 退货 within the name of a bag doesn't, and a blank quantity is read as 0.
  const row = process(fields);
  expect(row.isReturn).toBe(isReturn);
  expect(row.processed.get('数量')).toBe(quantity);
});

it.each([
  [10, 10, 100.004, true],
  [1, 10, 10.01, true],
  [10, 10, 100.02, false],
  [10, undefined, 100, false],
])('%s at %s make %s: %s', (quantity, price, amount, valid) => {
  // 100.004 is within the tolerance of 0.01 and 100.02 isn't. Without a price there is nothing to
  // compare, so the amount isn't valid.
  expect(validateBusinessAmount(quantity, price, amount).valid).toBe(valid);
});

it.each([
  [0, undefined, 'both_invalid', true],
  [0, 0, 'invalid_quantity', false],
  [1, -1, 'invalid_price', false],
  [1, 0, undefined, false],
])('%s at %s has the fault %s', (quantity, price, type, skip) => {
  // A price of 0 is accepted, so 0 at 0 lacks only the quantity and the row is kept.
  expect(checkDataQuality(quantity, price)).toMatchObject({ skip, ...(type && { type }) });
});
