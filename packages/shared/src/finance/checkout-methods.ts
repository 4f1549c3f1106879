import { RETAIL_TOP_UP_PAYMENT_METHODS, V2_SALES_PAYMENT_METHODS } from '../retail/settlement.ts';

/** The tenant's retail settlement: on, off, or absent while the setting hasn't been loaded. */
export type RetailMode = boolean | null | undefined;

export const SALES_CHECKOUT_WHOLESALE_PAYMENT_METHODS = ['cash', 'wechat', 'alipay', 'other'] as const;
export const DEFAULT_PAYMENT_METHOD = 'cash';

export function isUnconfirmed(retail: RetailMode): retail is null | undefined {
  return retail === null || retail === undefined;
}

export function checkoutPaymentMethods(retail: RetailMode, offersStoredValue: boolean): readonly string[] {
  if (offersStoredValue) return V2_SALES_PAYMENT_METHODS;
  return retail === true ? RETAIL_TOP_UP_PAYMENT_METHODS : SALES_CHECKOUT_WHOLESALE_PAYMENT_METHODS;
}

export function allowedMethod(
  policy: { readonly shouldResetPaymentMethod: boolean; readonly allowedPaymentMethods: readonly string[] },
  chosen: string,
  fallback: string = DEFAULT_PAYMENT_METHOD,
): string {
  const isAllowed = !policy.shouldResetPaymentMethod && policy.allowedPaymentMethods.includes(chosen);
  return isAllowed ? chosen : fallback;
}
