import { describe, expect, it } from 'vitest';
import {
  calculateSimilarityScore,
  composeSpuCode,
  extractChineseTokens,
  extractSearchTokens,
  normalizeSpuCode,
  normalizeSpuCodeFromFields,
  parseSpuCodeSegments,
} from './spu-code.ts';

describe('code of style number and name', () => {
  it('is composed and split at the first separator', () => {
    expect(composeSpuCode('A1', '连衣裙')).toBe('A1__连衣裙');
    expect(composeSpuCode('', '连衣裙')).toBe('__连衣裙');
    expect(() => composeSpuCode('A1', ' ')).toThrow('secondarySegment is required when composing SPU code');
    expect(parseSpuCodeSegments('A__B__C')).toEqual({ primary: 'A', secondary: 'B__C' });
    expect(parseSpuCodeSegments('A123__')).toEqual({ primary: 'A123', secondary: '' });
    expect(parseSpuCodeSegments('A123').secondary).toBeUndefined();
  });

  it.each([
    [{}, ''],
    [{ primarySegment: ' A1 ' }, 'A1'],
    [{ secondarySegment: '连衣裙' }, '__连衣裙'],
  ])('of %j is %j', (segments, code) => {
    expect(normalizeSpuCode(segments)).toEqual({ code, productCode: code });
  });

  it.each([
    [[], '未知款号__未知款号'],
    [
      [
        ['货号', 'A123'],
        ['品名', '连衣裙'],
      ],
      'A123__连衣裙',
    ],
    [[[' 货号 ', ' A123连衣裙 ']], 'A123连衣裙__连衣裙'],
    [
      [
        ['货号', ' '],
        ['款号', 'B2'],
      ],
      '未知款号__未知款号',
    ],
  ])('read from %j is %s', (fields, code) => {
    const recognised = fields.map(([name = '', value]) => ({ name, value }));
    expect(normalizeSpuCodeFromFields(recognised).productCode).toBe(code);
  });
});

it.each([
  ['2024春款A123 连衣裙', ['A123']],
  ['24SS-T01', []],
  ['2024A123', []],
  ['12345春款', ['12345']],
  ['2024款号A1', ['2024', 'A1']],
  ['2024 春款', ['2024']],
  ['A2024 2024春款', ['A2024', '2024']],
  ['-A--12-', ['A', '12']],
  [undefined, []],
])('%j is searched by %j', (input, tokens) => {
  expect(extractSearchTokens(input)).toEqual(tokens);
});

it.each([
  ['2024秋冬新款连衣裙', ['连衣裙']],
  ['新款春装外套', ['外套']],
  ['冬瓜色', ['瓜色']],
  ['外套限定款', ['外套']],
  ['秋冬 裙', []],
])('%s names %j', (input, names) => {
  expect(extractChineseTokens(input)).toEqual(names);
});

it.each([
  ['A123', 'a123-01', undefined, 85],
  ['A12 B34 连衣裙', 'ZA12', '法式连衣裙', 60],
  ['A12 甲乙 丙丁 戊己 庚辛 壬癸 子丑 寅卯 辰巳', 'ZA12', '甲乙', 83],
  ['A12 A1 A 连衣裙', 'A12', '连衣裙', 100],
  ['Q1 Q2 A12', 'ZA12', undefined, 80 / 3],
  ['连衣裙', 'A12', '连衣裙', 0],
])('%s against %s scores', (identifier, code, descriptor, score) => {
  expect(calculateSimilarityScore(identifier, code, descriptor)).toBeCloseTo(score, 10);
});
