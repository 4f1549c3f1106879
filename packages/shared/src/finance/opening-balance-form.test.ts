/*
 * Pins how the two text fields of an opening balance, debt and prepayment, map to one signed
 * amount and back. Debt is positive and prepayment negative, for customers and suppliers alike.
 * The last cases check the text that describes such an amount.
 */
import { describe, expect, it } from 'vitest';
import {
  describeOpeningBalance,
  resolveOpeningBalancePair,
  splitSignedOpeningBalance,
} from './opening-balance-form.ts';

describe('the two fields of an opening balance', () => {
  // Surrounding space is ignored, the ideographic one included. A second field of 0.00 counts as
  // unfilled, so it doesn't clash with 100.
  it.each([
    ['', '', 0],
    ['120.5', '', 120.5],
    ['', ' 80\u3000', -80],
    ['100', '0.00', 100],
    ['12.', '', 12],
    ['.5', '', 0.5],
    ['9999999999999.99', '', 9999999999999.99],
  ])('hold "%s" and "%s": %d', (debt, prepayment, signedAmount) => {
    const result = resolveOpeningBalancePair({ partnerType: 'customer', debt, prepayment });
    expect(result).toEqual({ ok: true, signedAmount });
  });

  // Thirteen integer digits and two decimals are the limit, so the fourteen digits of
  // 10000000000000 are refused. Full-width digits are refused too.
  it.each(['-1', '+1', '1,000', '1e3', '1.234', 'x', '.', '1 0', '１２', '10000000000000'])(
    'don’t hold %s',
    (text) => {
      const error = '请输入正数金额';
      // The other field is filled each time, which shows that a malformed amount is reported ahead
      // of the clash between two fields.
      for (const fields of [
        { debt: text, prepayment: '1' },
        { debt: '1', prepayment: text },
      ]) {
        expect(resolveOpeningBalancePair({ partnerType: 'supplier', ...fields })).toEqual({
          ok: false,
          error,
        });
      }
    },
  );

  it('exclude each other', () => {
    expect(resolveOpeningBalancePair({ partnerType: 'supplier', debt: '100', prepayment: '50' })).toEqual({
      ok: false,
      error: '欠供应商款和预付供应商款只能填一项，请只保留其中一个金额',
    });
  });

  it('are filled from a stored balance', () => {
    // Taking the values in order relies on debt coming before prepayment in the result.
    const fields = [120.5, -80, 0, undefined].map((amount) =>
      Object.values(splitSignedOpeningBalance(amount)),
    );
    expect(fields).toEqual([
      ['120.5', ''],
      ['', '80'],
      ['', ''],
      ['', ''],
    ]);
  });
});

it.each([
  ['customer', -30, '期初预收 ¥30.00'],
  ['supplier', 1500, '欠供应商款 ¥1500.00'],
  ['supplier', 0, '无期初账款'],
] as const)('tells the balance of a %s of %d', (partnerType, amount, text) => {
  expect(describeOpeningBalance(partnerType, amount)).toBe(text);
});
