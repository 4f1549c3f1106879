import { describe, expect, it } from 'vitest';
import {
  deriveProductSpecCatalog,
  hasExistingProductSkuCombination,
  resolveDeterministicSpokenAxis,
  resolveSpokenSkuAttributes,
  type SpecValueEntry,
  scoreSpokenSpecValueMatch,
} from './sku-attributes.ts';

const valuesOf = (...names: readonly string[]): SpecValueEntry[] => names.map((name) => ({ id: name, name }));

it.each([
  ['38码', '38', 'size', 100],
  ['S～M', 'S-M', 'size', 100],
  ['xl', 'XL', 'size', 100],
  ['三叉l', '3XL', 'size', 100],
  ['三叉', '3XL', 'size', 100],
  ['双叉', '2XL', 'size', 100],
  ['叉', 'XL', 'size', 100],
  ['叉叉', 'XXL', 'size', 100],
  ['三十叉四十', '30X40', 'size', 100],
  ['XL', 'XXL', 'size', 0],
  ['红', '红色', 'color', 90],
  ['红', '红色', 'generic', 0],
  ['洪色', '红色', 'generic', 80],
  ['', '红色', 'color', 0],
] as const)('%s is %s on a %s axis by %s', (spoken, name, axisSemantic, score) => {
  expect(scoreSpokenSpecValueMatch(spoken, name, { axisSemantic })).toBe(score);
});

describe('a spoken colour', () => {
  const resolve = (raw: string, own: readonly string[], shop: readonly string[] = []) =>
    resolveDeterministicSpokenAxis({
      raw,
      primaryCatalog: valuesOf(...own),
      globalCatalog: valuesOf(...shop),
      axis: 'axis1',
    });

  it.each([
    ['红', ['红', '红色'], [], { status: 'resolved', source: 'primary', entry: { name: '红' }, score: 100 }],
    ['洪', ['红', '红色'], ['洪'], { status: 'ambiguous', candidates: [{ name: '红' }, { name: '红色' }] }],
    ['蓝', ['红'], ['蓝色'], { status: 'resolved', source: 'global', entry: { name: '蓝色' } }],
    ['蓝', ['红'], [], { status: 'unresolved', spoken: '蓝' }],
    [' ', ['红', '不分色'], [], { status: 'resolved', entry: { name: '不分色' }, score: 100 }],
    ['均色', ['红'], ['不分色'], { status: 'none' }],
  ])('%j among %j, then %j', (raw, own, shop, expected) => {
    expect(resolve(raw, own, shop)).toMatchObject(expected);
  });
});

it('takes the only value of an axis that the product has not', () => {
  const catalog = { colors: valuesOf('红', '红色'), sizes: valuesOf('不分码') };
  expect(resolveSpokenSkuAttributes({ colorName: '洪', sizeName: 'XL' }, catalog)).toMatchObject({
    color: { status: 'unresolved', spoken: '洪' },
    size: { status: 'resolved', score: 0 },
    kind: 'size_only',
  });
});

it("lists a product's colours and sizes", () => {
  const skus = [
    { colorId: 'c1', colorName: '均色', sizeId: 's1', sizeName: 'M' },
    { colorId: 'c2', colorName: '不分色', sizeId: 's1', sizeName: 'L' },
  ];
  expect(deriveProductSpecCatalog(skus)).toEqual({
    colors: [{ id: 'c2', name: '不分色' }],
    sizes: [{ id: 's1', name: 'M' }],
  });
  expect(hasExistingProductSkuCombination(skus, 'c2', 's1')).toBe(true);
  expect(hasExistingProductSkuCombination(skus, '', 's1')).toBe(false);
});
