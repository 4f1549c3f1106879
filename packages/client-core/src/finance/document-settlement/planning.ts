/*
 * Chooses how an amount is split over the candidate documents, by the automatic planner or by the
 * user's selection.
 */
import {
  planAutoSettlementAllocation,
  planSelectedSettlementAllocation,
  type SettlementAllocationParams,
  type SettlementAllocationPlan,
  type SettlementSelection,
} from '@marwinto/shared/finance';
import { ValidationError } from '../../database/index.ts';

/** The oldest documents first, or those that the user selected. */
export function planFinancialSettlement({
  selection,
  ...params
}: SettlementAllocationParams & {
  readonly selection?: SettlementSelection | undefined;
}): SettlementAllocationPlan {
  if (!selection) return planAutoSettlementAllocation(params);
  const plan = planSelectedSettlementAllocation({ ...params, selection });
  // Callers can therefore rely on a plan made from a selection being submittable. An automatic
  // plan is returned without this check.
  if (!plan.canSubmit) throw new ValidationError(plan.error ?? '请重新选单');
  return plan;
}
