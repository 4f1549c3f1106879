/*
 * Checks the small rules on what a line's SKUs allow: permissions for drafting a product in a
 * sale, locked catalogue entries, the starting quantity of an added spec and the quantity-mode
 * lock.
 */
import { describe, expect, it } from 'vitest';
import {
  canCreateSalesProductDraft,
  canMutateMatrixCatalogEntry,
  isSkuQuantityModeLocked,
  resolveUnresolvedSpecDefault,
  withoutSkuQuantityModeLocked,
  withSkuQuantityModeLocked,
} from './line-capabilities.ts';

describe('what may be done with the SKUs of a line', () => {
  // Creating products isn't enough without the purchase price permission, the wildcard covers
  // both, and undefined counts as no permissions.
  it.each([
    [['goods.product.create'], false],
    [['sensitive.price.purchase', 'goods.product.create'], true],
    [['*'], true],
    [undefined, false],
  ])('a product draft in a sale with the permissions %j: %s', (permissions, allowed) => {
    expect(canCreateSalesProductDraft(permissions)).toBe(allowed);
  });

  it('keeps locked catalogue entries', () => {
    expect(canMutateMatrixCatalogEntry(['c1'], 'c1')).toBe(false);
    expect(canMutateMatrixCatalogEntry(['c1'], 'c2')).toBe(true);
    expect(canMutateMatrixCatalogEntry(undefined, 'c1')).toBe(true);
  });

  it('gives an added spec the quantity of its scene', () => {
    expect(['inventoryCheck', 'inventoryTransfer', 'sales'].map(resolveUnresolvedSpecDefault)).toEqual([
      'book',
      'zero',
      undefined,
    ]);
  });

  // Only the boolean true is a lock, so the string 'true' isn't one. Lifting the lock keeps the
  // other fields, and when none remain the result is undefined, not an empty object.
  it('sets and lifts the quantity-mode lock beside other custom fields', () => {
    const locked = withSkuQuantityModeLocked({ inventorySale: true });
    expect(isSkuQuantityModeLocked(locked)).toBe(true);
    expect(isSkuQuantityModeLocked({ skuQuantityModeLocked: 'true' })).toBe(false);
    expect(withoutSkuQuantityModeLocked(locked)).toEqual({ inventorySale: true });
    expect(withoutSkuQuantityModeLocked(withSkuQuantityModeLocked(undefined))).toBeUndefined();
  });
});
