import { expect, it } from 'vitest';
import {
  collectSizeAdhesionInsertions,
  isClothingXSizeSuffixAt,
  listClothingSizeDetachCandidates,
  VOICE_CLOTHING_PROGRESSIVE_SPOKEN_X_SUFFIXES,
} from './size-suffix.ts';

it('tries short spoken sizes first', () => {
  expect(VOICE_CLOTHING_PROGRESSIVE_SPOKEN_X_SUFFIXES.map(({ suffix }) => suffix).join(' ')).toBe(
    '叉 四叉 三叉 双叉 两叉 单叉 叉l 叉L 四叉l 四叉L 三叉l 三叉L 双叉l 双叉L 两叉l 两叉L 单叉l 单叉L',
  );
});

it.each([
  ['A1233XL', ['A1233 XL', 'A123 3XL']],
  ['a123三叉', ['A1233 XL', 'A123 3XL']],
  ['A123X', ['A12 3XL', 'A123 XL']],
  ['A12XL', ['A12 XL']],
  ['A1XL', []],
  ['ABC170', ['ABC 170']],
  ['A123', []],
  [' ', []],
])('%s may be %j', (keyword, expected) => {
  const candidates = listClothingSizeDetachCandidates(keyword);
  expect(candidates.map(({ keyword: code, size }) => `${code} ${size}`)).toEqual(expected);
});

it.each([
  ['A12340码', 'A123|40码'],
  ['A12S码', 'A12|S码'],
  ['A12XL码', 'A12X|L码'],
  ['AB1040码', 'AB1|040码'],
  ['A1440码', 'A14|40码'],
  ['A123，40码', 'A123，40码'],
  ['A123四叉', 'A123|四叉'],
  ['A123两叉l，B1240码', 'A123|两叉l，B12|40码'],
  ['A123叉', 'A123叉'],
  ['A-1三叉', 'A-1三叉'],
  ['A-140码', 'A-1|40码'],
])('%s is parted into %s', (text, expected) => {
  const parted = collectSizeAdhesionInsertions(text).reduceRight(
    (rest, { index }) => `${rest.slice(0, index)}|${rest.slice(index)}`,
    text,
  );
  expect(parted).toBe(expected);
});

it.each([
  [[0, 300, 900, 1000], [{ index: 4, kind: 'clothingX' }]],
  [[0, 300, 400, 1000], []],
  [[], []],
])('parts equal characters by the pauses at %j', (timestamps, insertions) => {
  const ranges = [
    { start: 0, end: 3 },
    { start: 3, end: 4 },
    { start: 4, end: 5 },
    { start: 5, end: 6 },
  ];
  expect(collectSizeAdhesionInsertions('A12三三叉', { ranges, timestamps })).toEqual(insertions);
});

it('knows where a spoken size begins', () => {
  expect([4, 5].map((index) => isClothingXSizeSuffixAt('A123四叉', index))).toEqual([true, false]);
});
