/*
 * Turns a manual change of a customer's points into one asset flow: the eligibility check judges
 * the input first, and its verdict, not the raw input, supplies the delta and remark that are
 * booked.
 */
import { evaluatePointsAdjustEligibility } from '../finance/points-returns.ts';
import { REFERENCE_TYPES } from '../vocabulary/codes.ts';
import { assetFlow, type LedgerEvent } from './event-rows.ts';
import type { CompiledLedger } from './rows.ts';

export interface PointsAdjustLedgerInput extends Omit<LedgerEvent, 'billNo' | 'billDate'> {
  /** Retail settlement and points are both on. */
  readonly pointsEnabled: boolean;
  readonly walkIn: boolean;
  readonly delta: number;
  readonly currentBalance: number;
  readonly reason: string;
  readonly referenceNo: string;
  readonly occurredAt: Date;
}

export function compilePointsAdjustLedger(input: PointsAdjustLedgerInput): Pick<CompiledLedger, 'assetFlow'> {
  // The check knows the reason as `remark`; a refusal is thrown with the check's own message.
  const verdict = evaluatePointsAdjustEligibility({ ...input, remark: input.reason });
  if (!verdict.ok) throw new Error(verdict.message);
  // An adjustment has no bill, so its own number and time fill those event fields.
  const event = { ...input, billNo: input.referenceNo, billDate: input.occurredAt };
  return {
    assetFlow: assetFlow(event, {
      assetType: 'points',
      flowType: 'adjust',
      delta: verdict.delta,
      referenceType: REFERENCE_TYPES.POINTS_MANUAL_ADJUST,
      remark: verdict.remark,
    }),
  };
}
