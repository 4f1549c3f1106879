import { toCents } from '../money/amount.ts';
import { apportionByWeight } from '../money/apportion.ts';
import { mulDivDecimal } from '../money/decimal.ts';
import { toQuantityTicks } from '../money/quantity.ts';
import { centsToUnit } from '../money/sql-amounts.ts';
import type { RetailPointsRules } from '../tenant/retail-settings.ts';
import { openCents, wholeUnits } from './arithmetic.ts';
import {
  calculateEarnedPoints,
  type ExpectedPointsFlow,
  expectedPointsFlow,
  requirePositiveRules,
} from './points-earning.ts';

export interface PointsApportionmentRow {
  readonly lineBusinessId: string;
  readonly weightCents: number;
}

/** A line of the source sale, with its amount after the sale's discounts. */
export interface OriginalPointsLine {
  readonly id: string;
  readonly lineBusinessId: string;
  readonly quantity: number;
  readonly netAmount: number;
}

export interface ReturnPointsPlan {
  readonly pointsRefunded: number;
  readonly pointsClawedBack: number;
}

export interface ExchangePointsPlan extends ReturnPointsPlan {
  readonly pointsEarned: number;
}

type Points = number | null | undefined;

export interface ReturnPointsInput {
  readonly originalOrder: { readonly pointsUsed?: Points; readonly pointsEarned?: Points };
  readonly originalLines: readonly OriginalPointsLine[];
  /** The earlier returns of the sale that weren't cancelled. */
  readonly priorActiveExchanges: readonly {
    readonly pointsRefunded?: Points;
    readonly pointsClawedBack?: Points;
  }[];
  /** Both maps are keyed by the line's id. */
  readonly priorActiveQtyByLine: ReadonlyMap<string, number>;
  readonly currentReturnQtyByLine: ReadonlyMap<string, number>;
}

export interface ManualPointsAdjustment {
  readonly delta: number | string;
  readonly remark?: string | null | undefined;
  readonly currentBalance?: Points;
}

export type PointsAdjustEligibility =
  | { readonly ok: true; readonly delta: number; readonly remark: string }
  | {
      readonly ok: false;
      readonly reason: 'disabled' | 'walk_in' | 'insufficient_points' | 'invalid_input';
      readonly message: string;
    };

const INSUFFICIENT_POINTS = '可用积分不足';

/** Splits points over lines by what the lines are worth, or evenly where none is worth anything. */
export function apportionIntegerPoints(
  rows: readonly PointsApportionmentRow[],
  totalPoints: number,
): number[] {
  if (!Number.isInteger(totalPoints) || totalPoints < 0) throw new Error('分摊积分总量无效');
  if (rows.length === 0 || totalPoints === 0) return rows.map(() => 0);

  const ownWeight = ({ weightCents }: PointsApportionmentRow) => Math.max(0, Math.trunc(weightCents));
  const weightOf = rows.some((row) => ownWeight(row) > 0) ? ownWeight : () => 1;
  const lines = rows.map((row) => ({ lineBusinessId: row.lineBusinessId, weight: weightOf(row) }));
  return apportionByWeight(totalPoints, lines);
}

/**
 * The redeemed points that a return gives back, and the earned points that it takes back. Both follow from everything
 * returned so far, less what earlier returns moved: after the last piece nothing is left over.
 */
export function calculateReturnPointsPlan(input: ReturnPointsInput): ReturnPointsPlan {
  const { originalLines, priorActiveExchanges } = input;
  const rows = originalLines.map(({ lineBusinessId, netAmount }) => ({
    lineBusinessId,
    weightCents: toCents(netAmount),
  }));
  const returnedShare = (points: Points): number => {
    const linePoints = apportionIntegerPoints(rows, pointsOf(points));
    return originalLines.reduce(
      (sum, line, index) => sum + returnedPointsOf(line, linePoints[index] ?? 0, input),
      0,
    );
  };
  const refundedBefore = sumOf(priorActiveExchanges, ({ pointsRefunded }) => pointsOf(pointsRefunded));
  const clawedBackBefore = sumOf(priorActiveExchanges, ({ pointsClawedBack }) => pointsOf(pointsClawedBack));
  return {
    pointsRefunded: Math.max(0, returnedShare(input.originalOrder.pointsUsed) - refundedBefore),
    pointsClawedBack: Math.max(0, returnedShare(input.originalOrder.pointsEarned) - clawedBackBefore),
  };
}

