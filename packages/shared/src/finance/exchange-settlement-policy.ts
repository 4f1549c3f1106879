/*
 * Decides how a sales exchange is settled: the net amount after discount, who pays whom, by which
 * methods, and whether settlement must wait. The derived policy is the centre: it clamps the
 * discount, computes the net amount, and builds the refund and payment choices on that. The submit
 * function then takes this policy with the cashier's draft and yields the method and signed amount
 * to send. The submit guard works from raw facts instead and shares the walk-in refund test with
 * the policy, so the two agree on that refusal. Nothing is stored between calls.
 */
import { parseMoney, safeSubtract } from '../money/amount.ts';
import { normalizeZero } from '../money/decimal.ts';
import { formatAmountFixed } from '../money/display.ts';
import {
  formatSalesSettlementMethod,
  type SalesSettlementMethod,
  STORED_VALUE_METHOD,
} from '../retail/settlement.ts';
import { toFiniteNumber } from './arithmetic.ts';
import { allowedMethod, checkoutPaymentMethods, isUnconfirmed, type RetailMode } from './checkout-methods.ts';
import type { SubmitGuardNotice, SubmittedSettlement } from './checkout-policy.ts';

export interface ExchangeOriginalRefundPolicy {
  /** The original sale itself requires a refund by its own method, whatever the retail mode is now. */
  readonly historicalOriginal: boolean;
  /** A refund goes back the way the original sale was paid. */
  readonly originalRefundPolicy: boolean;
}

interface OriginalRefundInput {
  readonly retail: RetailMode;
  /** Retail settlement has ever been on. */
  readonly everEnabled: boolean;
  /** How the original sale was paid, when it was paid in full. */
  readonly sourceMethod?: SalesSettlementMethod | null | undefined;
}

export interface SalesExchangeSettlementPolicyInput extends OriginalRefundInput {
  readonly outTotal: number;
  readonly returnTotal: number;
  /** The text as the cashier typed it. */
  readonly discount: string;
  readonly paymentMethod: SalesSettlementMethod;
  readonly isWalkInRetail: boolean;
  readonly initialOrderId?: string | null | undefined;
  readonly hasSource: boolean;
  readonly quoteError?: string | null | undefined;
  /**
   * Lifts the check that stored value covers the net amount.
   */
  readonly pendingExchange: boolean;
  readonly availableStoredValue?: number | null | undefined;
}

export interface SalesExchangeSettlementPolicy extends ExchangeOriginalRefundPolicy {
  readonly discountCapAmount: number;
  readonly effectiveDiscount: string;
  /** Above 0 the customer pays the difference, below 0 the shop refunds it. */
  readonly netAmount: number;
  readonly autoRefund: boolean;
  /**
   * Stored value is chosen but can't be used for this exchange, so the choice has to be changed.
   */
  readonly shouldResetBalancePaymentMethod: boolean;
  readonly effectivePaymentMethod: SalesSettlementMethod;
  readonly fullSettlement: boolean;
  /**
   * Narrower than fullSettlement: a walk-in exchange outside retail mode settles in full without
   * being forced to.
   */
  readonly forceFullSettlement: boolean;
  readonly walkInUnlinkedRetailRefundBlocked: boolean;
  readonly showStoredValueOption: boolean;
  readonly canPayWithStoredValue: boolean;
  /** Stands in place of a choice of methods; empty when nothing is to be settled. */
  readonly fixedPaymentLabel: string | undefined;
  readonly settlementBlocked: boolean;
  readonly allowedPaymentMethods: readonly SalesSettlementMethod[];
  readonly shouldResetPaymentMethod: boolean;
}

/** Only the upper bound is enforced: a text within it stays as it was typed. */
export function clampExchangeDiscountInput(text: string, capAmount: number): string {
  // With no positive difference there is nothing to discount, so whatever was typed is dropped.
  if (capAmount <= 0 || !text.trim()) return '';
  // With a cap of 80, a typed 100 becomes the formatted 80, while 50 is returned untouched so that
  // typing isn't disturbed.
  return parseMoney(text) > capAmount ? formatAmountFixed(capAmount) : text;
}

