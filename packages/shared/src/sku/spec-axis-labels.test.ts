/*
 * Checks the wording of spec axes against two label pairs: the default 颜色/尺码 and 口味/规格 as a tenant
 * might set them. The first group covers how labels are resolved, which labels and names are
 * recognised, and the messages built from them. The second covers the text shown for a SKU's two
 * values, where placeholder names are hidden or replaced.
 */
import { describe, expect, it } from 'vitest';
import {
  formatVisibleSkuSpecText,
  hasDuplicateSpecAxisLabels,
  isApparelColorAxisLabel,
  isApparelSizeAxisLabel,
  isApparelSpecAxisLabels,
  isSkipSkuAttributeName,
  resolveProductSpecAxisLabels,
  resolveSpecAxisLabels,
  specAxisAddSizePickColorTitle,
  specAxisBatchFillHint,
  specAxisDefaultFallbackNoun,
  specAxisNeedOneOfEachMessage,
  specAxisNoun,
  specAxisPair,
  specAxisReduceCountMessage,
  specAxisSalesNotFoundRetryMessage,
  specAxisSkuColumnHeader,
  specAxisValueDisplayName,
} from './spec-axis-labels.ts';

const DEFAULTS = { color: '颜色', size: '尺码' };
const GROCER = { color: '口味', size: '规格' };

describe('axis labels', () => {
  // Labels are trimmed before they are compared, so 规格 and ' 规格' are equal and both give way to
  // the defaults. The number 3 counts as no label, and the 13-character label comes back whole
  // because no length limit applies here.
  it.each([
    [{ color: ' 口味 ', size: '规格' }, GROCER],
    [{ color: '规格', size: ' 规格' }, DEFAULTS],
    [{ color: '', size: '规格' }, DEFAULTS],
    [{ color: 3, size: '规格' }, DEFAULTS],
    [
      { color: '一二三四五六七八九十一二三', size: '规格' },
      { color: '一二三四五六七八九十一二三', size: '规格' },
    ],
    [undefined, DEFAULTS],
  ])('resolves %j to %j', (labels, expected) => {
    expect(resolveSpecAxisLabels(labels)).toEqual(expected);
  });

  it("lets a product's own labels win over the tenant's, even into an equal pair", () => {
    // A blank product label counts as unset, so the tenant's 口味 stays while 净含量 replaces 规格.
    expect(resolveProductSpecAxisLabels({ axis1Label: ' ', axis2Label: '净含量' }, GROCER)).toEqual({
      color: '口味',
      size: '净含量',
    });
    // Only the first axis is overridden here, with the word the tenant uses for the second. The
    // pair is returned as it is, but specAxisNoun resolves it again, finds the two labels equal
    // and answers with the default 尺码.
    const equalPair = resolveProductSpecAxisLabels({ axis1Label: '规格' }, GROCER);
    expect(equalPair).toEqual({ color: '规格', size: '规格' });
    expect(specAxisNoun(equalPair, 'size')).toBe('尺码');
    expect(hasDuplicateSpecAxisLabels(equalPair)).toBe(true);
    expect(hasDuplicateSpecAxisLabels({ color: ' ', size: '' })).toBe(false);
  });

  it('recognises apparel labels and skip names', () => {
    // 色号 contains 色 but does not end with it, so it is not taken for a colour label.
    expect(['花色', '颜色 ', '色号', '', 5].map(isApparelColorAxisLabel)).toEqual([
      true,
      true,
      false,
      false,
      false,
    ]);
    expect([' 鞋码 ', '码数', '码'].map(isApparelSizeAxisLabel)).toEqual([true, true, false]);
    expect([' 不分码 ', '不分色', '不分', undefined].map(isSkipSkuAttributeName)).toEqual([
      true,
      true,
      false,
      false,
    ]);
    expect([isApparelSpecAxisLabels(undefined), isApparelSpecAxisLabels(GROCER)]).toEqual([true, false]);
  });

  it('words messages with the resolved labels', () => {
    expect([
      specAxisPair(undefined),
      specAxisSkuColumnHeader(undefined),
      specAxisDefaultFallbackNoun(GROCER, 'size'),
      specAxisNeedOneOfEachMessage(GROCER),
      specAxisReduceCountMessage(undefined, 120, 100),
      specAxisSalesNotFoundRetryMessage(undefined),
      specAxisBatchFillHint(GROCER),
      specAxisAddSizePickColorTitle(GROCER),
    ]).toEqual([
      '颜色尺码',
      '货号·颜色·尺码',
      '默认规格',
      '请至少添加一种口味或规格',
      'SKU 组合数量 120 超过上限 100，请减少颜色或尺码数量',
      '没找到这件商品，这次没有加入开单。刚才的信息不会保留，请重新完整说一次款号、颜色、尺码和数量，我会按新一轮帮你开单。',
      '点击后输入数字，将复制到当前口味全部规格',
      '请选择要加规格的口味',
    ]);
  });
});

describe('spec text', () => {
  // Names such as 均色 disappear for good, while skip names return as a fallback once nothing
  // visible is left. That is why 均色 with 不分码 reads 不分码, and 均色 with 均码 reads nothing.
  it.each([
    ['红', 'M', {}, '红 M'],
    ['红', 'M', { separator: '' }, '红M'],
    ['均色', 'M', {}, 'M'],
    ['均码', 'M', {}, 'M'],
    ['红', '均码', {}, '红'],
    ['默认颜色', 'XL', {}, 'XL'],
    ['不分色', 'M', {}, 'M'],
    ['均色', '均码', {}, undefined],
    [undefined, undefined, {}, undefined],
    ['不分色', '不分码', {}, '不分色 / 不分码'],
    ['不分色', '不分码', { fallbackWhenAllSkip: false }, undefined],
    ['均色', '不分码', {}, '不分码'],
    ['不分色', '不分码', { labels: GROCER }, '默认口味 / 默认规格'],
    ['不分色', '不分码', { labels: { color: '颜色', size: '规格' } }, '不分色 / 默认规格'],
  ])('%s and %s with %j read %s', (colorName, sizeName, options, expected) => {
    expect(formatVisibleSkuSpecText({ colorName, sizeName }, options)).toBe(expected);
  });

  it('shows a skipped value by its axis, whichever skip name it carries', () => {
    // The value carries the size axis's skip name but sits on the colour axis, and the axis
    // decides the wording.
    expect(specAxisValueDisplayName(undefined, 'color', '不分码')).toBe('不分色');
    expect(specAxisValueDisplayName(GROCER, 'size', ' 不分码')).toBe('默认规格');
    expect(specAxisValueDisplayName(GROCER, 'size', ' 500g ')).toBe('500g');
  });
});
