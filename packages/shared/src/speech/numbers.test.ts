import { describe, expect, it } from 'vitest';
import { chineseToArabic, normalizeNumericText, normalizeSpokenDigitSequences } from './numbers.ts';

it.each([
  ['电话：幺二三', '电话：123'],
  ['贰零贰肆', '2024'],
  ['兩〇壹拐捌玖', '201789'],
  ['三十', '3十'],
  [undefined, ''],
])('reads the digits of %s one by one', (text, expected) => {
  expect(normalizeSpokenDigitSequences(text)).toBe(expected);
});

describe('a number in a text', () => {
  it.each([
    ['三点五元', '3.5元'],
    ['十点五', '10.5'],
    ['三点 五', '3.5'],
    ['一百零五', '105'],
    ['一百〇五件', '105件'],
    ['一千零二十', '1020'],
    ['二十五', '25'],
    ['两千', '2000'],
    ['一百', '100'],
    ['十五', '15'],
    ['12万', '120000'],
    ['三万零五十', '30050'],
    ['一百五', '150'],
    ['1,234', '1234'],
    ['1，234', '1，234'],
    ['1.2.3', '1.2.3'],
    ['12。5', '12.5'],
    ['1点2点3元', '1.2.3元'],
    ['五点十', '5.10'],
    ['白色', '白色'],
    ['', ''],
  ])('%s is read as %s', (text, expected) => {
    expect(normalizeNumericText(text)).toBe(expected);
  });

  it('is taken out of it', () => {
    expect(['三点五元', '1.2.3', '元'].map(chineseToArabic)).toEqual(['3.5', '1.2.3', '']);
  });
});
