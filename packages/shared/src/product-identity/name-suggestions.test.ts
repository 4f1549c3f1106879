import { describe, expect, it } from 'vitest';
import {
  appendExcludedProductNameCandidates,
  canRefreshProductNameSuggestions,
  normalizeSuggestedProductNameCandidates,
  rankExistingProductsForNameSuggestion,
  shouldAutoPrefetchProductNameSuggestion,
} from './name-suggestions.ts';

it('fetches suggestions at once for a spoken new product with a name', () => {
  const draft = { isNewProductDraft: true, voiceOriginText: '加一款外套', productCode: 'A1 套' };
  expect(shouldAutoPrefetchProductNameSuggestion(draft)).toBe(true);
  for (const change of [
    { isNewProductDraft: undefined },
    { isOffline: true },
    { voiceOriginText: ' ' },
    { productCode: 'A1' },
    { productCode: 'A1 㐀' },
  ]) {
    expect(shouldAutoPrefetchProductNameSuggestion({ ...draft, ...change })).toBe(false);
  }
});

it('gives fresh suggestions five times, unless busy', () => {
  const draft = { productCode: '外套', refreshCount: 4 };
  expect(canRefreshProductNameSuggestions(draft)).toBe(true);
  for (const change of [
    { refreshCount: 5 },
    { isOffline: true },
    { loading: true },
    { saving: true },
    { productCode: 'A1' },
  ]) {
    expect(canRefreshProductNameSuggestions({ ...draft, ...change })).toBe(false);
  }
});

describe('names of an answer', () => {
  it.each([
    [
      ['A', 'B', 'C', 'D'],
      ['A', 'B', 'C'],
    ],
    [
      [' a1  外套 ', 'A1 外套', 'A—1', 'a-1', 3, null, ' '],
      ['a1 外套', 'A—1'],
    ],
    [['当前', 'ｏｌｄ', 'x'.repeat(51), '𠮷'.repeat(50)], ['𠮷'.repeat(50)]],
  ])('%j: %j are shown', (answer, shown) => {
    expect(normalizeSuggestedProductNameCandidates(answer, '当前', ['OLD', undefined])).toEqual(shown);
  });

  it('stay excluded, the first fifteen of them', () => {
    const names = Array.from({ length: 15 }, (_, index) => `名${index}`);
    expect(appendExcludedProductNameCandidates(names.slice(1), ['当前', '新一', '新二'], '当前')).toEqual([
      ...names.slice(1),
      '新一',
    ]);
    expect(appendExcludedProductNameCandidates(names, ['新'], '当前')).toEqual(names);
  });
});

describe('existing codes sent as context', () => {
  const archive = [
    { productCode: 'OLD', updatedAt: 1 },
    { productCode: '红外套', pinyin: 'hongwaitao', updatedAt: 2 },
    { productCode: 'A123-9', updatedAt: 3 },
    { productCode: '大衣', pinyin: 'dayi', updatedAt: 4 },
    { productCode: 'NEW', updatedAt: 5 },
    { productCode: 'a123 外套', updatedAt: 6 },
    { productCode: ' ', updatedAt: 7 },
    { productCode: '外涛', pinyin: 'waitao', updatedAt: Number.NaN },
  ];

  it('are those of the bill, then the most alike, then the latest', () => {
    const rank = (limit?: number) =>
      rankExistingProductsForNameSuggestion({
        currentProductCode: 'A123 外套',
        cartProductCodes: ['C1', 'c1', 'A123 外套'],
        archiveProducts: archive,
        limit,
      });
    // 外涛 scores 8 + 35, A123-9 40, 红外套 16 + 20.
    expect(rank()).toEqual(['C1', '外涛', 'A123-9', '红外套', 'NEW', '大衣', 'OLD']);
    expect(rank(4.9)).toEqual(['C1', '外涛', 'A123-9', 'NEW']);
    expect(rank(0)).toEqual(['C1']);
  });

  it('are the latest alone for no code, ninety of them', () => {
    const archiveProducts = Array.from({ length: 200 }, (_, index) => ({ productCode: `P${index}` }));
    const codes = archiveProducts.map(({ productCode }) => productCode);
    expect(rankExistingProductsForNameSuggestion({ archiveProducts })).toEqual(codes.slice(0, 90));
    expect(rankExistingProductsForNameSuggestion({ archiveProducts, limit: 250 })).toHaveLength(100);
  });
});
