import { expect, it } from 'vitest';
import { findAutoResolvableProductMatch } from './ranking.ts';

it.each([
  [' a–12 ', ['A-12'], 'A-12'],
  ['', ['A12'], undefined],
  ['A12', ['A12', 'A12__2024'], 'A12'],
  ['A12', ['A12', 'A123'], undefined],
  ['A123', ['A123', 'A12'], undefined],
  ['A12', ['A12', 'B12'], 'A12'],
  ['A12', ['A12__2024', 'A12__2025'], undefined],
  ['A12', ['A12__2024', 'B77'], 'A12__2024'],
  ['A12__X', ['A12__X', 'A12__Y'], undefined],
  ['A12', ['A12', 'A12'], undefined],
  ['A12', ['XA12'], undefined],
  ['衬衫', ['衬衫', '白衬衫'], undefined],
  ['衬衫', ['衬衫', 'A12'], '衬衫'],
  ['衬衫', ['白衬衫'], undefined],
])('%j among %j is %s', (keyword, codes, expected) => {
  const candidates = codes.map((code) => ({ code }));
  expect(findAutoResolvableProductMatch(keyword, candidates)?.code).toBe(expected);
});
