import { expect, it } from 'vitest';
import { camelToSnake, keysToCamel, keysToSnake, snakeToCamel } from './key-case.ts';

it('carries every column name there and back', () => {
  for (const column of ['tenant_id', 'is_pack_price', 'axis1_label', 'price1', 'a_b_c']) {
    expect(camelToSnake(snakeToCamel(column))).toBe(column);
  }
  expect(['pack-unit', 'price_1', 'a__b'].map(snakeToCamel)).toEqual(['packUnit', 'price_1', 'a_B']);
});

it('turns times into dates by the name of their key, and back', () => {
  const stored = [{ created_at: 5, bill_date: 6, paid_at: '7', lines: [{ sku_id: 'a', quantity: 1 }] }];
  const application = [
    { createdAt: new Date(5), billDate: new Date(6), paidAt: '7', lines: [{ skuId: 'a', quantity: 1 }] },
  ];
  expect(keysToCamel(stored)).toEqual(application);
  expect(keysToSnake(application)).toEqual(stored);
  const hostile = keysToSnake(JSON.parse('{"_Proto__":{"admin":true}}'));
  expect(Object.getPrototypeOf(hostile)).toBe(Object.prototype);
});
