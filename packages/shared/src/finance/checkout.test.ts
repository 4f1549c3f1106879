/*
 * Pins down the checkout of a sale and the settlement of an exchange through table cases. Each
 * suite starts from one base input, and a case states just the fields it changes. The policyOf
 * helpers merge that change and derive the policy, and the submit helpers pass the policy on with
 * a fixed typed amount. That amount differs from the amounts due, so a result shows whether the
 * draft or the computed amount was submitted.
 */
import { describe, expect, it } from 'vitest';
import { RETAIL_TOP_UP_PAYMENT_METHODS } from '../retail/settlement.ts';
import {
  resolveSalesCheckoutPolicy,
  resolveSalesCheckoutSubmitSettlement,
  SALES_CHECKOUT_WHOLESALE_PAYMENT_METHODS,
  type SalesCheckoutPolicyInput,
} from './checkout-policy.ts';
import {
  clampExchangeDiscountInput,
  deriveSalesExchangeSettlementPolicy,
  evaluateSalesExchangeSettlementSubmitGuard,
  resolveSalesExchangeSubmitSettlement,
  type SalesExchangeSettlementPolicyInput,
} from './exchange-settlement-policy.ts';

const WHOLESALE = SALES_CHECKOUT_WHOLESALE_PAYMENT_METHODS;
const RETAIL = RETAIL_TOP_UP_PAYMENT_METHODS;

describe('the checkout of a sale', () => {
  // The base is a retail member whose stored value covers the sale exactly, 100 against 100, so
  // lowering the balance by one cent flips the outcome.
  const SALE: SalesCheckoutPolicyInput = {
    retail: true,
    isWalkInCustomer: false,
    actualAmount: 100,
    storedValueBalance: 100,
    hasPendingSale: false,
    paymentMethod: 'balance',
  };
  const policyOf = (change: Partial<SalesCheckoutPolicyInput>) =>
    resolveSalesCheckoutPolicy({ ...SALE, ...change });
  const submit = (change: Partial<SalesCheckoutPolicyInput>) => {
    const { paymentMethod } = { ...SALE, ...change };
    const settlement = { policy: policyOf(change), paymentMethod, paidAmount: 30 };
    // The comparison is by position: the settlement must list paymentMethod before paidAmount, as
    // the pairs in the table do.
    return Object.values(resolveSalesCheckoutSubmitSettlement(settlement));
  };

  // Columns are the case name, the change, the offered tenders, whether confirming is disabled,
  // and the submitted tender with its amount. The typed 30 comes through just where the sale may
  // stay partly unpaid or the mode is unknown.
  it.each([
    ['a member pays with stored value', {}, [...RETAIL, 'balance'], false, ['balance', 100]],
    [
      'stored value is a cent short',
      { storedValueBalance: 99.99 },
      [...RETAIL, 'balance'],
      true,
      ['balance', 100],
    ],
    [
      'it is short, but the sale is pending',
      { storedValueBalance: -20, hasPendingSale: true },
      [...RETAIL, 'balance'],
      false,
      ['balance', 100],
    ],
    ['a walk-in has no stored value', { isWalkInCustomer: true }, RETAIL, true, ['cash', 100]],
    ['retail has no other tender', { paymentMethod: 'other' }, [...RETAIL, 'balance'], false, ['cash', 100]],
    ['wholesale goes on account', { retail: false, paymentMethod: 'other' }, WHOLESALE, false, ['other', 30]],
    [
      'a walk-in never does',
      { retail: false, isWalkInCustomer: true, paymentMethod: 'wechat' },
      WHOLESALE,
      false,
      ['wechat', 100],
    ],
    ['the mode is not known yet', { retail: undefined }, WHOLESALE, true, ['cash', 30]],
    [
      'nothing is due',
      { actualAmount: -5, paymentMethod: 'cash' },
      [...RETAIL, 'balance'],
      false,
      ['cash', 0],
    ],
  ] as const)('%s', (_, change, allowed, disabled, submitted) => {
    const policy = policyOf(change);
    expect(policy.allowedPaymentMethods).toEqual(allowed);
    expect(policy.confirmDisabled).toBe(disabled);
    expect(submit(change)).toEqual(submitted);
  });

  // With balance as the tender, an unloaded mode leaves the choice alone, while a confirmed
  // wholesale mode rejects it.
  it('resets no method before the mode is known', () => {
    expect(policyOf({ retail: null }).shouldResetPaymentMethod).toBe(false);
    expect(policyOf({ retail: false }).shouldResetPaymentMethod).toBe(true);
    expect(policyOf({ storedValueBalance: -20 }).availableStoredValue).toBe(0);
  });
});

