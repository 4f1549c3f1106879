/*
 * Pins down how permission codes are listed, matched, worded and compared. The cases run against
 * the real permission tree and its Chinese labels, so renaming a key or label used here breaks
 * them.
 */
import { expect, it } from 'vitest';
import {
  ALL_PERMISSIONS,
  describePermission,
  hasAllPermissions,
  isPermissionCode,
  matchesPermission,
  PURCHASE_FLOW_PERMISSIONS_REQUIRING_PRICE_VISIBILITY,
  permissionDeniedMessage,
  permissionsDominate,
} from './permissions.ts';

it('lists the codes of the tree, a node before its children', () => {
  expect(new Set(ALL_PERMISSIONS).size).toBe(ALL_PERMISSIONS.length);
  expect(ALL_PERMISSIONS.slice(0, 2)).toEqual(['goods.product.view', 'goods.product.create']);
  expect(ALL_PERMISSIONS).toContain('sensitive.order.view_others');
  expect(PURCHASE_FLOW_PERMISSIONS_REQUIRING_PRICE_VISIBILITY.every(isPermissionCode)).toBe(true);
  // Neither the wildcard nor the path of a mere node counts as a code.
  expect(['*', 'goods.purchase', 'sales'].some(isPermissionCode)).toBe(false);
});

// Holding every listed code is still less than holding the wildcard: the third case is refused.
it.each([
  [['*'], 'goods.purchase.void', true],
  [['*'], '*', true],
  [ALL_PERMISSIONS, '*', false],
  [['sales.view'], 'sales.view', true],
  [['sales.view'], 'sales.create', false],
  [[], 'sales.view', false],
])('%j grants %s: %s', (granted, required, grants) => {
  expect(matchesPermission(granted, required)).toBe(grants);
});

it('asks for every one of several rights', () => {
  const required = ['goods.product.create', 'sensitive.price.purchase'];
  expect(hasAllPermissions(['goods.product.create'], required)).toBe(false);
  expect(hasAllPermissions(['*'], required)).toBe(true);
});

// A label equal to the one before it is shown once, as for the assistant. Unknown codes come back
// unchanged, even one whose first key is a property that plain objects inherit.
it.each([
  ['goods.product.view', '货品 / 商品 / 查看商品'],
  ['assistant.use', '智能助手'],
  ['sales', 'sales'],
  ['goods.nothing.view', 'goods.nothing.view'],
  ['constructor.name', 'constructor.name'],
  ['*', '超级管理员'],
])('%s is called %s', (code, label) => {
  expect(describePermission(code)).toBe(label);
});

it('words a refusal', () => {
  expect(permissionDeniedMessage('*')).toBe('您没有「超级管理员」权限，请联系管理员开通。');
  expect(permissionDeniedMessage(['sales.view', 'sales.expense'])).toBe(
    '您没有「销售 / 查看销售单」或「销售 / 日常支出」权限，请联系管理员开通。',
  );
  expect(permissionDeniedMessage([])).toBe('您没有权限，请联系管理员开通。');
});

// An empty target is covered by whatever the operator holds.
it.each([
  [['*'], ['*'], true],
  [ALL_PERMISSIONS, ['*'], false],
  [['sales.view'], [], true],
  [['sales.view'], ['sales.view', 'sales.create'], false],
])('%j covers %j: %s', (operator, target, covers) => {
  expect(permissionsDominate(operator, target)).toBe(covers);
});
