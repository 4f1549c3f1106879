/*
 * Pins down which issues the product validators report, in which order and under which path. The
 * tables start from a valid record, spread one change over it and compare the list that issuesOf
 * makes of the result, written as path, colon, message. An empty list means that the record was
 * accepted. Since whole lists are compared, an extra message or a changed order fails a test as
 * well.
 */
import { describe, expect, it } from 'vitest';
import {
  validateCategoryForPersistence,
  validateColorForPersistence,
  validateProductCreationInputsForPersistence,
  validateProductForPersistence,
  validateProductSupplierLinkForPersistence,
  validateProductSupplierLinksForPersistence,
} from './products.ts';
import { ID, issuesOf } from './testing/documents.ts';

const picture = { assetId: ID, originalKey: 'a.jpg' };

// Pictures are passed as JSON text here, and '[]' stands for none. In the axis label row the two
// names differ by a trailing blank, which doesn't make them distinct.
it.each<[string, object, string[]]>([
  ['a plain one', { images: '[]' }, []],
  ['a measured one', { measureUnit: 'kg' }, []],
  [
    'a measured one by colour',
    { measureUnit: 'kg', specMode: 'multi' },
    ['measureUnit: 连续计量商品必须有合法计量单位、采用单规格且不使用包装换算'],
  ],
  ['equal axis labels', { axis1Label: '口味 ', axis2Label: '口味' }, ['axis2Label: 两个规格名称不能相同']],
  ['a long axis label', { axis1Label: 'x'.repeat(13) }, ['axis1Label: 规格名称最多 12 个字符']],
  ['pictures that are no JSON', { images: '[' }, ['images: 商品图片数据格式不正确']],
  ['two pictures', { images: JSON.stringify([picture, picture]) }, ['images: 商品最多只能上传1张图片']],
  ['a broken picture', { images: JSON.stringify([{ assetId: ID }]) }, ['images.0.originalKey: 缺少必填内容']],
  [
    'a base unit that is a measure',
    { baseUnitName: '公斤' },
    ['baseUnitName: 不能使用称重/长度/面积连续计量单位作为基本单位'],
  ],
])('product: %s', (_, changes, issues) => {
  expect(issuesOf(validateProductForPersistence({ code: 'A1', ...changes }))).toEqual(issues);
});

describe('a product bought for the first time', () => {
  // Has no unitPrice on purpose: the first test depends on its being filled in.
  const input = {
    identifierFields: [{ name: '货号', value: 'A1' }],
    quantity: 1,
    specMode: 'single',
    isPackPrice: false,
  };

  it('costs nothing until its cost is known', () => {
    // The result holds the completed inputs, not the ones passed in: a missing cost becomes 0, and
    // a cost of 3 stays.
    expect(validateProductCreationInputsForPersistence([input, { ...input, unitPrice: 3 }])).toEqual({
      ok: true,
      value: [
        { ...input, unitPrice: 0 },
        { ...input, unitPrice: 3 },
      ],
    });
    // A numeric text isn't converted, so the schema gets '12.5' and refuses it.
    expect(issuesOf(validateProductCreationInputsForPersistence([{ ...input, unitPrice: '12.5' }]))).toEqual([
      '0.unitPrice: 金额不能为负数',
    ]);
    // The list itself is at fault, so its path is empty and nothing precedes the colon.
    expect(issuesOf(validateProductCreationInputsForPersistence([]))).toEqual([': 至少需要一个待创建商品']);
  });

  // The row with a ratio of 1.5 expects three issues: two from the field's schema, then one from
  // the rule for pack prices. A missing specMode stops the rules between fields, so the quantity
  // of 1.5 goes unreported in that row.
  it.each<[string, object, string[]]>([
    ['half a piece', { quantity: 1.5 }, ['quantity: 必须为正整数']],
    ['centimetres', { quantity: 1.25, measureUnit: 'cm' }, []],
    ['too fine centimetres', { quantity: 1.255, measureUnit: 'cm' }, ['quantity: 无效计量数量']],
    [
      'kilograms by colour and in boxes',
      { measureUnit: 'kg', specMode: 'multi', baseUnitName: '箱' },
      [
        'measureUnit: 连续计量商品固定单规格且不能使用包装换算',
        'baseUnitName: 连续计量商品不能设置离散基本单位',
      ],
    ],
    [
      'packs named like their content',
      { baseUnitName: 'Box', packUnitName: ' box ' },
      ['baseUnitName: 基本单位不能与包装单位重名'],
    ],
    ['pack prices without packs', { isPackPrice: true }, ['packRatio: 按盒建档必须填写有效 pack_ratio']],
    [
      'packs of one and a half',
      { isPackPrice: true, packRatio: 1.5 },
      [
        'packRatio: 必须为整数',
        'packRatio: 包装换算比须为不小于 2 的整数',
        'packRatio: 按盒建档必须填写有效 pack_ratio',
      ],
    ],
    [
      'no spec mode, which leaves the rest out',
      { specMode: undefined, quantity: 1.5 },
      ['specMode: specMode 必填'],
    ],
  ])('by %s', (_, changes, issues) => {
    const result = validateProductCreationInputsForPersistence([{ ...input, ...changes }]);
    // The validator takes a list, so the one product's issues are found under index 0.
    expect(issuesOf(result)).toEqual(issues.map((issue) => `0.${issue}`));
  });
});

it('supplier links and names of master data', () => {
  // A ratio of 1 is valid for a supplier link, although a product being created needs at least 2.
  const link = { productBusinessId: ID, packRatio: 1, supplierPrice: null };
  expect(issuesOf(validateProductSupplierLinkForPersistence(link))).toEqual([]);
  expect(issuesOf(validateProductSupplierLinksForPersistence([]))).toEqual([]);
  expect(
    issuesOf(validateProductSupplierLinksForPersistence([link, { ...link, supplierPrice: -1 }])),
  ).toEqual(['1.supplierPrice: 金额不能为负数']);
  // This is the ideographic space, which `trim` removes like an ordinary blank.
  expect(issuesOf(validateColorForPersistence({ name: '\u3000' }))).toEqual(['name: 不能为空']);
  expect(issuesOf(validateCategoryForPersistence({ name: '类'.repeat(150) }))).toEqual([]);
});