describe('the settlement of an exchange', () => {
  // Goods worth 100 go out against 130 returned, so the base is a wholesale refund of 30; an
  // outTotal of 150 turns it into a charge of 20.
  const EXCHANGE: SalesExchangeSettlementPolicyInput = {
    retail: false,
    everEnabled: false,
    sourceMethod: undefined,
    outTotal: 100,
    returnTotal: 130,
    discount: '',
    paymentMethod: 'cash',
    isWalkInRetail: false,
    initialOrderId: 'SO',
    hasSource: true,
    pendingExchange: false,
  };
  const policyOf = (change: Partial<SalesExchangeSettlementPolicyInput>) =>
    deriveSalesExchangeSettlementPolicy({ ...EXCHANGE, ...change });
  const submit = (change: Partial<SalesExchangeSettlementPolicyInput>) => {
    const { paymentMethod } = { ...EXCHANGE, ...change };
    const settlement = { policy: policyOf(change), paymentMethod, draftPaidAmount: 10 };
    return Object.values(resolveSalesExchangeSubmitSettlement(settlement));
  };

  it.each([
    ['nothing is due', 100],
    ['something is due', 120],
  ])('takes an amount that is no number for 0 when %s', (_, outTotal) => {
    const policy = policyOf({ retail: false, outTotal, returnTotal: 100, discount: '' });
    const settlement = { policy, paymentMethod: 'cash', draftPaidAmount: Number.NaN } as const;
    expect(resolveSalesExchangeSubmitSettlement(settlement).paidAmount).toBe(0);
  });

  // A typed value above the cap is replaced by the cap with two decimals, so 25.501 under 25.5
  // becomes 25.50. A value within it keeps its exact text, spaces included, and -3 passes through
  // unchanged.
  it.each([
    ['5', 0, ''],
    ['  ', 20, ''],
    ['30', 20, '20.00'],
    ['25.501', 25.5, '25.50'],
    [' 5 ', 20, ' 5 '],
    ['-3', 20, '-3'],
  ])('takes a typed discount of "%s" under a cap of %d as "%s"', (text, cap, result) => {
    expect(clampExchangeDiscountInput(text, cap)).toBe(result);
  });

  // Refunds are submitted as negative amounts. The draft of 10 gives -10 where the typed amount
  // stands, while a fixed method or full settlement gives the whole -30.
  it.each([
    [
      'back to WeChat, as retail had been on',
      { sourceMethod: 'wechat', everEnabled: true },
      ['wechat', -30],
      '微信',
    ],
    ['as typed, when it never was', { sourceMethod: 'wechat' }, ['cash', -10], undefined],
    ['back to stored value, always', { sourceMethod: 'balance' }, ['balance', -30], '储值'],
    ['to stored value, when the sale was not paid in full', { retail: true }, ['balance', -30], '储值'],
    ['nothing, when the discount evens it out', { outTotal: 150, discount: '30' }, ['cash', 0], ''],
    [
      'the difference in full at the retail counter',
      { retail: true, outTotal: 150 },
      ['cash', 20],
      undefined,
    ],
    ['in full for a walk-in', { isWalkInRetail: true }, ['cash', -30], undefined],
  ] as const)('pays %s', (_, change, submitted, label) => {
    expect(submit(change)).toEqual(submitted);
    expect(policyOf(change).fixedPaymentLabel).toBe(label);
  });

  // The cap is the charge before the discount: a refund leaves a cap of 0, and 150 against 130
  // leaves 20, so a typed 30 counts as 20.00.
  it('lets a discount reduce a charge, never enlarge a refund', () => {
    expect(policyOf({ discount: '5' })).toMatchObject({
      discountCapAmount: 0,
      effectiveDiscount: '',
      netAmount: -30,
    });
    expect(policyOf({ outTotal: 150, discount: '30' })).toMatchObject({
      effectiveDiscount: '20.00',
      netAmount: 0,
    });
  });

  const SOURCE = '原单待核对';
  // The last two columns are whether settlement is blocked, and the title and message of the
  // notice. An unknown mode and stored value that falls short, 19 against 20, block without a
  // notice.
  it.each([
    [
      'retail with the source still loading',
      { retail: true, hasSource: false, quoteError: '' },
      true,
      [SOURCE, '正在查询原单'],
    ],
    ['a quote that failed', { retail: true, quoteError: '数量超出' }, true, [SOURCE, '数量超出']],
    ['a quote that failed without a retail source', { quoteError: '数量超出' }, false, undefined],
    [
      'a walk-in refund without a sale',
      { retail: true, isWalkInRetail: true, initialOrderId: undefined },
      true,
      ['无法提交', '零售模式下散客无原单退货不支持储值退款，请先选择会员客户或关联原销售单'],
    ],
    ['an unknown mode', { retail: undefined }, true, undefined],
    [
      'stored value that falls short',
      { retail: true, outTotal: 150, paymentMethod: 'balance', availableStoredValue: 19 },
      true,
      undefined,
    ],
    [
      'stored value that suffices',
      { retail: true, outTotal: 150, paymentMethod: 'balance', availableStoredValue: 20 },
      false,
      undefined,
    ],
  ] as const)('with %s', (_, change, blocked, notice) => {
    const input = { ...EXCHANGE, ...change };
    const policy = deriveSalesExchangeSettlementPolicy(input);
    expect(policy.settlementBlocked).toBe(blocked);
    const guard = evaluateSalesExchangeSettlementSubmitGuard({
      ...input,
      hasPricedSource: policy.originalRefundPolicy && input.hasSource,
      netAmount: policy.netAmount,
    });
    // Without a notice the guard must return undefined; null would fail the comparison.
    expect(guard && Object.values(guard)).toEqual(notice);
  });
});
