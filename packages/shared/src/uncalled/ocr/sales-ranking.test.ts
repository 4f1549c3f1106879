import { expect, it } from 'vitest';
import { extractSalesOrderOcrStrongHTokens, rerankSalesOrderOcrCandidates } from './sales-ranking.ts';

const catalog = ['A1-白色卫衣', 'A1 黑色卫衣', 'B2 连衣裙', 'C3 碎花连衣裙', '散称红豆'].map(
  (code, index) => ({
    businessId: String(index),
    code,
    ...(index === 3 && { packUnitName: '箱', packRatio: 10 }),
  }),
);

it.each([
  ['（a1白色卫衣）', ['2'], 'none', ['0', '2'], 'exact'],
  ['A1 卫衣', ['2'], 'inferred', ['0', '1', '2'], 'ambiguous'],
  ['A1 黑色卫衣款', ['0', '1'], 'ambiguous', ['1', '0'], 'ambiguous'],
  ['B2 裙', ['3', '2'], 'ambiguous', ['2', '3'], 'inferred'],
  ['红豆', ['4'], 'exact', ['4'], 'inferred'],
  ['连衣裙', ['2', '3'], 'ambiguous', ['3', '2'], 'ambiguous'],
  ['红豆', ['x'], 'inferred', [], 'none'],
] as const)(
  'ranks the products for %s after the model said %j (%s)',
  (rawName, ids, said, ranked, confidence) => {
    const result = rerankSalesOrderOcrCandidates({
      rawName,
      rawQuantity: 3,
      rawUnit: '箱',
      catalog,
      llmCandidateIds: ids,
      llmConfidence: said,
    });
    expect(result).toEqual({
      matchedProductBusinessId: ranked[0] ?? null,
      candidateBusinessIds: ranked,
      matchConfidence: confidence,
    });
  },
);

it('takes no size and no weight for a number of the style', () => {
  expect(extractSalesOrderOcrStrongHTokens('A1 K812 2L 500g 3M B2')).toEqual(['K812', 'A1', 'B2']);
});