export function resolveSalesExchangeOriginalRefundPolicy(
  input: OriginalRefundInput,
): ExchangeOriginalRefundPolicy {
  const { retail, everEnabled, sourceMethod } = input;
  // A sale paid by stored value is refunded to stored value even if retail settlement was never
  // on; other methods bind only once it has been on. Without a known source method nothing
  // historical applies.
  const historicalOriginal = !!sourceMethod && (everEnabled || sourceMethod === STORED_VALUE_METHOD);
  return { historicalOriginal, originalRefundPolicy: retail === true || historicalOriginal };
}

export function deriveSalesExchangeSettlementPolicy(
  input: SalesExchangeSettlementPolicyInput,
): SalesExchangeSettlementPolicy {
  const { retail, paymentMethod, isWalkInRetail, availableStoredValue } = input;
  const refundPolicy = resolveSalesExchangeOriginalRefundPolicy(input);

  // Goods out of 300 against returns of 200 give a difference of 100; a discount of 20 leaves a
  // net amount of 80. With 100 out and 150 returned the cap is 0, the discount is dropped and the
  // net amount stays -50. The discount thus can't turn a payment into a refund.
  const difference = safeSubtract(input.outTotal, input.returnTotal);
  const discountCapAmount = Math.max(0, difference);
  const effectiveDiscount = clampExchangeDiscountInput(input.discount, discountCapAmount);
  const netAmount = safeSubtract(difference, parseMoney(effectiveDiscount));

  const isRetail = retail === true;
  const paysWithStoredValue = paymentMethod === STORED_VALUE_METHOD;
  // A net amount of exactly 0 is no refund, so the method stays open to the ordinary rules.
  const autoRefund = netAmount < 0 && refundPolicy.originalRefundPolicy;
  // Retail mode can require an automatic refund without a known source method; the money then goes
  // to stored value.
  const effectivePaymentMethod = autoRefund ? input.sourceMethod || STORED_VALUE_METHOD : paymentMethod;
  // The comparison with false is deliberate: while the mode is unconfirmed, it alone doesn't reset
  // the method. Walk-in customers and amounts that aren't above 0 do.
  const shouldResetBalancePaymentMethod =
    !autoRefund && paysWithStoredValue && (retail === false || isWalkInRetail || netAmount <= 0);
  const showStoredValueOption = isRetail && !isWalkInRetail && netAmount > 0;
  // An unknown balance counts as insufficient, and a balance equal to the net amount is enough.
  const canPayWithStoredValue = typeof availableStoredValue === 'number' && availableStoredValue >= netAmount;
  const walkInUnlinkedRetailRefundBlocked = isUnlinkedWalkInRefund({ ...input, netAmount });
  const allowedPaymentMethods = autoRefund
    ? [effectivePaymentMethod]
    : checkoutPaymentMethods(retail, showStoredValueOption);

  // Outside retail mode a quote error still blocks settlement when the refund depends on a loaded
  // original sale.
  const hasPricedSource = refundPolicy.originalRefundPolicy && input.hasSource;
  // Matters only when the customer pays: a refund or an even exchange needs no stored value.
  const storedValueFallsShort =
    !input.pendingExchange && netAmount > 0 && paysWithStoredValue && !canPayWithStoredValue;
  // Settlement is blocked while the mode is unconfirmed, while retail mode waits for a linked
  // order, on a relevant quote error, on a walk-in refund without an order, or when stored value
  // falls short. The method isn't reset while the mode is unconfirmed, as the allowed list may
  // still change, nor during an automatic refund, which sets its own method.
  return {
    ...refundPolicy,
    discountCapAmount,
    effectiveDiscount,
    netAmount,
    autoRefund,
    shouldResetBalancePaymentMethod,
    effectivePaymentMethod,
    fullSettlement: isWalkInRetail || isRetail || autoRefund,
    forceFullSettlement: isRetail || autoRefund,
    walkInUnlinkedRetailRefundBlocked,
    showStoredValueOption,
    canPayWithStoredValue,
    fixedPaymentLabel: fixedPaymentLabel(autoRefund, effectivePaymentMethod, netAmount),
    settlementBlocked:
      isUnconfirmed(retail) ||
      (isRetail && !!input.initialOrderId && !input.hasSource) ||
      ((isRetail || hasPricedSource) && !!input.quoteError) ||
      walkInUnlinkedRetailRefundBlocked ||
      storedValueFallsShort,
    allowedPaymentMethods,
    shouldResetPaymentMethod:
      !isUnconfirmed(retail) &&
      !autoRefund &&
      (shouldResetBalancePaymentMethod || !allowedPaymentMethods.includes(paymentMethod)),
  };
}

