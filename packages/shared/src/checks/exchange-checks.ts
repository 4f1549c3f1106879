/*
 * Checks the money side of a sales exchange, where goods go out and come back in one document. The
 * amounts check first proves that the net amount follows from its parts, then limits the discount,
 * then hands the payment to the same rule that the settlement check uses. That shared rule returns
 * a message or undefined, and its callers turn it into an exception or a verdict.
 */
import { BusinessValidationError } from '../errors/business-validation.ts';
import { SYNC_ERROR_CODES } from '../errors/sync-codes.ts';
import { amountsEqual, safeSubtract } from '../money/amount.ts';

/** Both amounts are positive when the customer pays and negative when the shop refunds. */
export interface SalesExchangeSettlement {
  readonly netAmount: number;
  readonly paidAmount: number;
  readonly isWalkInRetail: boolean;
}

export type SalesExchangeSettlementVerdict =
  | { readonly ok: true }
  | {
      readonly ok: false;
      readonly code: typeof SYNC_ERROR_CODES.FIELD_TYPE_INVALID;
      readonly field: 'paidAmount';
      readonly message: string;
    };

export interface SalesExchangeAmounts {
  readonly outTotalAmount: number;
  readonly returnTotalAmount: number;
  readonly discountAmount?: number | null | undefined;
  readonly netAmount: number;
  readonly paidAmount?: number | null | undefined;
}

export function validateSalesExchangePayment(paidAmount: number, netAmount: number): void {
  const problem = findPaymentProblem(paidAmount, netAmount);
  if (problem !== undefined) throw new BusinessValidationError(problem);
}

function findPaymentProblem(paidAmount: number, netAmount: number): string | undefined {
  // This has to come first: NaN fails both sign tests below and would end up with the message
  // meant for a net of 0.
  if (!Number.isFinite(paidAmount) || !Number.isFinite(netAmount)) return '金额格式无效';
  if (netAmount > 0) {
    if (paidAmount < 0) return '客户应补款时，实收金额不能为负数';
    return paidAmount > netAmount ? '实收金额不能大于应补金额' : undefined;
  }
  if (netAmount < 0) {
    if (paidAmount > 0) return '客户应退款时，实退金额不能为正数';
    // Both amounts are negative here, so a larger refund is the smaller number: -60 against a net
    // of -50 is refused, -40 is accepted as a part.
    return paidAmount < netAmount ? '实退金额不能大于应退金额' : undefined;
  }
  return paidAmount === 0 ? undefined : '净额为 0 时不应有收退款';
}

export function validateSalesExchangeAmounts(amounts: SalesExchangeAmounts): void {
  const { outTotalAmount, returnTotalAmount, netAmount } = amounts;
  const discount = amounts.discountAmount ?? 0;
  if (discount < 0) throw new BusinessValidationError('优惠金额不能为负数');

  const difference = safeSubtract(outTotalAmount, returnTotalAmount);
  if (!amountsEqual(netAmount, safeSubtract(difference, discount))) {
    throw new BusinessValidationError('净额与退货/换出/优惠不一致');
  }
  const isPureReturn = outTotalAmount === 0 && returnTotalAmount > 0;
  // With nothing going out the difference is negative, so the returned value is the limit instead:
  // 61 against a return of 60 is refused even though the net of -121 adds up.
  if (isPureReturn && discount > returnTotalAmount) {
    throw new BusinessValidationError('纯退货时优惠不能超过退货金额');
  }
  // When the goods returned are worth more than those going out, the limit is 0: with 10 out and
  // 60 back even a discount of 1 is refused.
  if (outTotalAmount > 0 && discount > Math.max(0, difference)) {
    throw new BusinessValidationError('优惠不能超过应收差额');
  }
  // A missing payment counts as 0, which passes for any finite net amount, so an unsettled
  // exchange is accepted here.
  validateSalesExchangePayment(amounts.paidAmount ?? 0, netAmount);
}

export function evaluateSalesExchangeSettlementInvariant({
  netAmount,
  paidAmount,
  isWalkInRetail,
}: SalesExchangeSettlement): SalesExchangeSettlementVerdict {
  // The general limits go before the walk-in rule, so an overpayment gets its own message.
  const problem = findPaymentProblem(paidAmount, netAmount);
  if (problem !== undefined) return refuse(problem);
  // A walk-in customer can't be found later to settle the rest.
  if (isWalkInRetail && !amountsEqual(paidAmount, netAmount)) return refuse('散户退换货必须当场结清');
  return { ok: true };
}

function refuse(message: string): SalesExchangeSettlementVerdict {
  return { ok: false, code: SYNC_ERROR_CODES.FIELD_TYPE_INVALID, field: 'paidAmount', message };
}

export function validateSalesExchangeSettlementPolicy(settlement: SalesExchangeSettlement): void {
  const verdict = evaluateSalesExchangeSettlementInvariant(settlement);
  if (!verdict.ok) throw new BusinessValidationError(verdict.message);
}
