/*
 * Fixes the exact form of allocation keys and the rules for reading, signing and comparing
 * allocation rows. The keys are compared as literal text, because a changed format would no longer
 * match the same allocation keyed elsewhere. The tests go from the kind of a source, through keys
 * and return credits, to the question of whether an incoming row repeats an existing one.
 */
import { createHash } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import {
  buildLegacySettlementAllocationKey,
  buildSettlementAllocationKey,
  buildSettlementAllocationReplayKey,
  getAllocatablePurchaseReturnCredit,
  getAllocatableSalesExchangeReturnCredit,
  isDecoupledSettlementAllocationRow,
  isSettlementAllocationAmountSignValid,
  isSettlementAllocationDirectionConsistent,
  isSettlementAllocationReplayEquivalent,
  readSettlementAllocationAnchor,
  readSettlementAllocationIdempotencyKey,
  resolveSettlementAllocationSourceKind,
} from './allocation-keys.ts';

// A stored kind wins when it fits the direction: EX-1 stored as a receipt stays one. Stored as a
// purchase return it doesn't fit, so the prefix EX- decides. That prefix means credit for receipts
// only, which is why a payment from EX-1 is a plain payment. Receipt and cancellation prefixes and
// outer spaces are removed before the look.
it.each([
  ['receipt', ' RCT-CAN-EX-20240305-101112-abc ', undefined, 'sales_exchange_return'],
  ['receipt', 'RCT-SO-20240305-101112-abc', undefined, 'receipt'],
  ['payment', 'PMT-PR-20240305-101112-abc', undefined, 'purchase_return'],
  ['payment', 'EX-1', undefined, 'payment'],
  ['receipt', 'EX-1', 'purchase_return', 'sales_exchange_return'],
  ['receipt', 'EX-1', 'receipt', 'receipt'],
  ['receipt', undefined, '', 'receipt'],
] as const)('takes a %s from %s, stored as %s, for a %s', (direction, billNo, stored, kind) => {
  expect(resolveSettlementAllocationSourceKind(direction, billNo, stored)).toBe(kind);
});

describe('the key of an allocation', () => {
  const receiptBillNo = 'RC-20240305-101112-abc';
  const orderBillNo = 'SO-20240305-101112-abc';
  const allocation = {
    sourceType: 'receipt',
    sourceBillNo: receiptBillNo,
    orderTable: 'sales_orders',
    orderBillNo,
    action: 'cancel',
  };
  const operationId = 'o'.repeat(36);

  it('is the same for a cancellation on every device', () => {
    const key = `v2:receipt:${receiptBillNo}:sales_orders:${orderBillNo}:cancel`;
    expect(buildSettlementAllocationKey(allocation)).toBe(key);
    // The operation is left out of a cancellation's key, even when it is given.
    expect(buildSettlementAllocationKey({ ...allocation, operationId })).toBe(key);
    // The number of the cancelling document leads back to the same source.
    const sourceBillNo = ` RCT-CAN-${receiptBillNo}`;
    expect(buildSettlementAllocationKey({ ...allocation, sourceBillNo })).toBe(key);
  });

  it('tells two operations apart', () => {
    const allocate = { ...allocation, action: 'allocate' };
    const key = buildSettlementAllocationKey({ ...allocate, operationId });
    expect(key).toBe(`v3:${operationId}:receipt:${receiptBillNo}:sales_orders:${orderBillNo}:allocate`);
    // With an operation of 36 characters the key has 115, which leaves room for five more below
    // the limit of 120.
    expect(key).toHaveLength(115);
    // A blank operation counts as none.
    expect(buildSettlementAllocationKey({ ...allocate, operationId: ' ' })).toMatch(/^v2:.*:allocate$/);
  });

  // An operation of 41 characters makes exactly 120 and stays readable; 42 makes 121 and is
  // digested. A colon in the operation, source or bill number forces the digest at any length, but
  // one in the table name doesn't, as that part isn't tested for colons.
  it.each([
    [{ operationId: 'o'.repeat(41) }, /^v3:/],
    [{ operationId: 'o'.repeat(42) }, /^v3h:/],
    [{ operationId: 'a:b' }, /^v3h:/],
    [{ orderBillNo: 'a:b' }, /^v2h:/],
    [{ orderTable: 'a:b' }, /^v2:/],
  ])('is a digest where its text would be too long or ambiguous: %j', (change, form) => {
    expect(buildSettlementAllocationKey({ ...allocation, action: 'allocate', ...change })).toMatch(form);
  });

  it('digests its parts as the server does', () => {
    // The digest covers the JSON text of the parts without the version. The quote is escaped and
    // the Chinese character is not, so both sides must serialise alike, byte for byte.
    const parts = '["receipt","A:1","sales_orders","张\\"1","cancel"]';
    const digest = createHash('sha256').update(parts).digest('hex');
    const colon = { ...allocation, sourceBillNo: 'A:1', orderBillNo: '张"1' };
    expect(buildSettlementAllocationKey(colon)).toBe(`v2h:${digest}`);
  });

  it('names the version that a row is tied to', () => {
    const key = { orderTable: 'sales_orders', orderBillNo: 'SO-1', orderSequence: 3 };
    // Wire and local names are mixed on purpose: each field is looked up under both. The space is
    // trimmed and the text '3' becomes a number.
    const row = { order_table: ' sales_orders', orderBillNo: 'SO-1', order_sequence: '3' };
    expect(readSettlementAllocationIdempotencyKey(row)).toEqual(key);
    expect(readSettlementAllocationAnchor(row)).toMatchObject({ orderBillNo: 'SO-1', orderEventId: '' });
    expect(buildLegacySettlementAllocationKey(key)).toBe('legacy:sales_orders:SO-1:3');
    expect(buildSettlementAllocationReplayKey(key).value).toBe('sales_orders:SO-1:3');
    // Versions are whole numbers from 1. The empty string would become 0 and is refused like it.
    for (const order_sequence of [0, 2.5, null, '']) {
      expect(readSettlementAllocationIdempotencyKey({ ...row, order_sequence })).toBeNull();
    }
    // A row without a sequence is decoupled, but a missing row is not.
    expect([{}, row, undefined].map(isDecoupledSettlementAllocationRow)).toEqual([true, false, false]);
  });
});

