import { describe, expect, it } from 'vitest';
import {
  canonicalBarcodeIdentitiesForLookup,
  canonicalizeProductBarcodeIdentityKey,
  canonicalizeProductCodeIdentity,
  isExactProductBarcodeIdentityMatch,
  isSameStoredProductCode,
  isWholeProductCodeExactMatch,
  normalizeStoredProductBarcode,
  normalizeStoredProductCode,
  productCodeEqualityProbeValues,
  replaceProductCodePrefixInSku,
} from './product-code.ts';

describe('product code', () => {
  it.each([
    ['ａｂｃ－１２３', 'ABC-123'],
    ['abc—123', 'ABC-123'],
    ['abc−123', 'ABC-123'],
    ['ab\u00adc', 'ABC'],
    ['abc\u200b123', 'ABC123'],
    ['  ab \t\n c  ', 'AB C'],
    ['A\u3000\u3000B', 'A B'],
    ['ab\u000bcd', 'ABCD'],
    ['ab\tcd', 'AB CD'],
    ['A\u0085\u007fB', 'AB'],
    ['café straße', 'CAFé STRAßE'],
    ['连衣裙  a1', '连衣裙 A1'],
    ['A1 连衣裙', 'A1 连衣裙'],
    ['e\u200b\u0301', 'E\u0301'],
    [undefined, ''],
  ])('%j is known as %j', (code, canonical) => {
    expect(canonicalizeProductCodeIdentity(code)).toBe(canonical);
  });

  it('is stored with at most 50 characters, counted after cleaning', () => {
    const longest = '裙'.repeat(50);
    expect(normalizeStoredProductCode(` ${longest} `)).toBe(longest);
    expect(normalizeStoredProductCode('𠀀'.repeat(50))).toBe('𠀀'.repeat(50));
    expect(() => normalizeStoredProductCode(`${longest}裙`)).toThrow(
      expect.objectContaining({ code: 'PRODUCT_CODE_TOO_LONG', message: '商品款号不能超过 50 个字符' }),
    );
    for (const empty of [undefined, '  ', '\u200b\u0001']) {
      expect(() => normalizeStoredProductCode(empty)).toThrow(
        expect.objectContaining({ code: 'EMPTY_PRODUCT_CODE', message: '商品款号不能为空' }),
      );
    }
  });

  it('equals another by its canonical form, and an empty keyword names no product', () => {
    expect(isSameStoredProductCode('abc-1', 'ＡＢＣ—１')).toBe(true);
    expect(isSameStoredProductCode('', undefined)).toBe(true);
    expect(isWholeProductCodeExactMatch(' a–12 ', 'A-12')).toBe(true);
    expect(isWholeProductCodeExactMatch('', undefined)).toBe(false);
  });

  it.each([
    ['AB-12', ['AB-12', 'ab-12']],
    [' ab-１２ ', ['AB-12', 'ab-12', 'ab-１２']],
    ['   ', []],
    ['\u200b', ['\u200b']],
  ])('%j is looked up as %j', (code, probes) => {
    expect(productCodeEqualityProbeValues(code)).toEqual(probes);
  });

  it.each([
    ['A1__红__M', 'A1', 'b2', 'B2__红__M'],
    ['A1__默认', 'A1', 'a1-new', 'A1-NEW__默认'],
  ])('moves SKU %s from %s to %s', (sku, oldCode, newCode, moved) => {
    expect(replaceProductCodePrefixInSku(sku, oldCode, newCode)).toBe(moved);
  });

  it.each([
    ['A1', 'A1', 'B2', 'INVALID_SKU_PREFIX'],
    ['A1__', 'A1', 'B2', 'INVALID_SKU_PREFIX'],
    ['a1__红', 'A1', ' ', 'INVALID_SKU_PREFIX'],
    ['__红', '', 'B2', 'INVALID_SKU_PREFIX'],
    ['A1__红', 'A1', '  ', 'EMPTY_PRODUCT_CODE'],
  ])('refuses to move SKU %j from %j to %j', (sku, oldCode, newCode, code) => {
    expect(() => replaceProductCodePrefixInSku(sku, oldCode, newCode)).toThrow(
      expect.objectContaining({ code }),
    );
  });
});

describe('barcode', () => {
  it('keeps invisible characters and has a lower-case key', () => {
    expect(normalizeStoredProductBarcode(' ab  12 ')).toBe('AB 12');
    expect(normalizeStoredProductBarcode('ab\u200bc')).toBe('AB\u200bC');
    expect(normalizeStoredProductBarcode('   ')).toBeUndefined();
    expect(canonicalizeProductBarcodeIdentityKey('ABC－12')).toBe('abc-12');
    expect(canonicalBarcodeIdentitiesForLookup(['abc', 'ABC', ' abc ', undefined, ''])).toEqual(['ABC']);
  });

  it.each([
    ['abc-12', 'ABC－12', true],
    ['', '', false],
    ['x', undefined, false],
  ])('%j against %j matches: %s', (probe, barcode, matches) => {
    expect(isExactProductBarcodeIdentityMatch(probe, barcode)).toBe(matches);
  });
});
