import { describe, expect, it } from 'vitest';
import { salesOcrProductIds } from './sales-ids.ts';
import { resolveSalesOrderOcrUnitForProduct } from './sales-prices.ts';

const kg = { measureUnit: 'kg' };
const boxed = { packUnitName: '箱', packRatio: 12 };
const soldAt7 = { baseUnitName: '双', packUnitName: '包', packRatio: 10, usualPrice: 7 };

describe('a line of an order', () => {
  it.each([
    [
      kg,
      1,
      '斤',
      undefined,
      '',
      { quantity: 0.5, unitConversionStatus: 'converted', reason: '1斤自动换算为0.5kg' },
    ],
    [
      kg,
      2,
      'kg',
      6,
      '斤',
      { quantity: 2, unitPrice: 12, unitConversionStatus: 'converted', reason: '单价自动换算为¥12/kg' },
    ],
    [kg, 2, '', 6, '', { quantity: 2, unitPrice: 6, unitConversionStatus: 'none' }],
    [kg, 2, '', 6, '斤', { quantity: 1, unitPrice: 12, unitConversionStatus: 'converted' }],
    [
      kg,
      3,
      '箱',
      30,
      '',
      { quantity: 3, unitPrice: null, reason: '单上写的「箱」不能自动换成kg，请直接填多少kg' },
    ],
    [kg, 0.05, 'g', undefined, '', { reason: '单上写的「g」换成kg小数位太多，请直接填多少kg' }],
    [
      kg,
      -1,
      'g',
      undefined,
      '',
      { quantity: -1, unitConversionStatus: 'incompatible', reason: '数量不对，请按kg重填' },
    ],
    [boxed, 3, '箱', 60, '', { quantity: 36, unitPrice: 5, reason: '3箱自动换算为36件' }],
    [boxed, 2, '箱', 5, '瓶', { quantity: 24, unitPrice: null, unitConversionStatus: 'converted' }],
    [boxed, 2, '', 120, '箱', { quantity: 24, unitPrice: 10 }],
    [boxed, 3, 'PCS', 0, '', { quantity: 3, unitPrice: 0, unitConversionStatus: 'exact' }],
    [{ packUnitName: '盒', packRatio: 10 }, 2, '盒', undefined, '', { quantity: 20 }],
    [
      { packUnitName: '箱', packRatio: 1 },
      3,
      '箱',
      undefined,
      '',
      { reason: '单上写的「箱」和店里单位不一样，请按基本单位「件」核对数量' },
    ],
    [soldAt7, 3, '包', 7, '', { unitPrice: null, unitConversionStatus: 'incompatible' }],
    [soldAt7, 3, '包', 65, '', { quantity: 30, unitPrice: 6.5 }],
    [soldAt7, 3, '包', 7, '双', { quantity: 30, unitPrice: 7 }],
    [soldAt7, 3, '', 70, '', { quantity: 3, unitPrice: 70 }],
    [{ baseUnitName: '瓶' }, 5, '个', undefined, '', { unitConversionStatus: 'incompatible' }],
    [{}, null, '', undefined, '', { quantity: 0, reason: '请核对数量，按「件」填写正整数' }],
  ])('of %j: %s %s at %s per %s', (product, rawQuantity, rawUnit, rawUnitPrice, rawPriceUnit, resolution) => {
    const line = { rawQuantity, rawUnit, rawUnitPrice, rawPriceUnit };
    expect(resolveSalesOrderOcrUnitForProduct({ ...line, product })).toMatchObject(resolution);
  });

  it('has no price without a valid one', () => {
    const line = { rawQuantity: 1, rawUnitPrice: -1, product: boxed };
    expect(resolveSalesOrderOcrUnitForProduct(line)).not.toHaveProperty('unitPrice');
  });
});

it('names each product of a review once', () => {
  const items = [
    { matchedProductBusinessId: 'a', candidateBusinessIds: ['a', 'b'] },
    { matchedProductBusinessId: null, candidateBusinessIds: ['b', 'c'] },
  ];
  expect(salesOcrProductIds(items)).toEqual(['a', 'b', 'c']);
});
