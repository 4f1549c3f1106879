/*
 * Two tables run the exchange checks: one for what may be paid against a net amount, the other for
 * how the net amount is made up. A row without a message must pass, and a row with one must fail
 * with that message. The first table asks both the function that returns a verdict and the one
 * that throws, so the two can't drift apart.
 */
import { expect, it } from 'vitest';
import { BusinessValidationError } from '../errors/business-validation.ts';
import {
  evaluateSalesExchangeSettlementInvariant,
  type SalesExchangeAmounts,
  validateSalesExchangeAmounts,
  validateSalesExchangeSettlementPolicy,
} from './exchange-checks.ts';

it.each([
  [30, 20, false, undefined],
  [30, 20, true, '散户退换货必须当场结清'],
  [30, 30.01, false, '实收金额不能大于应补金额'],
  [-50, -50, true, undefined],
  [-50, -60, false, '实退金额不能大于应退金额'],
  [-50, 10, false, '客户应退款时，实退金额不能为正数'],
  [50, -10, false, '客户应补款时，实收金额不能为负数'],
  [0, 0, true, undefined],
  [0, 0.01, false, '净额为 0 时不应有收退款'],
  [Number.NaN, 0, false, '金额格式无效'],
])('net %d, paid %d, walk-in %s', (netAmount, paidAmount, isWalkInRetail, message) => {
  const settlement = { netAmount, paidAmount, isWalkInRetail };
  // Refusals share one code and one field, so only the message tells the rows apart.
  const refusal = { ok: false, code: 'FIELD_TYPE_INVALID', field: 'paidAmount', message };
  expect(evaluateSalesExchangeSettlementInvariant(settlement)).toEqual(message ? refusal : { ok: true });
  const check = () => validateSalesExchangeSettlementPolicy(settlement);
  if (message) expect(check).toThrow(new BusinessValidationError(message));
  else expect(check).not.toThrow();
});

// In floating point 0.1 + 0.2 is slightly more than 0.3, so the first row passes only if amounts
// are compared with rounding. The last row has a consistent net of 40 and fails on the payment of
// 41.
it.each<[SalesExchangeAmounts, string | undefined]>([
  [{ outTotalAmount: 0.3, returnTotalAmount: 0.1 + 0.2, netAmount: 0 }, undefined],
  [{ outTotalAmount: 100, returnTotalAmount: 60, discountAmount: 40, netAmount: 0 }, undefined],
  [
    { outTotalAmount: 100, returnTotalAmount: 60, discountAmount: 5, netAmount: 35.01 },
    '净额与退货/换出/优惠不一致',
  ],
  [{ outTotalAmount: 100, returnTotalAmount: 60, discountAmount: -1, netAmount: 41 }, '优惠金额不能为负数'],
  [{ outTotalAmount: 100, returnTotalAmount: 60, discountAmount: 41, netAmount: -1 }, '优惠不能超过应收差额'],
  [{ outTotalAmount: 10, returnTotalAmount: 60, discountAmount: 1, netAmount: -51 }, '优惠不能超过应收差额'],
  [
    { outTotalAmount: 0, returnTotalAmount: 60, discountAmount: 61, netAmount: -121 },
    '纯退货时优惠不能超过退货金额',
  ],
  [{ outTotalAmount: 100, returnTotalAmount: 60, netAmount: 40, paidAmount: 41 }, '实收金额不能大于应补金额'],
])('exchange amounts %o', (amounts, message) => {
  const check = () => validateSalesExchangeAmounts(amounts);
  if (message) expect(check).toThrow(message);
  else expect(check).not.toThrow();
});
