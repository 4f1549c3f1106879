import { describe, expect, it } from 'vitest';
import {
  extractHeaderEmbeddedUnit,
  extractPriceHeaderEmbeddedUnit,
  getPurchaseOcrHeaderKeywords,
  isPurchaseOcrRejectedTableHeader,
  normalizePurchaseOcrTableHeader,
  PURCHASE_OCR_HEADER_KEYWORDS,
  resolvePurchaseOcrAllowedTableHeader,
  splitPurchaseOcrCompoundHeader,
} from './header-vocabulary.ts';

describe('a printed header', () => {
  it.each([
    [' 货号 ', '款号', '款号'],
    ['小it', '小计', '小计'],
    ['小IT', undefined, undefined],
    ['多规格', '尺码', '尺码'],
    ['件数', undefined, undefined],
    ['客户名称', undefined, undefined],
    ['重量', undefined, '数量'],
    ['数量（件）', undefined, '数量'],
    ['单价(元/斤)', undefined, '单价'],
    ['数量/单价', undefined, '数量'],
    ['计价单位', undefined, '单位'],
    ['单价单位', undefined, '单价单位'],
    ['金额(元)', undefined, undefined],
    ['款号/货号', '款号', '款号'],
  ])('%s means %s, and %s beside measures', (header, meaning, measured) => {
    const options = { enabledDimensions: ['weight'] } as const;
    expect(resolvePurchaseOcrAllowedTableHeader(header)).toBe(meaning);
    expect(resolvePurchaseOcrAllowedTableHeader(header, options)).toBe(measured);
    expect(normalizePurchaseOcrTableHeader(header)).toBe(meaning ?? header.trim());
    expect(normalizePurchaseOcrTableHeader(header, options)).toBe(measured ?? header.trim());
  });

  it('has the unit of an enabled measure alone', () => {
    expect(normalizePurchaseOcrTableHeader('重量(kg)', { enabledDimensions: ['length'] })).toBe('重量(kg)');
  });

  it.each([
    ['数量( kg )', 'kg', undefined],
    ['净重/斤', '斤', undefined],
    ['金额(元)', undefined, undefined],
    ['数量件', undefined, undefined],
    ['单价(元/斤)', undefined, '斤'],
    ['进价（元／kg）', undefined, 'kg'],
    ['单价/元/斤', undefined, '斤'],
    ['批发价(¥/件)', undefined, '件'],
    ['单价(￥)', undefined, undefined],
    ['单价/元', undefined, undefined],
  ])('%s counts in %s and is priced per %s', (header, quantityUnit, priceUnit) => {
    expect(extractHeaderEmbeddedUnit(header)).toBe(quantityUnit);
    expect(extractPriceHeaderEmbeddedUnit(header)).toBe(priceUnit);
  });

  it('may be two', () => {
    expect(splitPurchaseOcrCompoundHeader(' 数量单价 ')).toEqual(['数量', '单价']);
    expect(splitPurchaseOcrCompoundHeader('数量 单价')).toBeUndefined();
  });
});

it('knows the columns that say nothing of goods', () => {
  expect(['客户名称', ' 本单欠款 ', '名称'].map(isPurchaseOcrRejectedTableHeader)).toEqual([
    true,
    true,
    false,
  ]);
});

it('looks for the words of the enabled measures too', () => {
  expect(getPurchaseOcrHeaderKeywords({ enabledDimensions: ['weight', 'area'] })).toEqual([
    ...PURCHASE_OCR_HEADER_KEYWORDS,
    '重量',
    '净重',
    '毛重',
    '斤数',
    '面积',
    '平米数',
    '平方数',
    '单位',
  ]);
});
