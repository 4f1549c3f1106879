import { describe, expect, it } from 'vitest';
import {
  classifyOcrResolutionFromHnp,
  formatIdentifierCodeForDisplay,
  isPurchaseOcrExcludedIdentifierFieldName,
  isUnambiguousPurchaseOcrLetterSizeHeader,
  joinExcludedIdentifierFieldsToCode,
  matchPurchaseOcrSizeMatrixHeader,
  parseDisplayInputToCanonical,
  purchaseOcrNameOnlyIdentityMatches,
  purchaseOcrWholeCodesEqual,
} from './identity.ts';

const fieldsOf = (text: string) =>
  text.split(',').map((field) => {
    const [name = '', value] = field.split('=');
    return { name, value };
  });

it('shows codes with a slash and reads them back', () => {
  expect(['A__B__C', 'a___b', undefined].map(formatIdentifierCodeForDisplay)).toEqual(['A/B/C', 'a/_b', '']);
  expect([' A/B ', 'A／B', ' ', null].map(parseDisplayInputToCanonical)).toEqual(['A__B', 'A／B', '', '']);
});

describe('headers of a size matrix', () => {
  it.each([
    ['xl', 'XL', true],
    [' X L ', 'XL', true],
    ['10xl', '10XL', true],
    ['XXXXL', 'XXXXL', true],
    ['f', 'F', true],
    ['160', '160', false],
    ['均码', '均码', false],
    ['颜色', undefined, false],
  ])('%s is size %s, by its letter: %s', (header, size, byLetter) => {
    expect(matchPurchaseOcrSizeMatrixHeader(header)).toBe(size);
    expect(isUnambiguousPurchaseOcrLetterSizeHeader(header)).toBe(byLetter);
  });
});

describe('the code joined from identifier fields', () => {
  it.each([
    ['款号=K1,名称= 衬衫 ,数量=3', 'K1__衬衫'],
    ['款号=A/B', 'A__B'],
    ['款号=A/B,名称=C', 'A/B__C'],
    ['颜色=红,xl=3,款号= ,名称', ''],
  ])('%s: %s', (fields, code) => {
    expect(joinExcludedIdentifierFieldsToCode(fieldsOf(fields))).toBe(code);
  });

  it('leaves out other fields on request, sizes always', () => {
    const options = { excludedNormalizedNames: new Set(['款号']) };
    expect(joinExcludedIdentifierFieldsToCode(fieldsOf('款号=K1,数量=3,XL=2'), options)).toBe('3');
    expect([' 数量 ', 'xl', '规格'].map((name) => isPurchaseOcrExcludedIdentifierFieldName(name))).toEqual([
      true,
      true,
      false,
    ]);
  });
});

it('knows a product by its name alone when its code has no item number', () => {
  expect(purchaseOcrNameOnlyIdentityMatches('衬衫', '衬衫')).toBe(true);
  expect(purchaseOcrNameOnlyIdentityMatches('A123 衬衫', '衬衫')).toBe(false);
  expect(purchaseOcrNameOnlyIdentityMatches('A1', '')).toBe(false);
  expect(purchaseOcrWholeCodesEqual(' A1 ', 'A1')).toBe(true);
  expect(purchaseOcrWholeCodesEqual('a1', 'A1')).toBe(false);
});

it.each([
  ['hnp', 'matched'],
  ['hn', 'attention'],
  ['hp', 'attention'],
  ['h', 'new_product'],
  ['np', 'new_product'],
])('flags %s: %s', (flags, resolution) => {
  const [h = false, n = false, p = false] = Array.from('hnp', (flag) => flags.includes(flag));
  expect(classifyOcrResolutionFromHnp({ h, n, p })).toBe(resolution);
});
