/*
 * Pins the exact replacement values for deleted partners, and the order in which a supplier's
 * possible names are tried. A change to the hash, its padding or the prefixes fails the first
 * test.
 */
import { expect, it } from 'vitest';
import {
  applySupplierMasterNamesToRanking,
  buildDeletedCustomerMemberNo,
  buildDeletedCustomerPhone,
  buildDeletedSupplierName,
} from './partner-names.ts';

it('gives a deleted partner the same values on every device', () => {
  expect(buildDeletedSupplierName(' abc\u3000')).toBe('__deleted_supplier__07aigaz0ojl5l3');
  // Six characters of prefix and fourteen of hash make exactly 20, the longest phone allowed, so
  // nothing is cut off.
  expect(buildDeletedCustomerPhone('abc')).toBe('__del_07aigaz0ojl5l3');
  expect(buildDeletedCustomerMemberNo('abc')).toBe('__deleted_customer__07aigaz0ojl5l3');
  expect(() => buildDeletedCustomerPhone(' ')).toThrow('recordId is required');
});

it('shows a supplier by its present name', () => {
  // One row for each step: a present name, a blank present name that yields to the row's own, and
  // no name at all.
  const bought = [
    { supplierId: 'a', supplierName: '旧名', orderCount: 2 },
    { supplierId: 'b', supplierName: ' 已删除 ', orderCount: 1 },
    { supplierId: 'c', supplierName: ' ', orderCount: 1 },
  ];
  const names = new Map([
    ['a', ' 新名 '],
    ['b', ' '],
  ]);
  expect(applySupplierMasterNamesToRanking(bought, names)).toEqual([
    { supplierId: 'a', supplierName: '新名', orderCount: 2 },
    { supplierId: 'b', supplierName: '已删除', orderCount: 1 },
    { supplierId: 'c', supplierName: '未知供应商', orderCount: 1 },
  ]);
});
