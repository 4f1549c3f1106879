/*
 * Exercises the catalogue planner through its exported functions and compares the maps that come
 * back. Small helpers build named fields, a default line with the code a1 and a plan for tenant
 * t1, so that a case states just what differs. The cases lead from product codes and SKU names to
 * the merging of lines, contradictions between them, supplier links and SKUs of existing products.
 */
import { describe, expect, it } from 'vitest';
import {
  analyzeCatalogMaterializationRequirements,
  analyzeProductCreationRequirements,
  analyzeSkuCreationRequirements,
  type CatalogMaterializationItem,
  extractPrimaryTagFromFields,
  resolveProductCodeFromIdentifierFields,
} from './catalogue-plan.ts';

const context = { tenantId: 't1', originBillNo: 'SO-1' };

const fieldsOf = (fields: Readonly<Record<string, string>>) =>
  Object.entries(fields).map(([name, value]) => ({ name, value }));

/**
 * A change replaces whole properties: a case that passes its own identifierFields has to repeat
 * the code field.
 */
const line = (change: Partial<CatalogMaterializationItem> = {}): CatalogMaterializationItem => ({
  identifierFields: fieldsOf({ 款号: 'a1' }),
  specMode: 'single',
  ...change,
});

const plan = (...items: readonly CatalogMaterializationItem[]) =>
  analyzeCatalogMaterializationRequirements(items, context);

describe('the product code of identifier fields', () => {
  it.each([
    [{ 款号: 'k1', 名称: '衬衫' }, 'K1__衬衫', 'k1'],
    [{ 商品: 'b2', 颜色: '红', 数量: '3' }, 'B2', 'b2'],
    [{ 颜色: '红', 数量: '3' }, '未知款号__未知款号', undefined],
  ])('%j: %s, sold by the supplier as %s', (fields, code, tag) => {
    expect(resolveProductCodeFromIdentifierFields(fieldsOf(fields))).toBe(code);
    expect(extractPrimaryTagFromFields(fieldsOf(fields))).toBe(tag);
  });

  it('may not be longer than a stored code', () => {
    // 51 characters are one more than the limit, and the error ends the whole plan.
    expect(() => plan(line({ identifierFields: fieldsOf({ 款号: 'x'.repeat(51) }) }))).toThrow(
      '商品款号不能超过 50 个字符',
    );
  });
});

describe('colours and sizes', () => {
  const colourField = fieldsOf({ 款号: 'A1', 颜色: '红' });

  // The first two cases reach the same SKU for different reasons: a single product ignores the
  // names it is given, a multi one has none. In the third, the empty colorName gives way to the
  // field. In the fourth, the double underscore shrinks to one, since it would otherwise read as a
  // border between two parts of the SKU code.
  it.each([
    ['a single product', line({ identifierFields: colourField, sizeName: 'L' }), 'A1__默认', '均色', '均码'],
    ['no names', line({ specMode: 'multi' }), 'A1__默认', '均色', '均码'],
    [
      'the colour field',
      line({ specMode: 'multi', identifierFields: colourField, colorName: '' }),
      'A1__红',
      '红',
      '均码',
    ],
    [
      'names with the separator',
      line({ specMode: 'multi', colorName: ' 红__白 ', sizeName: 'L' }),
      'A1__红_白__L',
      '红_白',
      'L',
    ],
  ])('%s', (_, item, skuCode, colorName, sizeName) => {
    const { skus, colors, sizes } = plan(item);
    expect([...skus.values()]).toMatchObject([
      { key: `t1__${skuCode}`, skuCode, colorName, sizeName, productKey: 't1__A1' },
    ]);
    expect([...colors]).toEqual([
      [`t1__${colorName}`, { key: `t1__${colorName}`, tenantId: 't1', name: colorName }],
    ]);
    expect([...sizes.keys()]).toEqual([`t1__${sizeName}`]);
  });
});

