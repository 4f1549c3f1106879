/*
 * Checks the ranking of product search results: the numbers and reasons in a rank key, the order
 * that follows from them, the sharing of keys through the cache, and the activity hint text. Times
 * are counted back from one fixed NOW, so the age buckets can be tested to the millisecond. Most
 * order cases go through sortCodes, which builds the intent, sorts and returns only the codes.
 */
import { describe, expect, it } from 'vitest';
import { DAY_MS } from '../calendar/report-ranges.ts';
import type { ProductSearchRankingSignals, ProductSearchScene } from './scene-tier.ts';
import { buildProductSearchIntent } from './search-intent.ts';
import {
  buildProductSearchRankingCache,
  buildProductSearchRankKey,
  compareUnifiedProductSearchResults,
  type ProductSearchRankable,
  sortUnifiedProductSearchResults,
} from './search-ranking.ts';
import { buildProductShopActivityHint, isProductShopActivityHint } from './shop-activity.ts';

const NOW = Date.UTC(2026, 0, 1);
const daysAgo = (days: number) => NOW - days * DAY_MS;
const product = (productCode: string, signals?: ProductSearchRankingSignals): ProductSearchRankable => ({
  id: `id-${productCode}`,
  productCode,
  signals,
});
const sortCodes = (keyword: string, products: readonly ProductSearchRankable[]) =>
  sortUnifiedProductSearchResults(products, buildProductSearchIntent(keyword), 'selection', NOW).map(
    ({ productCode }) => productCode,
  );

// Cleaning drops 呢 and 条码, so the cleaned keyword equals the shorter code. The shorter product is
// given first, which means that input order can't produce the expected result.
it.each([
  ['格子呢外套', '格子外套'],
  ['条码打印纸', '打印纸'],
])('%s finds the product of that very code before %s', (keyword, shorter) => {
  expect(sortCodes(keyword, [product(shorter), product(keyword)])).toEqual([keyword, shorter]);
});

describe('rank key', () => {
  // The seven numbers are whole code, item number, literal name, pinyin, syllable coverage,
  // syllable hits and tie rank. 雪纺裙 shares two of three syllables with 雪纺衫, hence coverage 1, 2
  // hits and a tie rank of 1000 - 13 = 987.
  it.each([
    ['a12', 'A12', [3, 3, 0, 0, 0, 0, 0], 'wholeCode=exact'],
    ['雪纺衫', 'A1 雪纺上衣', [0, 0, 0, 3, 3, 3, 1000], 'cjkTie=1000'],
    ['雪纺衫', 'A1 雪纺裙', [0, 0, 0, 0, 1, 2, 987], 'cjk=partial(2/3)'],
    ['雪坊衫', '雪纺衫', [0, 0, 0, 3, 3, 3, 1000], 'nPinyin=all'],
    ['', 'A12', [0, 0, 0, 0, 0, 0, 0], 'cjkHit=0'],
  ])('of %j and %s begins %j', (keyword, code, begin, reason) => {
    const { key, reasons } = buildProductSearchRankKey(
      product(code),
      buildProductSearchIntent(keyword),
      'sales',
      NOW,
    );
    // The products have no signals, so the scene and the creation date add two zeros.
    expect(key).toEqual([...begin, 0, 0]);
    expect(reasons).toHaveLength(9);
    expect(reasons).toContain(reason);
  });

  const soldAt = (lastSaleAtMs: number) => ({ lastSaleAtMs });
  const boughtAt = (lastInboundAtMs: number) => ({ lastInboundAtMs });
  // Subtracting 1 makes a time one millisecond older, just past the bucket's inclusive bound: 7
  // days is a week, 7 days and 1 ms a month. A sale doesn't count for purchase, so soldAt(NOW)
  // gets its 2 from the missing inbound time.
  it.each<[ProductSearchScene, ProductSearchRankingSignals | undefined, number, string]>([
    ['sales', undefined, 0, 'scene=none'],
    ['sales', {}, 0, 'scene=sales=none'],
    ['sales', soldAt(daysAgo(7)), 3, 'scene=sales=week'],
    ['sales', soldAt(daysAgo(7) - 1), 2, 'scene=sales=month'],
    ['selection', boughtAt(daysAgo(90)), 1, 'scene=selection=quarter'],
    ['selection', boughtAt(daysAgo(90) - 1), 0, 'scene=selection=older'],
    ['ocr', soldAt(NOW + DAY_MS), 3, 'scene=ocr=week'],
    ['purchase', { linkedToPreferredSupplier: true, inventory: 99 }, 3, 'scene=purchase:preferredSupplier'],
    ['purchase', soldAt(NOW), 2, 'scene=purchase:inventory=0,inbound=2'],
    ['purchase', { ...boughtAt(daysAgo(6)), inventory: -1 }, 3, 'scene=purchase:inventory=3,inbound=0'],
    ['purchase', { ...boughtAt(daysAgo(7)), inventory: 20 }, 1, 'scene=purchase:inventory=1,inbound=1'],
    ['purchase', { ...boughtAt(daysAgo(14)), inventory: 21 }, 2, 'scene=purchase:inventory=0,inbound=2'],
    ['purchase', { ...boughtAt(daysAgo(30)), inventory: 5 }, 3, 'scene=purchase:inventory=2,inbound=3'],
    ['purchaseReturn', {}, 0, 'scene=purchaseReturn=none'],
    ['salesExchangeOut', { inventory: 0.5 }, 1, 'scene=salesExchangeOut:activity=0,stock=1'],
  ])('in scene %s with %j ranks %i', (scene, signals, tier, reason) => {
    // With an empty keyword the scene is the only thing that varies. It stands at index 7 of both
    // key and reasons.
    const rankKey = buildProductSearchRankKey(
      product('A1', signals),
      buildProductSearchIntent(''),
      scene,
      NOW,
    );
    expect([rankKey.key[7], rankKey.reasons[7]]).toEqual([tier, reason]);
  });
});

