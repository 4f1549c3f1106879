/*
 * Pins two steps: choosing the table of the document that a receipt was written with, and stating
 * that document as it first stood. The first step needs just an amount and a reference type. The
 * second walks a history of header versions, so the fixtures build on one another: first matches
 * the receipt's customer and shop, and sale adds the money fields.
 */
import { describe, expect, it } from 'vitest';
import { buildEmbeddedReceiptOpening, embeddedReceiptSourceTable } from './embedded-receipts.ts';

// The sign matters for sales but not for exchanges: -80 on a sale finds nothing, while -20 on an
// exchange still finds its table. Cancellation types find nothing even with a positive amount.
it.each([
  [80, 'sales', 'sales_orders'],
  [-80, 'sales', undefined],
  [0, 'sales', undefined],
  [-20, 'sales_exchange_out', 'sales_exchanges'],
  [80, 'sales_cancellation', undefined],
  [20, 'sales_exchange_out_cancel', undefined],
  [80, 'manual_receipt_cancellation', undefined],
  [80, undefined, undefined],
])('finds the document of a receipt over %d for %s', (amount, referenceType, table) => {
  expect(embeddedReceiptSourceTable(amount, referenceType)).toBe(table);
});

describe('buildEmbeddedReceiptOpening', () => {
  const receipt = { referenceNo: 'SO-1', customerId: 'c', shopId: 's' };
  const billDate = new Date('2026-03-01T02:00:00Z');
  const createdAt = new Date('2026-03-01T02:00:05Z');
  const first = { eventType: 'created', customerId: 'c', shopId: 's', billDate, createdAt };
  // The paid amount is text on purpose, so the balance of 70 below also proves that it is
  // converted before the subtraction.
  const sale = { ...first, finalAmount: 100, paidAmount: '30' };

  it('states a sale as it was made, whatever became of it', () => {
    // The matching version sits between two decoys: one from another shop that comes earlier, and
    // a later modification whose 999 must not replace 100.
    const history = [
      { ...sale, shopId: 'other' },
      sale,
      { ...sale, eventType: 'modified', finalAmount: 999 },
    ];
    expect(buildEmbeddedReceiptOpening('sales_orders', receipt, history)).toEqual({
      source: {
        documentType: 'sales_order',
        billNo: 'SO-1',
        opening: { billDate: '2026-03-01T02:00:00.000Z', amount: 100, balance: 70 },
      },
      debtRequest: { kind: 'sales_order', billNo: 'SO-1', fallbackCutoff: createdAt, openingArDelta: 70 },
    });
  });

  it('states an exchange that paid out', () => {
    // With no creation time the cutoff falls back to the bill date. The balance is -50 - (-20) =
    // -30, which the shop still has to pay out.
    const exchange = { ...first, createdAt: null, netAmount: -50, paidAmount: -20 };
    expect(buildEmbeddedReceiptOpening('sales_exchanges', receipt, [exchange])).toMatchObject({
      source: { documentType: 'sales_exchange', opening: { amount: -50, balance: -30 } },
      debtRequest: { kind: 'sales_exchange', fallbackCutoff: billDate, netAmount: -50, paidAmount: -20 },
    });
  });

  // A missing number or customer, another customer's version, a deleted version and an empty
  // history all end in a bare source.
  it.each([
    [{ ...receipt, referenceNo: null }, [sale]],
    [{ ...receipt, customerId: '' }, [sale]],
    [receipt, [{ ...sale, customerId: 'other' }]],
    [receipt, [{ ...sale, isDeleted: true }]],
    [receipt, []],
  ])('states nothing without a first version for %j', (asked, history) => {
    const billNo = asked.referenceNo ?? '';
    expect(buildEmbeddedReceiptOpening('sales_orders', asked, history)).toEqual({
      source: { documentType: 'sales_order', billNo },
    });
  });
});
