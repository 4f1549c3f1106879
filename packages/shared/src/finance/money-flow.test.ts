/*
 * Pins the sign rules of money flows from several sides: the validator, the helpers that sign an
 * amount, the choice of a flow type, and the builders that refuse a contradictory row. The helpers
 * are also run through the validator, for creating and for cancelling, so that the two can't drift
 * apart. Zero is checked throughout, because negating it in JavaScript gives -0, which these
 * matchers tell from 0.
 */
import { describe, expect, it } from 'vitest';
import {
  type ArFlowRecord,
  cancelAwareRefType,
  invariant,
  MoneyDirection,
  MoneyFlowBuilder,
  resolveArFlowType,
  resolveReversibleWalletFlow,
  validateArFlowSign,
  withCancel,
} from './money-flow.ts';

/**
 * A valid customer receivable without an operation time; tests override single fields, so a
 * refusal comes from the field they change.
 */
const FLOW: Omit<ArFlowRecord, 'id'> = {
  tenantId: 'T',
  shopId: 'S',
  partnerType: 'customer',
  partnerId: 'C',
  flowType: 'receivable',
  amount: 100,
  referenceType: 'sales',
  referenceNo: 'SO-1',
  remark: '',
  operatedBy: 'U',
};

describe('the sign of a receivable or payable flow', () => {
  it.each([
    ['customer', 'receivable', 100, 'sales'],
    ['customer', 'receivable', -100, 'sales_cancellation'],
    ['customer', 'receipt', 30, 'auto_receipt_cancellation'],
    ['customer', 'receipt', 0, 'sales'],
    ['customer', 'adjust', -5, 'sales'],
    ['supplier', 'payable', 50, 'purchase_cancellation'],
    ['supplier', 'payment', 50, undefined],
    ['supplier', 'receivable', -5, 'sales'],
    ['supplier', 'constructor', -5, 'sales'],
  ])('accepts %s %s of %d for %s', (partnerType, flowType, amount, referenceType) => {
    // Accepted rows either agree with their rule, have it flipped by a cancellation, or have no
    // rule. A receipt of 30 passes because the cancellation turns its expected sign from negative
    // to positive. The type named constructor shows that the lookup finds no inherited property.
    expect(() => validateArFlowSign(partnerType, flowType, amount, referenceType)).not.toThrow();
  });

  // NaN is refused because NaN >= 0 is false; a test for a negative amount would let it through. A
  // partner type other than customer falls under the supplier rules, as the row for anyone shows.
  it.each([
    ['customer', 'receivable', -100, 'sales', 'Customer receivable amount must be positive (AR increase)'],
    ['customer', 'refund_in', -1, '', 'Customer refund_in amount must be positive (AR increase)'],
    // An exchange's cancellation doesn't flip.
    [
      'customer',
      'receivable',
      -100,
      'sales_exchange_in_cancel',
      'Customer receivable amount must be positive (AR increase)',
    ],
    ['customer', 'consume', 1, 'sales', 'Customer consume amount must be negative (AR decrease)'],
    [
      'customer',
      'receivable',
      Number.NaN,
      'sales',
      'Customer receivable amount must be positive (AR increase)',
    ],
    ['supplier', 'payable', 50, 'purchase', 'Supplier payable amount must be negative (AP increase)'],
    ['anyone', 'deposit', -1, 'deposit', 'Supplier deposit amount must be positive (AP decrease)'],
  ])('refuses %s %s of %d for %s', (partnerType, flowType, amount, referenceType, message) => {
    // The whole message is compared, with its prefix, so partner, flow type and direction are all
    // pinned.
    expect(() => validateArFlowSign(partnerType, flowType, amount, referenceType)).toThrow(
      expect.objectContaining({ name: 'InvariantError', message: `[Invariant Violation] ${message}` }),
    );
  });

  it('is right for every direction, and for the row that cancels it', () => {
    const written = [
      ['customer', 'receivable', MoneyDirection.CustomerReceivable, 'sales'],
      ['customer', 'receipt', MoneyDirection.CustomerReceipt, 'manual_receipt'],
      ['supplier', 'payable', MoneyDirection.SupplierPayable, 'purchase'],
      ['supplier', 'payment', MoneyDirection.SupplierPayment, 'manual_payment'],
    ] as const;
    for (const [partnerType, flowType, sign, referenceType] of written) {
      // The amount passed in is -50 in both rounds, which proves that its own sign is ignored. For
      // a receivable, create gives 50 and cancel gives -50; the cancel row is valid only because
      // its reference type flips the rule.
      for (const action of ['create', 'cancel'] as const) {
        const reference = cancelAwareRefType(referenceType, action);
        // No expectation is needed here: a wrong sign throws and fails the test.
        validateArFlowSign(partnerType, flowType, sign(-50, action), reference);
      }
      // A row and its cancellation must add up to nothing, or a cancelled document would leave a
      // balance behind.
      expect(sign(50) + sign(50, 'cancel')).toBe(0);
      // The negative directions compute 0 * -1, which is -0, so this fails if the result isn't
      // normalized.
      expect(sign(0)).toBe(0);
    }
  });
});

