import { describe, expect, it } from 'vitest';
import {
  isCancellationReferenceType,
  isDocumentTerminalCancelled,
  normalizeFinanceCancellationSource,
  REFERENCE_TYPE_CANCEL_MAP,
  resolveReferenceTypeForAction,
  resolveReferenceTypeSyncPermission,
} from './cancellation.ts';

it.each([
  [{ status: 'cancelled' }, true],
  [{ status: 'Cancelled' }, false],
  [{ status: 'confirmed', cancelledAt: '2024-03-05T08:00:00Z' }, true],
  [{ status: 'confirmed', cancelledAt: '2024-03-05' }, true],
  [{ cancelledAt: new Date(1) }, true],
  [{ cancelledAt: new Date(Number.NaN) }, false],
  [{ cancelledAt: 0 }, true],
  [{ cancelledAt: Number.NaN }, false],
  [{ cancelledAt: Infinity }, false],
  [{ cancelledAt: '' }, false],
  [{ cancelledAt: 'soon' }, false],
  [{ status: 'completed', cancelledAt: null }, false],
  [{}, false],
])('finds a document with %o cancelled: %s', (document, cancelled) => {
  expect(isDocumentTerminalCancelled(document)).toBe(cancelled);
});

describe('reference types', () => {
  it.each([
    ['sales', 'cancel', 'sales_cancellation'],
    ['sales_exchange_in', 'cancel', 'sales_exchange_in_cancel'],
    ['auto_receipt_cancellation', 'cancel', 'auto_receipt_cancellation'],
    ['expense', 'cancel', 'expense_cancellation'],
    ['expense_cancel', 'cancel', 'expense_cancel'],
    ['sales', 'create', 'sales'],
    ['sales_cancellation', 'create', 'sales'],
    ['sales_exchange_out_cancel', 'create', 'sales_exchange_out'],
    ['auto_receipt_cancellation', 'create', 'manual_receipt'],
    ['expense_cancellation', 'create', 'expense'],
    ['expense_cancel', 'create', 'expense_cancel'],
  ] as const)('%s to %s is written as %s', (type, action, written) => {
    expect(resolveReferenceTypeForAction(type, action)).toBe(written);
  });

  it('come back from their cancellation', () => {
    for (const [base, cancellation] of REFERENCE_TYPE_CANCEL_MAP) {
      expect(resolveReferenceTypeForAction(cancellation, 'create')).toBe(base);
      expect(isCancellationReferenceType(base)).toBe(false);
      expect(isCancellationReferenceType(cancellation)).toBe(true);
    }
  });

  it.each([
    ['auto_receipt_cancellation', true],
    ['expense_cancellation', false],
    ['toString', false],
    ['', false],
    [undefined, false],
  ])('count %s among the cancellations: %s', (type, expected) => {
    expect(isCancellationReferenceType(type)).toBe(expected);
  });

  it.each([
    [undefined, 'purchase'],
    ['', 'purchase'],
    ['deposit_cancellation', 'deposit'],
    ['sales_return', 'sales_return'],
  ])('count %s under %s in the overview', (type, source) => {
    expect(normalizeFinanceCancellationSource(type, 'purchase')).toBe(source);
  });

  it.each([
    ['sales', 'sales.create'],
    ['sales_cancellation', 'sales.create'],
    ['purchase_cancellation', 'purchase.void'],
    ['auto_receipt_cancellation', undefined],
    ['sales_return', undefined],
    ['constructor', undefined],
  ])('let %s be pushed with %s', (type, permission) => {
    const permissions = new Map([
      ['sales', 'sales.create'],
      ['purchase', 'purchase.create'],
      ['purchase_cancellation', 'purchase.void'],
    ]);
    expect(resolveReferenceTypeSyncPermission(type, permissions)).toBe(permission);
  });
});
