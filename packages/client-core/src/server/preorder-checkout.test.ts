/*
 * Checks that a checkout turns the server's result into a sale, and that a failure ends the
 * attempt only when the server's refusal is final. The server is replaced by a function that
 * resolves or rejects, so no request is sent.
 */
import { describe, expect, it, vi } from 'vitest';
import { buildV2ClientError } from './command-errors.ts';
import { confirmPreorderV2Checkout, type PreorderCheckoutResult } from './preorder-checkout.ts';
import { refusal } from './testing/recorded-server.ts';

const input = {
  requestId: 'r',
  customerId: 'c',
  discount: 1,
  paidAmount: 9,
  paymentMethod: 'cash' as const,
  remark: '',
  items: [],
};

/**
 * The empty payment method is there on purpose: the sale must then take 'cash' from the input.
 */
const result: PreorderCheckoutResult = {
  requestId: 'r',
  saleId: 's',
  billNo: 'XS1',
  totalAmount: 10,
  totalQuantity: 1,
  discount: 1,
  pointsRedeemed: 0,
  pointsEarned: 9,
  finalAmount: 9,
  paidAmount: 9,
  status: 'completed',
  printSnapshot: { billDate: '2026-01-02T03:04:05Z', customerName: '王姐', paymentMethod: '' },
};

describe('the checkout of a preorder', () => {
  it('gives the sale that the server made', async () => {
    const checkout = vi.fn(async () => result);
    const onRejected = vi.fn();
    const at = new Date('2026-01-02T03:04:05Z');
    // Both dates come from the bill date of the snapshot. The empty remark of the input does not
    // turn up in the sale.
    expect(await confirmPreorderV2Checkout({ input, idempotencyKey: 'k', checkout, onRejected })).toEqual({
      id: 's',
      billNo: 'XS1',
      customerId: 'c',
      customerName: '王姐',
      billDate: at,
      createdAt: at,
      totalAmount: 10,
      paidAmount: 9,
      finalAmount: 9,
      paymentMethod: 'cash',
      discountAmount: 1,
      pointsUsed: 0,
      pointsEarned: 9,
      printSnapshot: result.printSnapshot,
    });
    expect(checkout).toHaveBeenCalledWith(input, { idempotencyKey: 'k' });
    expect(onRejected).not.toHaveBeenCalled();
  });

  const refused = (status: number, code: string, category: string) =>
    buildV2ClientError(refusal(status, code, category));

  // The flag says whether onRejected must run. A key whose first request is still in progress, a
  // timeout and a plain TypeError all leave open whether the sale was made, so the attempt is
  // kept.
  it.each([
    [refused(400, 'VALIDATION_FAILED', 'DOMAIN'), true],
    [refused(409, 'IDEMPOTENCY_CONFLICT', 'IDEMPOTENCY'), true],
    [refused(409, 'IDEMPOTENCY_IN_PROGRESS', 'IDEMPOTENCY'), false],
    [buildV2ClientError({ overrideCode: 'TIMEOUT' }), false],
    [new TypeError('no print snapshot'), false],
  ])('%s: the attempt is dropped: %s', async (error, isDropped) => {
    const onRejected = vi.fn();
    const checkout = () => Promise.reject(error);
    const params = { input, idempotencyKey: 'k', checkout };
    await expect(confirmPreorderV2Checkout({ ...params, onRejected })).rejects.toBe(error);
    // Without the callback the same error object must still come through.
    await expect(confirmPreorderV2Checkout(params)).rejects.toBe(error);
    // Only the first of the two calls had the callback, hence one at most.
    expect(onRejected).toHaveBeenCalledTimes(isDropped ? 1 : 0);
  });
});
