import { describe, expect, it } from 'vitest';
import {
  buildWechatMiniCatalogSessionKey,
  filterWechatMiniCatalogProducts,
  paginateWechatMiniCatalogProducts,
  sliceWechatMiniCatalogFrozenRanking,
  sortWechatMiniCatalogProducts,
} from './catalogue.ts';
import { buildCustomerGoodsRankingFingerprint } from './paging.ts';

const product = (productCode: string, originCreatedAtMs: number, categoryId?: string) => ({
  productBusinessId: productCode,
  productCode,
  originCreatedAtMs,
  categoryId,
});
const codes = (products: readonly { readonly productCode: string }[]) =>
  products.map(({ productCode }) => productCode).join(' ');

describe('the catalogue', () => {
  const products = [
    product('b', 1),
    product('xab-1', 2, 'skirts'),
    product('a', 1, 'other'),
    product('c', 3, 'skirts'),
  ];
  const categories = [{ categoryId: 'other', name: '未分类' }];

  it('begins with the newest products', () => {
    expect(codes(sortWechatMiniCatalogProducts(products))).toBe('c xab-1 a b');
  });

  it.each([
    [{}, 'b xab-1 a c'],
    [{ categoryId: '__all__', search: '　AB ' }, 'xab-1'],
    [{ categoryId: 'skirts' }, 'xab-1 c'],
    [{ categoryId: '__uncategorized__' }, 'b'],
    [{ categoryId: 'other' }, 'b a'],
  ])('shows for %j: %s', (choice, expected) => {
    expect(codes(filterWechatMiniCatalogProducts(products, { ...choice, categories }))).toBe(expected);
  });
});

describe('a cursor', () => {
  const orderedProductIds = Array.from({ length: 45 }, (_, index) => `p${index}`);
  const sessionKey = buildWechatMiniCatalogSessionKey({ tenantId: 't' });
  const readPage = (cursor?: string | null, change: object = {}) =>
    sliceWechatMiniCatalogFrozenRanking({ orderedProductIds, sessionKey, limit: 20, cursor, ...change });
  const first = readPage();
  const cursor = 'nextCursor' in first ? first.nextCursor : null;

  it('leads from page to page', () => {
    const second = readPage(cursor);
    const third = readPage('nextCursor' in second ? second.nextCursor : null);
    expect([first, second, third]).toMatchObject([
      { list: orderedProductIds.slice(0, 20), total: 45 },
      { list: orderedProductIds.slice(20, 40) },
      { list: orderedProductIds.slice(40), nextCursor: null },
    ]);
  });

  it.each([
    ['the list has grown', cursor, { orderedProductIds: ['new', ...orderedProductIds] }],
    ['it is of the older form', '{"offset":20}', {}],
  ])('expires when %s', (_, given, change) => {
    expect(readPage(given, change)).toEqual({ expired: true });
  });

  it.each([
    ['of another search', cursor, { sessionKey: buildWechatMiniCatalogSessionKey({ search: 'x' }) }],
    ['that is damaged', '{', {}],
    ['at the beginning of an older list', '{"offset":0}', {}],
  ])('%s leads to the first page', (_, given, change) => {
    expect(readPage(given, change)).toMatchObject({ list: orderedProductIds.slice(0, 20) });
  });

  it('of the older form leads on for an older portal', () => {
    const page = paginateWechatMiniCatalogProducts(orderedProductIds, { cursor: '{"offset":20}', limit: 20 });
    expect(page).toEqual({
      list: orderedProductIds.slice(20, 40),
      total: 45,
      nextCursor: '{"offset":40}',
    });
  });
});

it('knows a list by its order', () => {
  const lists = [[], ['a'], ['a', 'b'], ['b', 'a']].map(buildCustomerGoodsRankingFingerprint);
  expect(lists.slice(0, 3)).toEqual(['811c9dc5', 'e40c292c', '10f3abd2']);
  expect(lists[3]).not.toBe(lists[2]);
});

it.each([
  [{ categoryId: null, search: ' ABC ' }, { categoryId: '__all__', search: 'abc' }, true],
  [{}, { continuousMeasure: false }, true],
  [{}, { categoryId: '' }, false],
  [{}, { continuousMeasure: true }, false],
])('%j and %j ask for the same list: %s', (left, right, isSame) => {
  expect(buildWechatMiniCatalogSessionKey(left) === buildWechatMiniCatalogSessionKey(right)).toBe(isSame);
});
