/*
 * Pins the codes and names that the SKU helpers return for literal inputs. The tables cover
 * composing, cleaning and telling default, skipped and registered names apart, and a generated
 * test covers what no table can: that a cleaned code holds no separator and stays the same when
 * cleaned again. Some rows differ from a default only by a space, because some helpers compare
 * exactly and others trim first.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import {
  cleanAttributeName,
  cleanCode,
  composeSkuCode,
  generateDefaultSkuCode,
  hasRegisteredSkuAttributes,
  isDefaultSkuByFields,
  isReservedSkuAttributeName,
  normalizeRegisteredSkuAttributes,
} from './sku-code.ts';

describe('SKU codes', () => {
  // '均色 ' is not exactly the default, so it is cleaned and kept. An empty string is not a missing
  // name: it becomes an empty segment, hence four underscores.
  it.each([
    ['红', 'M', 'A01__红__M'],
    ['均色', 'M', 'A01__M'],
    ['红', '均码', 'A01__红'],
    [undefined, undefined, 'A01__默认'],
    ['均色', '均码', 'A01__默认'],
    ['不分色', '不分码', 'A01__不分色__不分码'],
    ['红__蓝', 'M', 'A01__红_蓝__M'],
    [' 红 ', 'M', 'A01__红__M'],
    ['均色 ', 'M', 'A01__均色__M'],
    ['默认颜色', 'M', 'A01__默认颜色__M'],
    ['', 'M', 'A01____M'],
  ])('composes %s and %s to %s', (color, size, code) => {
    expect(composeSkuCode('A01', color, size)).toBe(code);
  });

  it('gives the default SKU its own code', () => {
    expect(generateDefaultSkuCode('A01')).toBe('A01__默认');
  });
});

describe('cleaning', () => {
  it.each([
    ['a___b', 'a__b'],
    ['a____b', 'a__b'],
    [' 红__ ', '红_'],
    ['深  红', '深  红'],
  ])('cleans the attribute name %j to %j', (name, cleaned) => {
    expect(cleanAttributeName(name)).toBe(cleaned);
  });

  // A bracket is cut only at the end of the text, so 'A01(x)B' stays whole. 'A01  B____C' takes
  // two passes: 'A01 B__C', then 'A01 B_C'.
  it.each([
    ['A01', 'A01'],
    ['补A01', 'A01'],
    ['特价A01（现货）', 'A01'],
    ['A01 (old)', 'A01'],
    ['A01(x)B', 'A01(x)B'],
    ['A01#备注', 'A01'],
    ['A01  B____C', 'A01 B_C'],
    ['新', ''],
  ])('cleans the code %j to %j', (code, cleaned) => {
    expect(cleanCode(code)).toBe(cleaned);
  });

  it('leaves a cleaned code without the segment separator and as it is when cleaned again', async () => {
    const noisy = fc.string({ unit: fc.constantFrom('_', ' ', '补', '新', '#', '(', ')', '（', '）', 'A') });
    await fc.assert(
      fc.property(noisy, (code) => {
        const cleaned = cleanCode(code);
        expect(cleaned).not.toContain('__');
        expect(cleanCode(cleaned)).toBe(cleaned);
      }),
    );
  });
});

describe('default and registered names', () => {
  // '均码' is a default only as a size, so as a colour it counts as registered.
  it.each([
    [{}, false, '均色', '均码'],
    [{ colorName: ' ', sizeName: '不分码' }, false, '均色', '均码'],
    [{ colorName: '不分色', sizeName: 'L' }, true, '均色', 'L'],
    [{ colorName: ' 红__1 ', sizeName: 'M' }, true, '红_1', 'M'],
    [{ colorName: '均码' }, true, '均码', '均码'],
  ])('%j counts as registered: %s', (names, registered, colorName, sizeName) => {
    expect(hasRegisteredSkuAttributes(names)).toBe(registered);
    expect(normalizeRegisteredSkuAttributes(names)).toEqual({ colorName, sizeName });
  });

  it('tells reserved and default names by their exact rules', () => {
    expect([' 均色 ', '均码', '不分色', '均__码'].map(isReservedSkuAttributeName)).toEqual([
      true,
      true,
      false,
      false,
    ]);
    expect(isDefaultSkuByFields({ colorName: '均色', sizeName: '均码' })).toBe(true);
    expect(isDefaultSkuByFields({ colorName: '均色 ', sizeName: '均码' })).toBe(false);
  });
});
