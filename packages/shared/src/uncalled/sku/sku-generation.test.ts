import { describe, expect, it } from 'vitest';
import {
  filterActiveSkuAttributeReferences,
  generateSkuMatrix,
  validateSkuMatrixLimit,
} from './sku-generation.ts';

const entries = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ id: `${index}`, name: `n${index}` }));

describe('SKU matrix generation', () => {
  it('pairs each colour with each size, colours first', () => {
    const result = generateSkuMatrix({ colors: entries(2), sizes: entries(2) });
    expect(result.skus.map((sku) => `${sku.colorName}${sku.sizeName}`)).toEqual([
      'n0n0',
      'n0n1',
      'n1n0',
      'n1n1',
    ]);
  });

  it('fills an empty axis with its default', () => {
    expect(generateSkuMatrix({ colors: [], sizes: [] }).skus).toEqual([
      { colorName: '均色', sizeName: '均码' },
    ]);
  });

  it.each([
    [10, 10, 100, undefined],
    [11, 10, 0, 'SKU 组合数量 110 超过上限 100，请减少口味或规格数量'],
    [0, 120, 0, 'SKU 组合数量 120 超过上限 100，请减少口味或规格数量'],
  ])('%d colours by %d sizes give %d SKUs', (colors, sizes, count, error) => {
    const specAxisLabels = { color: '口味', size: '规格' };
    const result = generateSkuMatrix({ colors: entries(colors), sizes: entries(sizes), specAxisLabels });
    expect(result).toMatchObject({ success: error === undefined, ...(error && { error }) });
    expect(result.skus).toHaveLength(count);
  });

  it('counts an axis without values as none when only the limit is asked for', () => {
    expect(validateSkuMatrixLimit(0, 500)).toEqual({ valid: true, count: 0 });
  });
});

it('only the latest version of a live SKU keeps its colour and size', () => {
  const live = { id: 1, isDeleted: false, isLatest: true };
  const rows = [
    { ...live, isDeleted: true },
    live,
    { ...live, isLatest: false },
    { id: 2, isDeleted: false },
  ];
  expect(filterActiveSkuAttributeReferences(rows)).toEqual([live]);
});