describe('two lines of one product', () => {
  it('make one product that keeps what the first said', () => {
    // The retail price ends at 120, the highest of the three, the cost stays at the first 50, and
    // barcode 70 comes too late after 69. The last line has no identifier fields and is skipped.
    const { products, skus } = plan(
      line({ retailPrice: 100, costPrice: 50, packRatio: 12 }),
      line({ specMode: 'multi', retailPrice: 120, costPrice: 60, barcode: '69', productBusinessId: 'p1' }),
      line({ retailPrice: 90, barcode: '70', baseUnitName: '双' }),
      { specMode: 'single' },
    );
    expect([...products.values()]).toEqual([
      expect.objectContaining({
        key: 't1__A1',
        specMode: 'multi',
        retailPrice: 120,
        costPrice: 50,
        barcode: '69',
        productBusinessId: 'p1',
        baseUnitName: '双',
        packRatio: 12,
      }),
    ]);
    // All three lines fall on the default SKU, which is overwritten and not merged, so the third
    // line's 90 and its missing cost remain.
    expect([...skus.values()]).toMatchObject([{ retailPrice: 90, costPrice: undefined }]);
  });

  it('never give goods sold by weight a base unit', () => {
    const { products } = plan(line({ measureUnit: 'kg' }), line({ measureUnit: 'kg', baseUnitName: '件' }));
    expect(products.get('t1__A1')).toMatchObject({ measureUnit: 'kg', baseUnitName: undefined });
  });

  it.each([
    [{ measureUnit: 'kg' }, {}, 'conflicting_product_measure_units'],
    [{ baseUnitName: '件' }, { baseUnitName: '双' }, 'conflicting_product_base_units'],
    [{ productBusinessId: 'p1' }, { productBusinessId: 'p2' }, '已有款号 A1，请改款号或使用已有商品'],
  ])('%j and %j contradict each other', (first, second, message) => {
    expect(() => plan(line(first), line(second))).toThrow(message);
  });
});

it('links each product of a purchase to its supplier at the first price paid', () => {
  const purchase = { tenantId: 't1', billNo: 'PO-1', supplierId: 's1' };
  // The unit prices become 0 and 8. Zero has to count as a price, and it replaces the first line's
  // own cost of 1.
  const items = [line({ costPrice: 1 }), line()].map((item, index) => ({ ...item, unitPrice: index * 8 }));
  const { products, supplierLinks } = analyzeProductCreationRequirements(items, purchase);
  expect(products.get('t1__A1')).toMatchObject({ costPrice: 0, originBillNo: 'PO-1' });
  expect([...supplierLinks.values()]).toEqual([
    expect.objectContaining({
      key: 't1__t1__A1__s1',
      supplierProductCode: 'a1',
      supplierPrice: 0,
      supplierId: 's1',
    }),
  ]);
  // This context names no supplier, so a supplier price alone makes no link.
  expect(plan(line({ supplierPrice: 5 })).supplierLinks.size).toBe(0);
});

it('plans SKUs of products that exist', () => {
  const sku = { tenantId: 't1', productBusinessId: 'p1' };
  // A missing, an empty and a blank size all become the default, so the three items share one key.
  // The last one wins, and its NaN cost is stored as 0, not as 3 or 5.
  const { skus, colors, sizes, products } = analyzeSkuCreationRequirements([
    { ...sku, colorName: '红', costPrice: 3 },
    { ...sku, colorName: '红', sizeName: '', costPrice: 5 },
    { ...sku, colorName: '红', sizeName: ' ', costPrice: Number.NaN },
  ]);
  expect([...skus.values()]).toEqual([
    {
      ...sku,
      key: 'p1__红__均码',
      skuCode: '',
      colorKey: 't1__红',
      sizeKey: 't1__均码',
      colorName: '红',
      sizeName: '均码',
      costPrice: 0,
      retailPrice: undefined,
      originBillNo: '',
    },
  ]);
  expect([colors.size, sizes.size, products.size]).toEqual([1, 1, 0]);
});
