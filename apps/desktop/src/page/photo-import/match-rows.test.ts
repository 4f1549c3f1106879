import { expect, it } from 'vitest';
import { fromAdminProduct } from '../bills/index.ts';
import { GOODS } from '../purchases/testing/purchases.ts';
import { fillLines } from './fill-lines.ts';
import { doubtOf, indexGoods, isUnknownProduct, knownProductOf } from './import-row.ts';
import { matchRows, readRows } from './match-rows.ts';
import * as rules from './matching.ts';

const product = (id: string) =>
  fromAdminProduct(GOODS.find(({ businessId }) => businessId === id) as (typeof GOODS)[0], 'cost');
const source = (label: string, color: string, quantity: number | null, unit?: string) => ({
  label,
  code: label,
  productId: null,
  candidateIds: [],
  color,
  size: 'M',
  quantity,
  price: 50,
  unit: unit ?? null,
});

it('one search matches all colours of a new style, and no other goods', () => {
  const sources = [
    source('H1', '藏青', 3),
    source('H1', '酒红', null),
    source('H1', '荧光绿', 2),
    source('H2', '黑色', 5),
  ];
  const rows = readRows(rules, sources, [], 'purchase');
  const matched = matchRows(rules, rows, 2, product('M307'), 'purchase');
  expect(matched.map(({ sku, quantity, price }) => [sku, quantity, price])).toEqual([
    ['M307-藏青M', 3, 50],
    ['M307-酒红M', null, 50],
    // A colour that the product doesn't come in is left for the user to choose.
    ['', 2, 50],
    ['', null, null],
  ]);
  expect(matched.map((row) => doubtOf(row, 'purchase'))).toEqual([
    '',
    '数量看不清',
    '颜色尺码对不上',
    '没有匹配的商品',
  ]);
  const chosen = matchRows(rules, matched, 3, product('M307'), 'purchase', 'M307-黑色M');
  expect(chosen.map(({ sku }) => sku)).toEqual(['M307-藏青M', 'M307-酒红M', 'M307-黑色M', '']);
  const undone = matchRows(rules, chosen, 3, undefined, 'purchase', '');
  expect(undone.map(isUnknownProduct)).toEqual([false, false, false, true]);
});

it('what was typed stays when another row gets its goods, or the paper says nothing', () => {
  const sources = [source('H1', '藏青', 3), source('H1', '酒红', 5), source('H1', '黑色', null)];
  const rows = readRows(rules, sources, [], 'purchase');
  const typed = rows.map((row) => {
    const entered = row.place === 1 ? {} : { quantity: 22 };
    return { ...row, ...entered, typed: entered };
  });
  const matched = matchRows(rules, typed, 1, product('M307'), 'purchase');
  expect(matched.map(({ place, quantity }) => [place, quantity])).toEqual([
    [1, 3],
    [2, 22],
    [3, 22],
  ]);
  const chosen = matchRows(rules, matched, 3, product('M307'), 'purchase', 'M307-黑色L');
  expect(chosen[2]).toMatchObject({ sku: 'M307-黑色L', quantity: 22 });
});

it('a total that the lines don’t come to is looked at once, and never goods', () => {
  const openTotal = '各行加起来是 150，请核对是否漏了行';
  const goods = { ...source('M307', '藏青', 3), productId: 'M307' };
  const total = { ...source('合计 200', '', null), price: null, openTotal };
  const rows = readRows(rules, [goods, total], [product('M307')], 'purchase');
  expect(rows.map((row) => [row.place, doubtOf(row, 'purchase'), isUnknownProduct(row)])).toEqual([
    [2, openTotal, false],
    [1, '', false],
  ]);
  expect(fillLines(rows, indexGoods([product('M307')]), 'purchase')).toMatchObject({
    lines: [{ productId: 'M307' }],
  });
});

it('says what it is that a row lacks, and offers first what may be meant', () => {
  const known = (color: string) => ({ ...source('M307', color, 1), productId: 'M307' });
  const sources = [
    known('青'),
    known('荧光绿'),
    { ...source('卫衣', '黑色', 1), candidateIds: ['D905', 'M307'] },
    { ...source('M307 卫衣', '青', 1), candidateIds: ['M307'] },
    { ...source('H8', '黑', 1), candidateIds: ['deleted'] },
  ];
  const rows = readRows(rules, sources, [product('M307'), product('D905')], 'purchase');
  const said = rows.map((row) => [doubtOf(row, 'purchase'), row.sku, row.proposals, isUnknownProduct(row)]);
  expect(said).toEqual([
    ['单上是「青」', 'M307-藏青M', ['M307-藏青M'], false],
    ['颜色尺码对不上', '', undefined, false],
    ['有几款商品对得上，请选一款', '', ['D905-黑色M', 'M307-黑色M'], false],
    ['有一款可能对得上，请核对', '', ['M307-藏青M'], false],
    ['没有匹配的商品', '', undefined, true],
  ]);
});

it('goods that aren’t on file are known by all rows of their style, but not by the price of a pack', () => {
  const sources = [
    source('H1__大衣', '藏青', 3),
    source('H1__大衣', '酒红', 2),
    source('H2', '', 5, '箱'),
    source('H3', '黑色', 1),
  ];
  const rows = readRows(rules, sources, [], 'purchase');
  const known = rows.map((row) => knownProductOf(row, rows, 'purchase'));
  const coat = { code: 'H1 大衣', colors: ['藏青', '酒红'], sizes: ['M'], costPrice: 50 };
  expect(known.slice(0, 3)).toEqual([coat, coat, { code: 'H2', colors: [], sizes: ['M'] }]);
  expect(rows[0] && knownProductOf(rows[0], rows, 'sales')).toMatchObject({ retailPrice: 50 });
});

it('what needs a look comes first, then what went back', () => {
  const sources = [
    source('M307', '黑色', 5),
    { ...source('M307', '酒红', null), isReturned: true as const },
    source('M307', '藏青', 2, '箱'),
    { ...source('M307', '米白', 2), hasAmountMismatch: true as const },
  ].map((row) => ({ ...row, productId: 'M307' }));
  const rows = readRows(rules, sources, [product('M307')], 'purchase');
  expect(rows.map(({ place }) => place)).toEqual([3, 4, 2, 1]);
});
