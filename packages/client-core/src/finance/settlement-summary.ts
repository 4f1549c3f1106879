import type { SettlementAllocationMode, SettlementAllocationPlan } from '@marwinto/shared/finance';
import { safeAdd, safeSubtract, toCents } from '@marwinto/shared/money';
import type { AppliedAllocationLine } from './allocation-rows.ts';

/** The result of a receipt or payment: the documents that it settled and the balance that it leaves. */
export interface SettlementSummary {
  /** The number of the stored row. */
  readonly billNo: string;
  readonly amount: number;
  readonly allocationMode: SettlementAllocationMode;
  readonly coveredOpeningDebt: number;
  readonly allocatedDocsTotal: number;
  readonly fullySettledCount: number;
  readonly partiallySettledCount: number;
  readonly unallocatedExcess: number;
  readonly projectedPartnerBalance: number;
  /** Present only when the user chose the documents. */
  readonly allocations?: readonly AppliedAllocationLine[];
}

export function buildManualSettlementSummary({
  billNo,
  amount,
  partnerBalance,
  allocations,
}: {
  readonly billNo: string;
  readonly amount: number;
  readonly partnerBalance: number;
  readonly allocations: readonly AppliedAllocationLine[];
}): SettlementSummary {
  const served = allocations.filter(({ allocatedAmount }) => toCents(allocatedAmount) > 0);
  const allocatedDocsTotal = safeAdd(...served.map(({ allocatedAmount }) => allocatedAmount));
  const fullySettledCount = served.filter(({ unpaidAfter }) => toCents(unpaidAfter) <= 0).length;
  return {
    billNo,
    amount,
    allocationMode: 'manual',
    coveredOpeningDebt: 0,
    allocatedDocsTotal,
    fullySettledCount,
    partiallySettledCount: served.length - fullySettledCount,
    unallocatedExcess: Math.max(0, safeSubtract(amount, allocatedDocsTotal)),
    projectedPartnerBalance: safeSubtract(partnerBalance, amount),
    allocations: served,
  };
}

export function summarizePlan(
  billNo: string,
  allocationMode: SettlementAllocationMode,
  plan: SettlementAllocationPlan,
): SettlementSummary {
  return {
    billNo,
    amount: plan.amount,
    allocationMode,
    coveredOpeningDebt: plan.coveredOpeningDebt,
    allocatedDocsTotal: plan.allocatedDocsTotal,
    fullySettledCount: plan.fullySettledCount,
    partiallySettledCount: plan.partiallySettledCount,
    unallocatedExcess: plan.unallocatedExcess,
    projectedPartnerBalance: plan.projectedPartnerBalance,
  };
}