it('chooses the flow type of a net amount by its sign', () => {
  // Zero goes with the positive side: receivable for a customer, payment for a supplier.
  expect([-1, 0].map((amount) => resolveArFlowType('customer', amount))).toEqual(['receipt', 'receivable']);
  expect([-1, 0].map((amount) => resolveArFlowType('supplier', amount))).toEqual(['payable', 'payment']);
  // Unlike the direction helpers, withCancel keeps the sign that it is given and flips it only for
  // a cancellation.
  expect([withCancel(-30, 'cancel'), withCancel(-30, 'create'), withCancel(0, 'cancel')]).toEqual([
    30, -30, 0,
  ]);
});

it('cancels a wallet flow by an adjustment of the opposite sign', () => {
  // The incoming sign is dropped and the flow type decides: a deposit was created as 80, so its
  // reversal is -80. A consumption was created as -80, so its reversal is 80.
  expect(resolveReversibleWalletFlow('deposit', 'cancel', -80)).toEqual({ flowType: 'adjust', amount: -80 });
  expect(resolveReversibleWalletFlow('consume', 'cancel', 80)).toEqual({ flowType: 'adjust', amount: 80 });
  // A missing action counts as create, so the flow keeps its type and gets that type's sign.
  expect(resolveReversibleWalletFlow('consume', undefined, 80)).toEqual({ flowType: 'consume', amount: -80 });
  expect(resolveReversibleWalletFlow('refund_in', 'create', -5)).toEqual({
    flowType: 'refund_in',
    amount: 5,
  });
});

describe('MoneyFlowBuilder', () => {
  it('fills in only the time of the operation', () => {
    // The clock is passed in, so the filled time can be compared exactly.
    const now = new Date('2026-01-02T03:04:05Z');
    const operatedAt = new Date('2026-01-01T00:00:00Z');
    // The extra field shows that properties outside the record type survive the builder.
    expect(MoneyFlowBuilder.buildArFlow({ ...FLOW, own: 1 }, now)).toEqual({
      ...FLOW,
      own: 1,
      operatedAt: now,
    });
    // A time that the caller supplies wins over the clock.
    expect(MoneyFlowBuilder.buildArFlow({ ...FLOW, operatedAt }, now).operatedAt).toBe(operatedAt);
  });

  it('refuses a flow with the wrong sign', () => {
    expect(() => MoneyFlowBuilder.buildArFlow({ ...FLOW, amount: -1 })).toThrow('AR increase');
    // Returns a function so that the throw happens inside the expectation.
    const wallet = (flowType: string, amount: number) => () =>
      MoneyFlowBuilder.buildWalletFlow({ ...FLOW, flowType, amount });
    // The anchors prove that a wallet refusal has no invariant prefix, unlike the receivable and
    // payable refusals.
    expect(wallet('deposit', -10)).toThrow(/^Wallet deposit amount must be positive \(balance increase\)$/);
    expect(wallet('consume', 10)).toThrow(/^Wallet consume amount must be negative \(balance decrease\)$/);
    // An adjustment has no wallet rule and may take either sign; zero passes under both signs.
    for (const allowed of [wallet('adjust', -10), wallet('consume', 0), wallet('deposit', 0)]) {
      expect(allowed).not.toThrow();
    }
  });
});

it('tells a broken invariant from a broken wish', () => {
  // Falsy values fail the condition, not just false.
  expect(() => invariant(undefined, 'lost')).toThrow('[Invariant Violation] lost');
  expect(() => invariant(true, 'lost')).not.toThrow();
});
