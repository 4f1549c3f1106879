/*
 * Turns the two text fields of an opening balance into one signed number and back again. Each text
 * is parsed on its own, an unreadable amount is reported before a clash between the two, and what
 * remains is the debt minus the prepayment. Going back, the sign picks the field or the label, and
 * the amount is shown without it.
 */
import { safeSubtract } from '../money/amount.ts';
import { fitsDecimalBounds } from '../money/decimal-bounds.ts';
import { formatCurrencyFixed } from '../money/display.ts';
import type { PartnerType } from '../vocabulary/codes.ts';

/** An opening balance is entered as a debt or a prepayment, and kept as one signed amount: a debt is positive. */

interface OpeningBalanceFields {
  readonly debt: string;
  readonly prepayment: string;
}

export type OpeningBalancePairResult =
  { readonly ok: true; readonly signedAmount: number } | { readonly ok: false; readonly error: string };

export type OptionalPositiveMoney = number | { readonly invalid: true } | undefined;

export const OPENING_BALANCE_LABELS: Readonly<Record<PartnerType, OpeningBalanceFields>> = {
  customer: { debt: '期初欠款', prepayment: '期初预收' },
  supplier: { debt: '欠供应商款', prepayment: '预付供应商款' },
};

export const OPENING_BALANCE_MUTUAL_EXCLUSIVITY_ERRORS: Readonly<Record<PartnerType, string>> = {
  customer: '期初欠款和期初预收只能填一项，请只保留其中一个金额',
  supplier: '欠供应商款和预付供应商款只能填一项，请只保留其中一个金额',
};

export const INVALID_POSITIVE_MONEY_ERROR = '请输入正数金额';

/**
 * Takes `12`, `12.` and `.5`, but not `-5`, `1e3` or `1.005`, which `Number` alone would read.
 */
const PLAIN_AMOUNT = /^(?:\d+(?:\.\d{0,2})?|\.\d{1,2})$/;

/** Undefined for an empty field and for zero. */
export function parseOptionalPositiveMoney(text: string): OptionalPositiveMoney {
  const typed = text.trim();
  if (typed === '') return undefined;
  const amount = PLAIN_AMOUNT.test(typed) ? Number(typed) : Number.NaN;
  // Zero is falsy, so `0.00` counts as an empty field and may stand beside an amount in the other
  // one.
  return fitsDecimalBounds(amount, 15, 2) ? amount || undefined : { invalid: true };
}

export function resolveOpeningBalancePair({
  partnerType,
  debt: debtText,
  prepayment: prepaymentText,
}: OpeningBalanceFields & { readonly partnerType: PartnerType }): OpeningBalancePairResult {
  const debt = parseOptionalPositiveMoney(debtText) ?? 0;
  const prepayment = parseOptionalPositiveMoney(prepaymentText) ?? 0;
  // Only the invalid marker is an object, so past this check both values are plain numbers.
  if (typeof debt === 'object' || typeof prepayment === 'object') {
    return { ok: false, error: INVALID_POSITIVE_MONEY_ERROR };
  }
  if (debt > 0 && prepayment > 0) {
    return { ok: false, error: OPENING_BALANCE_MUTUAL_EXCLUSIVITY_ERRORS[partnerType] };
  }
  // At most one of the two is above zero here: a debt of 30 gives 30, a prepayment of 30 gives
  // -30, and two empty fields give 0.
  return { ok: true, signedAmount: safeSubtract(debt, prepayment) };
}

export function splitSignedOpeningBalance(signedAmount: number | null | undefined): OpeningBalanceFields {
  if (!signedAmount) return { debt: '', prepayment: '' };
  // The parser takes no minus sign, so the sign must live in the choice of field.
  const magnitude = String(Math.abs(signedAmount));
  return signedAmount > 0 ? { debt: magnitude, prepayment: '' } : { debt: '', prepayment: magnitude };
}

export function describeOpeningBalance(partnerType: PartnerType, signedAmount: number): string {
  if (signedAmount === 0) return '无期初账款';
  const { debt, prepayment } = OPENING_BALANCE_LABELS[partnerType];
  return `${signedAmount > 0 ? debt : prepayment} ${formatCurrencyFixed(Math.abs(signedAmount))}`;
}
