/*
 * Pins the arithmetic and the header fields of orders and purchases, with plain numbers instead of
 * a database. The first group covers adding up, settling and previewing a payment. The second
 * follows a purchase from its lines through calculatePurchaseTotals into the header data that is
 * written. The last table checks the payment status by itself, including amounts below zero.
 */
import { describe, expect, it } from 'vitest';
import {
  calculateOrderTotals,
  calculatePurchaseTotals,
  getOrderUnpaid,
  hasUnsettledBalance,
  preparePurchaseOrderEventData,
  preparePurchaseReturnEventData,
  previewOrderSettlement,
  resolveOrderPaymentStatus,
} from './totals.ts';

const hundred = [{ unitPrice: 50, quantity: 2 }];

describe('a document', () => {
  it('adds up lines that are each rounded to the cent', () => {
    // Each line becomes 0.34 before adding, hence 0.68. Rounding only the sum would give 0.67.
    const items = [
      { unitPrice: 0.335, quantity: 1 },
      { unitPrice: 0.335, quantity: 1 },
    ];
    expect(calculateOrderTotals({ items, discountAmount: 0.1, paidAmount: 0.2 })).toStrictEqual({
      totalQuantity: 2,
      totalAmount: 0.68,
      discountAmount: 0.1,
      finalAmount: 0.58,
      paidAmount: 0.2,
    });
  });

  it('adds up quantities of four decimals exactly', () => {
    // Plain addition of 0.1 and 0.2 gives 0.30000000000000004, and toBe accepts no such remainder.
    const items = [1.0001, 2.0002, 0.1, 0.2].map((quantity) => ({ unitPrice: 0, quantity }));
    expect(calculateOrderTotals({ items }).totalQuantity).toBe(3.3003);
  });

  it('shows a discount larger than its total, which the preview of a payment does not', () => {
    // The document keeps 100 - 120 = -20, while the preview stops at 0 and so also proposes to pay
    // 0.
    expect(calculateOrderTotals({ items: hundred, discountAmount: 120 }).finalAmount).toBe(-20);
    expect(previewOrderSettlement(100, 120)).toStrictEqual({ finalAmount: 0, paidAmount: 0, difference: 0 });
  });

  // An entered 0 is a payment of nothing, unlike undefined: it leaves the whole 100 open.
  it.each([
    [undefined, 100, 0],
    [0, 0, 100],
    [120, 120, -20],
  ])('with %s entered as paid proposes %s and leaves %s', (entered, paidAmount, difference) => {
    expect(previewOrderSettlement(100, 0, entered)).toStrictEqual({
      finalAmount: 100,
      paidAmount,
      difference,
    });
  });

  // A cancelled document owes nothing even with 50 unpaid, and a single missing cent counts.
  it.each([
    [{ status: 'cancelled', finalAmount: 50, paidAmount: 0 }, false],
    [{ status: 'confirmed', finalAmount: 50, paidAmount: 49.99 }, true],
    [{ status: 'confirmed', finalAmount: 50, paidAmount: 50 }, false],
  ])('%o has something left to settle: %s', (document, expected) => {
    expect(hasUnsettledBalance(document)).toBe(expected);
  });

  it('is paid to the cent whatever binary arithmetic leaves behind', () => {
    expect(getOrderUnpaid({ finalAmount: 0.3, paidAmount: 0.1 + 0.2 })).toBe(0);
  });
});

describe('a purchase', () => {
  it('keeps a final amount that was fixed by hand', () => {
    expect(calculatePurchaseTotals(hundred, null, 90)).toMatchObject({
      discountAmount: 0,
      finalAmount: 90,
      paidAmount: 0,
    });
    // With null as the final amount the computed one applies: 100 - 5 = 95.
    expect(calculatePurchaseTotals(hundred, 5, null, 30)).toMatchObject({ finalAmount: 95, paidAmount: 30 });
  });

  it.each([
    [100, 0, 'confirmed'],
    [100, 30, 'partial'],
    [100, 120, 'completed'],
    [0, 0, 'completed'],
  ])('of %s with %s paid is %s', (finalAmount, paidAmount, status) => {
    // The final amount is passed as fixed by hand, so the 100 of the lines doesn't interfere with
    // the row of 0.
    const totals = calculatePurchaseTotals(hundred, 0, finalAmount, paidAmount);
    expect(preparePurchaseOrderEventData({}, totals).status).toBe(status);
  });

  it('writes the header without what only its command needs', () => {
    const now = new Date(5);
    // The totalAmount of 1 must lose to the computed 100, and the null date must give way to now.
    const params = { billNo: 'PO-1', items: [1], paymentMethod: 'cash', totalAmount: 1, billDate: null };
    const totals = calculatePurchaseTotals(hundred);
    expect(preparePurchaseOrderEventData(params, totals, undefined, now)).toStrictEqual({
      billNo: 'PO-1',
      ...totals,
      billDate: now,
      status: 'confirmed',
      sequence: 1,
      eventType: 'created',
    });
    expect(preparePurchaseOrderEventData(params, totals, true)).toMatchObject({
      sequence: undefined,
      eventType: 'modified',
    });
  });

  it('that goes back keeps its own money fields', () => {
    const billDate = new Date(7);
    // Only the quantity is taken from the lines, so 9 becomes 2 while the amount stays 80 and not
    // 100.
    const params = { items: [1], paymentMethod: 'cash', totalAmount: 80, totalQuantity: 9, billDate };
    expect(preparePurchaseReturnEventData(params, calculatePurchaseTotals(hundred))).toStrictEqual({
      paymentMethod: 'cash',
      totalAmount: 80,
      totalQuantity: 2,
      billDate,
      status: 'confirmed',
      sequence: 1,
      eventType: 'created',
    });
  });
});

// Nothing left to pay is tested before anything paid, so 0 and -50 are completed without a
// payment.
it.each([
  [100, 0, 'confirmed'],
  [100, 30, 'partial'],
  [100, 120, 'completed'],
  [0, 0, 'completed'],
  [-50, 0, 'completed'],
])('a document of %d with %d paid is %s', (finalAmount, paid, status) => {
  expect(resolveOrderPaymentStatus(finalAmount, paid)).toBe(status);
});