// Only a negative net amount gives credit. The sign of the paid amount is ignored, so 30 and -30
// both leave 70; paying out 120 leaves 0 rather than -20, and an unknown payment counts as nothing
// paid. An amount of -0.004 is less than a cent and gives none.
it.each([
  [-100, 30, 70],
  [-100, -30, 70],
  [-100, 120, 0],
  [-100, undefined, 100],
  [-0.004, 0, 0],
  [0, 0, 0],
  [50, 0, 0],
  [Number.NaN, 0, 0],
])('an exchange of %d with %s paid gives a credit of %d', (netAmount, paidAmount, credit) => {
  expect(getAllocatableSalesExchangeReturnCredit({ isCancelled: false, netAmount, paidAmount })).toBe(credit);
  expect(getAllocatableSalesExchangeReturnCredit({ isCancelled: true, netAmount, paidAmount })).toBe(0);
});

it('a purchase return gives its total as credit', () => {
  const creditOf = (totalAmount: number, isCancelled = false) =>
    getAllocatablePurchaseReturnCredit({ isCancelled, totalAmount });
  // A total of 0 or below gives no credit, nor does a cancelled return.
  expect([creditOf(88.5), creditOf(0), creditOf(-5), creditOf(88.5, true)]).toEqual([88.5, 0, 0, 0]);
});

it('has a sign that fits its action, and a direction that fits its document', () => {
  // Runs one action over a positive, a zero, a negative and an invalid amount. Zero fits neither
  // action.
  const valid = (action: string) =>
    [5, 0, -5, Number.NaN].map((amount) => isSettlementAllocationAmountSignValid(action, amount));
  expect(valid('allocate')).toEqual([true, false, false, false]);
  expect(valid('cancel')).toEqual([false, false, true, false]);
  expect(isSettlementAllocationDirectionConsistent('purchase_orders', 'payment')).toBe(true);
  expect(isSettlementAllocationDirectionConsistent('purchase_orders', 'receipt')).toBe(false);
  expect(isSettlementAllocationDirectionConsistent('purchase_returns', 'payment')).toBe(false);
});

// The row is compared with a copy of itself in which the named fields are changed.
describe('a repeated allocation', () => {
  const row = {
    direction: 'receipt',
    source_type: 'receipt',
    source_bill_no: 'RCT-SO-2',
    shop_id: 's1',
    order_table: 'sales_orders',
    order_bill_no: 'SO-1',
    action: 'allocate',
    amount: 10,
  };

  // Key, sequence and origin don't matter, and 10.004 equals 10 to the cent. Without a stored
  // type, SO-2 is read as a receipt and is the same source as RCT-SO-2. The text '10' fails
  // because amounts must be numbers on both sides.
  it.each([
    [{ amount: 10.004, allocation_key: 'x', order_sequence: 4, origin: 'backfill' }, true],
    [{ source_type: null, source_bill_no: 'SO-2' }, true],
    [{ amount: 10.01 }, false],
    [{ amount: '10' }, false],
    [{ shop_id: 's2' }, false],
    [{ source_type: 'sales_exchange_return' }, false],
    [{ action: 'cancel' }, false],
    [{ direction: 'payment' }, false],
  ])('is known in spite of %j: %s', (change, isSame) => {
    expect(isSettlementAllocationReplayEquivalent(row, { ...row, ...change })).toBe(isSame);
  });
});
