/*
 * Checks how a typed keyword becomes a search intent, how catalogue counts choose between several
 * item numbers, and how product codes are tiered and scored against an intent. The cases are
 * mostly tables of input and expected result. Stub functions stand in for the catalogue count, so
 * the number and order of the questions to it can be checked too.
 */
import { describe, expect, it, vi } from 'vitest';
import { analyzeProductSearchIntentMatch, scoreProductSearchIntentMatch } from './intent-match.ts';
import {
  buildProductSearchIntent,
  resolveProductSearchIntentByItemNoRecall,
  withResolvedHProbe,
} from './search-intent.ts';

const termsOf = (keyword: string) => buildProductSearchIntent(keyword).nTerms.map(({ value }) => value);

describe('intent', () => {
  it('reads item number and name out of a question', () => {
    // Pins the order of recallProbes as well: raw, normalized and cleaned keyword, then the item
    // number, then the name terms.
    expect(buildProductSearchIntent(' 帮我查一下 ａ１２３ 红色连衣裙库存多少 ')).toEqual({
      rawKeyword: '帮我查一下 ａ１２３ 红色连衣裙库存多少',
      normalizedKeyword: '帮我查一下 A123 红色连衣裙库存多少',
      cleanedKeyword: 'A123 红色连衣裙',
      itemNoTokens: ['A123'],
      hProbe: 'A123',
      nTerms: [{ value: '红色连衣裙', pinyinKey: 'hongselianyiqun' }],
      recallProbes: [
        '帮我查一下 ａ１２３ 红色连衣裙库存多少',
        '帮我查一下 A123 红色连衣裙库存多少',
        'A123 红色连衣裙',
        'A123',
        '红色连衣裙',
      ],
    });
  });

  it('is empty for no keyword, and keeps the keyword of a question without goods', () => {
    expect(buildProductSearchIntent(undefined)).toMatchObject({
      rawKeyword: '',
      nTerms: [],
      recallProbes: [],
    });
    // Both words are query noise, so nothing is left after cleaning. The raw and normalized
    // keywords are equal here and give a single probe.
    expect(buildProductSearchIntent('库存多少')).toMatchObject({
      cleanedKeyword: '',
      recallProbes: ['库存多少'],
    });
  });

  // Noise is removed in one pass: taking 商品 out of 看商品看 leaves 看看, which stays although it is a
  // noise word itself. A single character such as 红 makes no term, and a repeated term counts
  // once.
  it.each([
    ['红色商品裙', ['红色裙']],
    ['看商品看', ['看看']],
    ['红 红色 红色', ['红色']],
    ['红色的呢', ['红色的']],
    ['毛呢大衣 呢子', ['毛呢大衣', '呢子']],
    ['红色 长袖', ['红色', '长袖']],
  ])('%s asks for %j', (keyword, terms) => {
    expect(termsOf(keyword)).toEqual(terms);
  });

  // The longest token wins. At equal length the first one stays in front, because the sort is
  // stable.
  it.each([
    ['AB123 CD4567', 'CD4567'],
    ['AB123 CD456', 'AB123'],
  ])('%s searches %s as the item number', (keyword, hProbe) => {
    expect(buildProductSearchIntent(keyword).hProbe).toBe(hProbe);
  });

  it('takes another item number without changing the given intent', () => {
    const intent = buildProductSearchIntent('AB123 CD456 红色');
    // toBe demands the very same object: an unchanged item number must not build a new intent.
    expect(withResolvedHProbe(intent, 'AB123')).toBe(intent);
    expect(withResolvedHProbe(intent, 'CD456')).toMatchObject({
      hProbe: 'CD456',
      cleanedKeyword: 'AB123 CD456 红色',
    });
    expect(intent.hProbe).toBe('AB123');
  });

  // The counts stand for AB123, for CD456 and for both together. With 5, 2 and 1 the rarer CD456
  // replaces AB123; in the other two rows the result is the AB123 that the intent began with.
  it.each([
    [[5, 2, 1], 'CD456'],
    [[0, 3, 0], 'AB123'],
    [[3, 3, 0], 'AB123'],
  ])('with the counts %j the catalogue chooses %s', async (counts, hProbe) => {
    const countContaining = vi.fn<(tokens: readonly string[]) => Promise<number>>();
    // The answers are handed out in call order, so each count belongs to its token only while the
    // calls run one after another.
    for (const count of counts) countContaining.mockResolvedValueOnce(count);
    const intent = buildProductSearchIntent('AB123 CD456');
    expect((await resolveProductSearchIntentByItemNoRecall(intent, countContaining)).hProbe).toBe(hProbe);
    expect(countContaining.mock.calls).toEqual([[['AB123']], [['CD456']], [['AB123', 'CD456']]]);
  });

  it('asks the catalogue nothing about a single item number', async () => {
    const intent = buildProductSearchIntent('AB123');
    // Any call would reject and so fail the test.
    const count = () => Promise.reject(new Error('counted'));
    expect(await resolveProductSearchIntentByItemNoRecall(intent, count)).toBe(intent);
  });
});