describe('order', () => {
  it('puts the whole code first, then item number, name, sound, activity and age', () => {
    // Fresh activity goes to the weaker matches, to show that it can't lift them above a better
    // match.
    const active = { lastSaleAtMs: NOW, createdAt: NOW };
    expect(
      sortCodes('A12', [
        product('XA12', active),
        product('A12-3', active),
        product('A12 裙', active),
        product('A12'),
      ]),
    ).toEqual(['A12', 'A12 裙', 'A12-3', 'XA12']);
    expect(
      sortCodes('雪纺衫', [product('毛衣', active), product('雪坊衫', active), product('雪纺衫 B')]),
    ).toEqual(['雪纺衫 B', '雪坊衫', '毛衣']);
    // Without a keyword the newly created B leads. The others tie and follow by code unit, so A10
    // comes before A9 and capitals before a small a.
    expect(
      sortCodes('', [
        product('C'),
        product('B', { createdAt: NOW }),
        product('A9'),
        product('A10'),
        product('a1'),
      ]),
    ).toEqual(['B', 'A10', 'A9', 'C', 'a1']);
  });

  it('falls back to the business id, and two rows of one product share its key', () => {
    const intent = buildProductSearchIntent('A12');
    // Equal codes in reverse order leave only the business id to decide.
    const rows = ['2', '1'].map((id) => ({ id, productBusinessId: `p${id}`, productCode: 'A12' }));
    const sorted = sortUnifiedProductSearchResults(rows, intent, 'selection', NOW);
    expect(sorted.map(({ id }) => id)).toEqual(['1', '2']);

    // Both rows get the same business id, so the cache keeps one key, built from the first row,
    // A12.
    const [a, b] = [product('A12'), product('B1')].map((row) => ({ ...row, productBusinessId: 'p1' }));
    if (!a || !b) throw new Error('no rows');
    const cache = buildProductSearchRankingCache([a, b], intent, 'selection', NOW);
    expect(cache.rankKeyByProductKey.size).toBe(1);
    // Both sides read the shared key and tie, although their codes differ; then B1 sorts before
    // C1.
    expect(
      compareUnifiedProductSearchResults(b, { ...a, productCode: 'C1' }, intent, 'selection', cache),
    ).toBe(-1);
  });

  it('needs one fixed time', () => {
    const compare = () =>
      compareUnifiedProductSearchResults(product('A'), product('B'), buildProductSearchIntent('A'));
    expect(compare).toThrow('compareUnifiedProductSearchResults requires cache or nowMs');
  });
});

describe('activity hint', () => {
  // Each part names the smallest window that holds the time: 20 days falls in 30. One millisecond
  // past 90 days, or a time in the future, gives no part.
  it.each([
    [daysAgo(3), daysAgo(20), '近7天销售过 · 近30天入库过'],
    [daysAgo(90), undefined, '近90天销售过'],
    [daysAgo(90) - 1, daysAgo(1), '近7天入库过'],
    [NOW + 1, 0, undefined],
  ])('sold %s, stocked %s: %s', (lastSaleAtMs, lastInboundAtMs, hint) => {
    expect(buildProductShopActivityHint({ nowMs: NOW, lastSaleAtMs, lastInboundAtMs })).toBe(hint);
    // The recognizer must accept whatever the builder writes, and must turn down undefined.
    expect(isProductShopActivityHint(hint)).toBe(hint !== undefined);
  });

  // The text has to begin with 近 and contain 天; a leading space is enough to fail.
  it.each(['近期', '7天', ' 近7天'])('%j is none', (text) => {
    expect(isProductShopActivityHint(text)).toBe(false);
  });
});
