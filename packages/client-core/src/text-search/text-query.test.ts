import { describe, expect, it } from 'vitest';
import { Product } from '../database/index.ts';
import { SearchableShop } from '../search/testing/catalogue.ts';
import { QueryBuilder } from './text-query.ts';

describe('a typed text', () => {
  it.each([
    ['ab12', ['AB12', 'xab12']],
    ['A_1', ['A_1', 'xA_1y', 'a_1']],
    ['50%', ['50%棉']],
    [' ', undefined],
  ])('%j as a condition finds the codes that contain it', async (keyword, expected) => {
    const { database } = await SearchableShop.with('AB12', 'xab12', 'A_1', 'a_1', 'xA_1y', 'AB1', '50%棉');
    const clause = QueryBuilder.buildTextSearchClauses('products', keyword);
    const found = clause && database.collection(Product).query(clause).rows();
    expect(found?.map(({ code }) => code).toSorted()).toEqual(expected?.toSorted());
  });

  it.each([
    ['红色T恤', {}, ['红色恤衫']],
    ['hcs', {}, undefined],
    ['hcs', { allowAsciiPinyin: true }, ['红衬衫']],
    ['hongchen', { allowAsciiPinyin: true }, ['红衬衫']],
    ['h', { allowAsciiPinyin: true }, undefined],
    ['hc1', { allowAsciiPinyin: true }, undefined],
  ])('%j with %j finds names by their pinyin', async (keyword, options, expected) => {
    const { database } = await SearchableShop.with('红衬衫', '红色恤衫', '黑长衣衫');
    const keepSoundalikes = QueryBuilder.buildPinyinFallback('products', keyword, options);
    const found = keepSoundalikes?.(database.collection(Product).query().rows());
    expect(found?.map(({ code }) => code)).toEqual(expected);
  });
});
