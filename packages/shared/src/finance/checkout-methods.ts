/*
 * Offers the tenders for a sale by retail mode, the wholesale list standing in while the mode
 * isn't loaded, and swaps a chosen tender that the policy rejects for a fallback.
 */
import {
  RETAIL_TOP_UP_PAYMENT_METHODS,
  type SalesSettlementMethod,
  V2_SALES_PAYMENT_METHODS,
} from '../retail/settlement.ts';
import { PAYMENT_METHODS } from '../vocabulary/codes.ts';

/** The tenant's retail settlement: on, off, or absent while the setting hasn't been loaded. */
export type RetailMode = boolean | null | undefined;

export const SALES_CHECKOUT_WHOLESALE_PAYMENT_METHODS = Object.values(PAYMENT_METHODS);
export const DEFAULT_PAYMENT_METHOD = PAYMENT_METHODS.CASH;

/**
 * An explicit false is a known mode, so a plain falsy check would not do here.
 */
export function isUnconfirmed(retail: RetailMode): retail is null | undefined {
  return retail === null || retail === undefined;
}

export function checkoutPaymentMethods(
  retail: RetailMode,
  offersStoredValue: boolean,
): readonly SalesSettlementMethod[] {
  if (offersStoredValue) return V2_SALES_PAYMENT_METHODS;
  return retail === true ? RETAIL_TOP_UP_PAYMENT_METHODS : SALES_CHECKOUT_WHOLESALE_PAYMENT_METHODS;
}

export function allowedMethod(
  policy: {
    readonly shouldResetPaymentMethod: boolean;
    readonly allowedPaymentMethods: readonly SalesSettlementMethod[];
  },
  chosen: SalesSettlementMethod,
  fallback: SalesSettlementMethod = DEFAULT_PAYMENT_METHOD,
): SalesSettlementMethod {
  // The reset flag outranks the list: while it is set, even a listed method gives way to the
  // fallback, which isn't itself checked against the list.
  const isAllowed = !policy.shouldResetPaymentMethod && policy.allowedPaymentMethods.includes(chosen);
  return isAllowed ? chosen : fallback;
}
