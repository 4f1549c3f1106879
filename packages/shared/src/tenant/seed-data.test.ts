/*
 * Tests which names and codes count as preset data, and the exact Chinese wording of the refusals.
 * The assert functions are wrapped in arrow functions, since toThrow must make the call itself to
 * catch the error.
 */
import { expect, it } from 'vitest';
import {
  assertSystemSeedAttributeMutable,
  assertSystemSeedMasterDataMutable,
  isInventorySaleProductCode,
  isSystemSeedAttributeName,
  isSystemSeedMasterDataName,
  systemSeedProductProtectedMessage,
} from './seed-data.ts';

// Trimming takes off the ideographic space as well as the plain one, but an inner space makes
// another name. '不分码' is a seed size and so no seed colour, and the type 'category' is read as a
// size here.
it.each([
  ['color', ' 均色\u3000', true],
  ['color', '均色1', false],
  ['color', '均 色', false],
  ['color', '不分码', false],
  ['color', ' ', false],
  ['color', undefined, false],
  ['size', '不分码', true],
  ['category', '均码', true],
])('as an attribute, the %s %j is seed data: %s', (type, name, isSeed) => {
  expect(isSystemSeedAttributeName(type, name)).toBe(isSeed);
});

it('has no seed rows among customer tags', () => {
  // The names are seed data under other types, which shows that the type decides before the name
  // is looked at.
  for (const name of ['未分类', '均色', '均码'])
    expect(isSystemSeedMasterDataName('customer_tag', name)).toBe(false);
  expect(() => assertSystemSeedMasterDataMutable('customer_tag', '均色', 'delete')).not.toThrow();
});

it('words the refusals', () => {
  // The padded name is matched and also quoted without its spaces.
  const create = () => assertSystemSeedAttributeMutable('color', ' 不分色 ', 'create');
  const remove = () => assertSystemSeedAttributeMutable('size', '不分码', 'delete');
  expect(create).toThrow('不允许创建系统预留的「不分色」');
  expect(remove).toThrow('不允许删除系统预留的「不分码」');
  expect(() => assertSystemSeedAttributeMutable('color', '红色', 'create')).not.toThrow();
  expect(() => assertSystemSeedMasterDataMutable('category', '未分类', 'update')).toThrow(
    '系统预置数据不可修改',
  );
  expect(() => assertSystemSeedMasterDataMutable('category', '未分类', 'delete')).toThrow(
    '系统预置数据不可删除',
  );
});

it('knows the preset product by its code', () => {
  expect([' 库存 ', '库存1', '', undefined].map(isInventorySaleProductCode)).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect(systemSeedProductProtectedMessage(' 库存 ')).toBe('「库存」是系统预置商品，不可修改或删除');
});
