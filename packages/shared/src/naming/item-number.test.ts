import { describe, expect, it, vi } from 'vitest';
import {
  codeContainsItemNo,
  extractItemNoRecallFragments,
  extractItemNoTokens,
  extractProductChineseName,
  type ItemNoMatchMode,
  resolveItemNoCandidates,
  selectItemNo,
} from './item-number.ts';

it.each([
  ['A123 连衣裙', ['A123']],
  ['连衣裙 170', []],
  ['170', ['170']],
  ['ABC-123 170', ['ABC-123']],
  ['170 ABC-123', ['170', 'ABC-123']],
  ['K-88 165 170', ['K-88', '165']],
  ['165 170', ['165']],
  ['165 170 连衣裙', []],
  ['90-100', ['90-100']],
  ['连衣裙 90-100', []],
  ['连衣裙 100-90', ['100-90']],
  ['AB1 AB1 170 AB1', ['AB1']],
  ['AB--CD12', ['CD12']],
  ['ab_cd123 x', ['CD123']],
  ['2A 3B', []],
  ['ＡＢＣ－１２３', ['ABC-123']],
  ['2025 新款 A123', ['A123']],
  ['2025 连衣裙', []],
  ['A123 XXL', ['A123']],
  [undefined, []],
])('%j has the item numbers %j', (text, tokens) => {
  expect(extractItemNoTokens(text)).toEqual(tokens);
});

it('recalls by every fragment, sizes included', () => {
  expect(extractItemNoRecallFragments('XYZ 170 XYZ')).toEqual(['XYZ', '170']);
});

it.each([
  ['ABC 长袖 T恤', '长袖'],
  ['连衣裙 ABC 连衣裙', '连衣裙'],
  ['A1 𠀀𠀁 裙', '𠀀𠀁'],
  [undefined, ''],
])('%j has the name %j', (text, name) => {
  expect(extractProductChineseName(text)).toBe(name);
});

it.each<[string | undefined, string, ItemNoMatchMode, boolean]>([
  ['AB-12 X9', 'x9', 'token', true],
  ['连衣裙A12', 'a12', 'token', true],
  ['AB-12', 'AB', 'token', false],
  ['AB-12', 'ab', 'substring', true],
  ['AB-12', ' ', 'substring', false],
  [undefined, 'AB', 'substring', false],
])('code %j holds %j as a %s: %s', (code, token, mode, holds) => {
  expect(codeContainsItemNo(code, token, mode)).toBe(holds);
});

describe('choice among item numbers', () => {
  it.each([
    [{ A12: 3, B34: 1 }, 0, { kind: 'selected', tokens: ['B34'] }],
    [{ A12: 0, B34: 2 }, 0, { kind: 'absent', tokens: ['A12'] }],
    [{ A12: 0, B34: 0 }, 0, { kind: 'absent', tokens: ['A12', 'B34'] }],
    [{ A12: 2, K165: 2 }, 1, { kind: 'all', tokens: ['A12', 'K165'] }],
    [{ A12: 2, '90-100': 2 }, 0, { kind: 'selected', tokens: ['A12'] }],
    [{ XXL: 2, '90-100': 2 }, 0, { kind: 'selected', tokens: ['XXL', '90-100'] }],
  ])('among %j with %i holding all', (counts, countOfAll, decision) => {
    const byToken = new Map(Object.entries(counts));
    expect(
      selectItemNo({
        tokens: [...byToken.keys()],
        countOf: (token) => byToken.get(token) ?? 0,
        countOfAll: () => countOfAll,
      }),
    ).toEqual(decision);
  });

  it('counts nothing for a single token', () => {
    const count = vi.fn(() => 0);
    const decision = selectItemNo({ tokens: ['A12'], countOf: count, countOfAll: count });
    expect(decision).toEqual({ kind: 'selected', tokens: ['A12'] });
    expect(count).not.toHaveBeenCalled();
  });

  it.each<[string[], ItemNoMatchMode, string, string[]]>([
    [['A12'], 'token', 'selected', ['A12 连衣裙', 'B34 A12']],
    [['A12'], 'substring', 'selected', ['A12 连衣裙', 'A123', 'B34 A12', 'A12-B34']],
    [['A12', 'B34'], 'token', 'all', ['B34 A12']],
    [['A12', 'Q9'], 'token', 'absent', []],
    [['B5', 'A12'], 'token', 'selected', ['B5']],
    [[], 'token', 'none', []],
  ])('%j by %s keeps the candidates that it decides for: %s', (tokens, mode, kind, kept) => {
    const candidates = ['A12 连衣裙', 'A123', 'B34 A12', 'A12-B34', 'B5'].map((productCode) => ({
      productCode,
    }));
    const resolution = resolveItemNoCandidates({ tokens, candidates, mode });
    expect(resolution.decision.kind).toBe(kind);
    expect(resolution.candidates.map(({ productCode }) => productCode)).toEqual(kept);
  });
});