describe('match', () => {
  // The keyword is typed in lower case and still meets codes in upper case. A12 as a separate
  // token ranks above A12 with a suffix, and that above A12 inside a longer token.
  it.each([
    ['A12 连衣裙', 3, 1000],
    ['A12-3', 2, 800],
    ['XA12', 1, 600],
    ['B99', 0, 0],
  ])('item number A12 against %s is tier %i', (code, tier, score) => {
    const intent = buildProductSearchIntent('a12');
    expect(analyzeProductSearchIntentMatch(intent, code).hTier).toBe(tier);
    expect(scoreProductSearchIntentMatch(intent, code).composite).toBe(score);
  });

  // 群 and 裙 differ in writing but sound alike, so 连衣群 finds 连衣裙 by sound only. A space inside the
  // name, as in 红 色, doesn't stop a literal match.
  it.each([
    ['连衣裙', 'A1 连衣裙', 'nLiteral=all', 'nPinyin=none', 920],
    ['连衣群', 'A1 连衣裙', 'nLiteral=none', 'nPinyin=all', 270],
    ['连衣裙', 'A1 群', 'nLiteral=none', 'nPinyin=all', 190],
    ['红色', 'A1 红 色', 'nLiteral=all', 'nPinyin=none', 320],
    ['红色 连衣群', '红色连衣 A1 连衣裙', 'nLiteral=partial(1/2)', 'nPinyin=partial(1/2)', 490],
    ['连衣群 毛呢', 'A1 连衣裙', 'nLiteral=none', 'nPinyin=partial(1/2)', 200],
    ['连衣裙', 'A1', 'nLiteral=none', 'nPinyin=none', 0],
  ])('name %s against %s: %s, %s', (keyword, code, nLiteralReason, nPinyinReason, composite) => {
    const intent = buildProductSearchIntent(keyword);
    expect(analyzeProductSearchIntentMatch(intent, code)).toMatchObject({ nLiteralReason, nPinyinReason });
    expect(scoreProductSearchIntentMatch(intent, code).composite).toBe(composite);
  });

  // xy yields neither an item number nor a Chinese term, so the match has to fall back to the
  // keyword as text, in either letter case.
  it('finds a keyword too short for either as plain text', () => {
    const intent = buildProductSearchIntent(' xy ');
    expect(analyzeProductSearchIntentMatch(intent, 'axy-1')).toMatchObject({
      nLiteralTier: 3,
      nLiteralReason: 'nLiteral=all',
    });
    expect(analyzeProductSearchIntentMatch(intent, 'B1')).toMatchObject({
      nLiteralTier: 0,
      nLiteralReason: 'nLiteral=none',
    });
    expect(scoreProductSearchIntentMatch(intent, 'XY')).toMatchObject({ hExact: true, composite: 1000 });
  });
});