function returnedPointsOf(line: OriginalPointsLine, linePoints: number, input: ReturnPointsInput): number {
  const sold = toQuantityTicks(line.quantity);
  const returned =
    toQuantityTicks(input.priorActiveQtyByLine.get(line.id) ?? 0) +
    toQuantityTicks(input.currentReturnQtyByLine.get(line.id) ?? 0);
  if (sold <= 0 || returned <= 0) return 0;
  return mulDivDecimal(linePoints, Math.min(returned, sold), sold, 0);
}

export function calculateExchangePointsPlan(input: {
  readonly rules: RetailPointsRules;
  readonly hasOriginalOrder: boolean;
  readonly walkIn: boolean;
  readonly returnPointsPlan: ReturnPointsPlan;
  readonly effectivePointsEnabled: boolean;
  readonly outTotalAmount: number;
  readonly exchangeDiscountAmount: number;
}): ExchangePointsPlan {
  requirePositiveRules(input.rules);
  // Points of the original sale are moved back even when points have been switched off since.
  const returns = input.hasOriginalOrder && !input.walkIn;
  const earns = input.effectivePointsEnabled && !input.walkIn;
  const paidForOut = Math.max(0, openCents(input.outTotalAmount) - openCents(input.exchangeDiscountAmount));
  return {
    pointsRefunded: returns ? pointsOf(input.returnPointsPlan.pointsRefunded) : 0,
    pointsClawedBack: returns ? pointsOf(input.returnPointsPlan.pointsClawedBack) : 0,
    pointsEarned: earns ? calculateEarnedPoints(centsToUnit(paidForOut), input.rules) : 0,
  };
}

export function buildExpectedExchangePointsFlows(input: {
  readonly pointsRefunded?: Points;
  readonly pointsClawedBack?: Points;
  readonly pointsEarned?: Points;
}): ExpectedPointsFlow<'refund' | 'clawback' | 'grant'>[] {
  return [
    ...expectedPointsFlow('refund', input.pointsRefunded, 'sales_exchange_in'),
    ...expectedPointsFlow('clawback', input.pointsClawedBack, 'sales_exchange_in'),
    ...expectedPointsFlow('grant', input.pointsEarned, 'sales_exchange_out'),
  ];
}

export function validateManualPointsAdjustment(input: ManualPointsAdjustment): {
  readonly delta: number;
  readonly remark: string;
} {
  const delta = Number(input.delta);
  if (!Number.isSafeInteger(delta) || delta === 0) throw new Error('调整积分必须为非零整数');
  const remark = typeof input.remark === 'string' ? input.remark.trim() : '';
  if (!remark) throw new Error('调整积分须填写原因');
  if (delta < 0 && wholeUnits(input.currentBalance) + delta < 0) throw new Error(INSUFFICIENT_POINTS);
  return { delta, remark };
}

export function evaluatePointsAdjustEligibility(
  input: ManualPointsAdjustment & { readonly pointsEnabled: boolean; readonly walkIn: boolean },
): PointsAdjustEligibility {
  if (!input.pointsEnabled) return { ok: false, reason: 'disabled', message: '当前未开启零售积分功能' };
  if (input.walkIn) return { ok: false, reason: 'walk_in', message: '散客不支持积分调整' };
  try {
    return { ok: true, ...validateManualPointsAdjustment(input) };
  } catch (error) {
    const message = (error instanceof Error && error.message) || '调整积分参数无效';
    const reason = message === INSUFFICIENT_POINTS ? 'insufficient_points' : 'invalid_input';
    return { ok: false, reason, message };
  }
}

function pointsOf(value: Points): number {
  return Math.max(0, wholeUnits(value));
}

function sumOf<Item>(items: readonly Item[], pointsIn: (item: Item) => number): number {
  return items.reduce((sum, item) => sum + pointsIn(item), 0);
}
