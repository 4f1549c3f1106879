/*
 * Pins two verdicts on a link between a SKU and a supplier: whether its references lead to fitting
 * rows, and whether another link already holds the same pair. The parent cases vary a sound link,
 * the identity cases vary a conflicting one, so a case spells out only what differs.
 */
import { expect, it } from 'vitest';
import { buildSkuSupplierIdentityKey } from '../sync/identity-conflicts.ts';
import {
  evaluateProductSkuSupplierIdentityConflict,
  evaluateProductSkuSupplierParentIntegrity,
} from './supplier-link-parents.ts';

/**
 * The blanks around ' p1 ' are deliberate: the SKU's plain 'p1' must still match, and the messages
 * must show the id trimmed.
 */
const link = {
  tenantId: 't1',
  refs: { productBusinessId: ' p1 ', skuBusinessId: 's1', supplierId: 'v1' },
  resolved: { product: {}, sku: { productBusinessId: 'p1' }, supplier: { tenantId: 't1' } },
};

it.each<[string, object, string | undefined]>([
  ['is sound', {}, undefined],
  ['is deleted', { refs: {}, linkIsDeleted: true }, undefined],
  [
    'names nothing',
    { refs: {} },
    'productBusinessId: Missing productBusinessId in product_sku_suppliers record',
  ],
  [
    'has no product',
    { resolved: { ...link.resolved, product: undefined } },
    'productBusinessId: Product parent not found for productBusinessId=p1',
  ],
  [
    'has the SKU of another product',
    { resolved: { ...link.resolved, sku: {} } },
    'skuBusinessId: SKU skuBusinessId=s1 does not belong to productBusinessId=p1',
  ],
  [
    'has the supplier of another tenant',
    { resolved: { ...link.resolved, supplier: { tenantId: 't2' } } },
    'supplierId: Supplier not found for supplierId=v1 in tenant t1',
  ],
])('a supplier link that %s', (_, changes, refusal) => {
  // The spread is shallow, so a case that replaces `resolved` has to spread `link.resolved` itself
  // to keep the other parents.
  const verdict = evaluateProductSkuSupplierParentIntegrity({ ...link, ...changes });
  expect(verdict.ok ? undefined : `${verdict.field}: ${verdict.message}`).toBe(refusal);
});

it('a SKU has one link to a supplier', () => {
  const identity = {
    skuBusinessId: 's1 ',
    supplierId: 'v1',
    incomingBusinessId: 'l2',
    canonicalHeadBusinessId: 'l1',
  };
  expect(evaluateProductSkuSupplierIdentityConflict(identity)).toEqual({
    ok: false,
    canonicalBusinessId: 'l1',
    conflictValue: 's1::v1',
    message: 'SKU supplier link already exists for s1::v1',
  });
  for (const changes of [{ incomingBusinessId: 'l1' }, { skuBusinessId: ' ' }, { linkIsDeleted: true }]) {
    // Each change lifts the conflict by itself: the link is the existing one, has no usable SKU,
    // or is deleted.
    expect(evaluateProductSkuSupplierIdentityConflict({ ...identity, ...changes })).toEqual({ ok: true });
  }
  // The key builder keeps the blank; the 's1::v1' above comes out clean because the evaluator
  // trims first.
  expect(buildSkuSupplierIdentityKey('s1 ', 'v1')).toBe('s1 ::v1');
});