function fixedPaymentLabel(autoRefund: boolean, method: string, netAmount: number): string | undefined {
  if (autoRefund) return formatSalesSettlementMethod(method);
  // The empty string and undefined differ: the first replaces the choice of methods with nothing,
  // the second leaves the choice in place.
  return netAmount === 0 ? '' : undefined;
}

function isUnlinkedWalkInRefund(exchange: {
  readonly retail: RetailMode;
  readonly isWalkInRetail: boolean;
  readonly initialOrderId?: string | null | undefined;
  readonly netAmount: number;
}): boolean {
  const { retail, isWalkInRetail, initialOrderId, netAmount } = exchange;
  // A walk-in refund in retail mode needs an original order, so that there is a sale to refund
  // against. The order id is enough here, even before the order has loaded.
  return retail === true && isWalkInRetail && !initialOrderId && netAmount < 0;
}

/**
 * Expects the policy derived from the same exchange, because the direction of the money comes from
 * its net amount and not from the draft.
 */
export function resolveSalesExchangeSubmitSettlement(input: {
  readonly policy: SalesExchangeSettlementPolicy;
  readonly draftPaidAmount: number;
  readonly paymentMethod: SalesSettlementMethod;
  readonly fallbackPaymentMethod?: SalesSettlementMethod | undefined;
}): SubmittedSettlement {
  const { policy } = input;
  const { netAmount } = policy;
  // The draft gives the size and the net amount the sign: a typed 50 on a net amount of -80
  // becomes -50. On a net amount of 0 it becomes 0, whatever was typed.
  const typedAmount = Math.abs(toFiniteNumber(input.draftPaidAmount)) * Math.sign(netAmount);
  return {
    paymentMethod: policy.autoRefund
      ? policy.effectivePaymentMethod
      : allowedMethod(policy, input.paymentMethod, input.fallbackPaymentMethod),
    paidAmount: normalizeZero(policy.fullSettlement ? netAmount : typedAmount),
  };
}

/**
 * Returns the notice to show, or undefined to let the submission go on. It covers the original
 * order and the walk-in refund; an unconfirmed mode and short stored value appear in the policy's
 * settlementBlocked.
 */
export function evaluateSalesExchangeSettlementSubmitGuard(input: {
  readonly retail: RetailMode;
  /** The original refund policy applies and the original sale has been loaded. */
  readonly hasPricedSource: boolean;
  readonly quoteError?: string | null | undefined;
  readonly initialOrderId?: string | null | undefined;
  readonly hasSource: boolean;
  readonly isWalkInRetail: boolean;
  readonly netAmount: number;
}): SubmitGuardNotice | undefined {
  const isSourceLoading = !!input.initialOrderId && !input.hasSource;
  // A quote error takes precedence over the loading message, since waiting longer wouldn't answer
  // it.
  if ((input.retail === true || input.hasPricedSource) && (input.quoteError || isSourceLoading)) {
    return { title: '原单待核对', message: input.quoteError || '正在查询原单' };
  }
  if (!isUnlinkedWalkInRefund(input)) return undefined;
  return {
    title: '无法提交',
    message: '零售模式下散客无原单退货不支持储值退款，请先选择会员客户或关联原销售单',
  };
}
