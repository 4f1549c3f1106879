import { z } from 'zod';
import {
  buildOpeningBalanceAdjustment,
  findOpeningAmountFault,
  type OpeningBalanceAdjustmentChanges,
  type OpeningBalanceSnapshot,
  sameOpeningBalanceBasis,
} from '../finance/opening-balance.ts';
import { amountsEqual } from '../money/amount.ts';

export type OpeningBalanceAdjustmentVerdict = 'accept' | 'stale' | 'invalid';

const openingAmountSchema = z.number().superRefine((amount, issues) => {
  const fault = findOpeningAmountFault(amount);
  if (fault !== undefined) issues.addIssue(fault);
});

const flowIdsSchema = z.array(z.string().min(1)).refine((ids) => new Set(ids).size === ids.length);

export const openingBalanceAdjustmentChangesSchema: z.ZodType<OpeningBalanceAdjustmentChanges> =
  z.strictObject({
    openingBalance: z.object({ before: openingAmountSchema, after: openingAmountSchema }),
    openingFlowIds: z.object({ before: flowIdsSchema, after: flowIdsSchema }),
  });

/** Throws what the text or the record breaks. */
export function parseOpeningBalanceAdjustmentChanges(changes: unknown): OpeningBalanceAdjustmentChanges {
  const record: unknown = typeof changes === 'string' ? JSON.parse(changes) : changes;
  return openingBalanceAdjustmentChangesSchema.parse(record);
}

/** The basis is compared first: an adjustment of a balance that has moved since is stale, whatever it says. */
export function validateOpeningBalanceAdjustment(
  current: OpeningBalanceSnapshot,
  flow: {
    readonly flowType: string;
    readonly amount: number;
    readonly referenceNo?: string | null | undefined;
  },
  changes: unknown,
): OpeningBalanceAdjustmentVerdict {
  try {
    const { openingBalance, openingFlowIds } = parseOpeningBalanceAdjustmentChanges(changes);
    if (!sameOpeningBalanceBasis(current.flowIds, openingFlowIds.before)) return 'stale';
    if (!amountsEqual(openingBalance.before, current.openingBalance) || !flow.referenceNo) return 'invalid';

    const expected = buildOpeningBalanceAdjustment(current, openingBalance.after, flow.referenceNo);
    const isExpected =
      flow.flowType === expected.flowType &&
      amountsEqual(flow.amount, expected.amount) &&
      sameOpeningBalanceBasis(openingFlowIds.after, expected.changes.openingFlowIds.after);
    return isExpected ? 'accept' : 'invalid';
  } catch {
    // An adjustment that can't be read or rebuilt is invalid, so the error is the verdict and not a failure.
    return 'invalid';
  }
}
