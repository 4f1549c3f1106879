/*
 * Turns the state of a sales checkout into one policy object: which tenders are offered, whether
 * stored value covers the sale, whether confirming is blocked and whether the chosen tender must
 * be reset. resolveSalesCheckoutPolicy computes it from the current input alone. At submit,
 * resolveSalesCheckoutSubmitSettlement takes that policy, replaces a tender it doesn't allow and
 * sets the paid amount where full settlement is required. The policy must therefore come from the
 * same sale state as the submitted tender.
 */
import { toCents } from '../money/amount.ts';
import { type SalesSettlementMethod, STORED_VALUE_METHOD } from '../retail/settlement.ts';
import { toFiniteNumber } from './arithmetic.ts';
import {
  allowedMethod,
  checkoutPaymentMethods,
  DEFAULT_PAYMENT_METHOD,
  isUnconfirmed,
  type RetailMode,
  SALES_CHECKOUT_WHOLESALE_PAYMENT_METHODS,
} from './checkout-methods.ts';

export type { RetailMode };
export { DEFAULT_PAYMENT_METHOD, SALES_CHECKOUT_WHOLESALE_PAYMENT_METHODS };

export interface SubmitGuardNotice {
  readonly title: string;
  readonly message: string;
}

export interface SubmittedSettlement {
  readonly paymentMethod: SalesSettlementMethod;
  readonly paidAmount: number;
}

export interface SalesCheckoutPolicyInput {
  readonly retail: RetailMode;
  readonly isWalkInCustomer: boolean;
  readonly actualAmount: number;
  readonly storedValueBalance?: number | null | undefined;
  readonly hasPendingSale: boolean;
  readonly paymentMethod: SalesSettlementMethod;
}

export interface SalesCheckoutPolicy {
  readonly fullSettlement: boolean;
  readonly storedValueEnabled: boolean;
  readonly availableStoredValue: number | undefined;
  readonly canPayWithStoredValue: boolean;
  readonly confirmDisabled: boolean;
  readonly shouldResetBalanceMethod: boolean;
  readonly resolvedActualAmount: number;
  readonly allowedPaymentMethods: readonly SalesSettlementMethod[];
  readonly shouldResetPaymentMethod: boolean;
}

/** Only a named customer outside retail mode may leave a part of the sale unpaid. */
export function resolveSalesCheckoutPolicy(input: SalesCheckoutPolicyInput): SalesCheckoutPolicy {
  const { retail, isWalkInCustomer, storedValueBalance, paymentMethod } = input;
  const storedValueEnabled = retail === true && !isWalkInCustomer;
  const resolvedActualAmount = Math.max(0, toFiniteNumber(input.actualAmount));
  // Undefined means that stored value isn't on offer or that no numeric balance was given; a
  // negative balance becomes 0, which still covers a sale with nothing due.
  const availableStoredValue =
    storedValueEnabled && typeof storedValueBalance === 'number'
      ? Math.max(0, storedValueBalance)
      : undefined;
  // Compared in cents, so 99.99 against 100 is 9999 against 10000 and falls short.
  const canPayWithStoredValue =
    availableStoredValue !== undefined && toCents(availableStoredValue) >= toCents(resolvedActualAmount);

  const paysWithStoredValue = paymentMethod === STORED_VALUE_METHOD;
  // Tests for an explicit false, so a named customer's stored value choice survives while the mode
  // is loading.
  const shouldResetBalanceMethod = paysWithStoredValue && (retail === false || isWalkInCustomer);
  const allowedPaymentMethods = checkoutPaymentMethods(retail, storedValueEnabled);
  // An unloaded mode blocks confirming yet resets nothing. A pending sale lifts the stored value
  // check, so a short balance doesn't block it.
  return {
    fullSettlement: retail === true || isWalkInCustomer,
    storedValueEnabled,
    availableStoredValue,
    canPayWithStoredValue,
    confirmDisabled:
      isUnconfirmed(retail) || (!input.hasPendingSale && paysWithStoredValue && !canPayWithStoredValue),
    shouldResetBalanceMethod,
    resolvedActualAmount,
    allowedPaymentMethods,
    shouldResetPaymentMethod:
      !isUnconfirmed(retail) && (shouldResetBalanceMethod || !allowedPaymentMethods.includes(paymentMethod)),
  };
}

export function resolveSalesCheckoutSubmitSettlement(input: {
  readonly policy: SalesCheckoutPolicy;
  readonly paymentMethod: SalesSettlementMethod;
  readonly paidAmount: number;
  readonly fallbackPaymentMethod?: SalesSettlementMethod | undefined;
}): SubmittedSettlement {
  const { policy } = input;
  // Under full settlement the typed amount is dropped: with 100 due and 30 typed, 100 is
  // submitted.
  return {
    paymentMethod: allowedMethod(policy, input.paymentMethod, input.fallbackPaymentMethod),
    paidAmount: policy.fullSettlement ? policy.resolvedActualAmount : input.paidAmount,
  };
}
