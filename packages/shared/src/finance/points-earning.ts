import { centsToYuan, safeAdd, safeSubtract, toCents } from '../money/amount.ts';
import { normalizeZero } from '../money/decimal.ts';
import type { RetailPointsRules } from '../tenant/retail-settings.ts';
import { floorMulDiv, wholeUnits } from './arithmetic.ts';
import { type CustomerAssetFlowType, NEGATIVE_CUSTOMER_ASSET_FLOW_TYPES } from './customer-asset-types.ts';

export interface SalePointsPlan {
  readonly pointsUsed: number;
  readonly pointsDiscountAmount: number;
  readonly totalDiscountAmount: number;
  readonly finalAmount: number;
  readonly pointsEarned: number;
}

export interface RedeemablePoints {
  readonly maxPoints: number;
  readonly maxDiscountAmount: number;
  readonly maxGroups: number;
}

/** A points flow that a document must write; the writer adds the customer, the document and the times. */
export interface ExpectedPointsFlow<FlowType extends CustomerAssetFlowType = CustomerAssetFlowType> {
  readonly assetType: 'points';
  readonly flowType: FlowType;
  readonly delta: number;
  readonly referenceType: string;
}

interface SalePointsContext {
  readonly effectivePointsEnabled: boolean;
  readonly walkIn: boolean;
  readonly rules: RetailPointsRules;
  readonly pointsUsed?: number | null | undefined;
  readonly pointsDiscountAmount?: number | null | undefined;
}

export interface SalePointsRedemptionInput extends SalePointsContext {
  readonly postManualDiscountAmount: number;
  readonly availablePoints?: number | null | undefined;
}

export interface SalePointsPlanInput extends SalePointsContext {
  readonly totalAmount: number;
  readonly manualDiscountAmount: number;
  readonly availablePoints?: number | null | undefined;
}

export interface RetailPointsDocument extends SalePointsContext {
  readonly totalAmount: number;
  readonly manualDiscountAmount: number;
  readonly pointsEarned?: number | null | undefined;
  readonly availablePointsBefore?: number | null | undefined;
}

export type RetailPointsVerdict =
  { readonly ok: true; readonly plan: SalePointsPlan } | { readonly ok: false; readonly message: string };

const NOTHING_REDEEMABLE: RedeemablePoints = { maxPoints: 0, maxDiscountAmount: 0, maxGroups: 0 };

export function requirePositiveRules(rules: RetailPointsRules): void {
  const counts = [rules.earnYuan, rules.earnPoints, rules.redeemPoints, rules.redeemYuan];
  const valid = [...counts, rules.maxRedeemPercent].every((value) => Number.isInteger(value) && value >= 1);
  if (!valid || rules.maxRedeemPercent > 99) throw new Error('积分规则配置无效');
}

/** The earned points are rounded down to a whole number. */
export function calculateEarnedPoints(basisAmount: number, rules: RetailPointsRules): number {
  requirePositiveRules(rules);
  const cents = toCents(basisAmount);
  return cents > 0 ? floorMulDiv(cents, rules.earnPoints, rules.earnYuan * 100) : 0;
}

export function calculateMaxRedeemablePoints(input: {
  readonly postManualDiscountAmount: number;
  readonly availablePoints?: number | null | undefined;
  readonly rules: RetailPointsRules;
}): RedeemablePoints {
  const { rules } = input;
  requirePositiveRules(rules);
  const available = Math.floor(input.availablePoints ?? 0);
  const cents = toCents(input.postManualDiscountAmount);
  if (!(available > 0) || cents <= 0) return NOTHING_REDEEMABLE;

  // Never the whole amount: the rules allow 99 percent at most, and the share is rounded down.
  const maxDiscountCents = floorMulDiv(cents, rules.maxRedeemPercent, 100);
  const maxGroups = Math.min(
    Math.floor(maxDiscountCents / (rules.redeemYuan * 100)),
    Math.floor(available / rules.redeemPoints),
  );
  return {
    maxPoints: maxGroups * rules.redeemPoints,
    maxDiscountAmount: maxGroups * rules.redeemYuan,
    maxGroups,
  };
}

export function validateSalePointsRedemption(input: SalePointsRedemptionInput): void {
  const { rules } = input;
  requirePositiveRules(rules);
  const points = input.pointsUsed ?? 0;
  const discountCents = toCents(input.pointsDiscountAmount ?? 0);
  if (!Number.isInteger(points) || points < 0 || discountCents < 0) throw new Error('积分抵扣参数无效');
  if (points === 0 && discountCents === 0) return;

  if (!input.effectivePointsEnabled) throw new Error('当前未开启积分功能');
  if (input.walkIn) throw new Error('散客不可使用积分抵扣');
  if (points === 0 || discountCents === 0) throw new Error('积分抵扣数量与抵扣金额不匹配');
  if (points % rules.redeemPoints !== 0) throw new Error('抵扣积分须按整组数量使用');
  if (discountCents !== (points / rules.redeemPoints) * rules.redeemYuan * 100) {
    throw new Error('积分抵扣金额与兑换比例不匹配');
  }
  if (!(points <= Math.floor(input.availablePoints ?? 0))) throw new Error('可用积分不足');
  if (points > calculateMaxRedeemablePoints(input).maxPoints) throw new Error('积分抵扣超出本单上限');
}

/** Throws when the requested redemption breaks a rule. */
export function calculateSalePointsPlan(input: SalePointsPlanInput): SalePointsPlan {
  const { totalAmount, manualDiscountAmount, rules } = input;
  requirePositiveRules(rules);
  const pointsUsed = normalizeZero(Math.trunc(input.pointsUsed ?? 0));
  const pointsDiscountAmount = centsToYuan(toCents(input.pointsDiscountAmount ?? 0));
  validateSalePointsRedemption({
    ...input,
    pointsUsed,
    pointsDiscountAmount,
    postManualDiscountAmount: safeSubtract(totalAmount, manualDiscountAmount),
  });

  const totalDiscountAmount = safeAdd(manualDiscountAmount, pointsDiscountAmount);
  const finalAmount = safeSubtract(totalAmount, totalDiscountAmount);
  const earns = input.effectivePointsEnabled && !input.walkIn;
  return {
    pointsUsed,
    pointsDiscountAmount,
    totalDiscountAmount,
    finalAmount,
    pointsEarned: earns ? calculateEarnedPoints(finalAmount, rules) : 0,
  };
}

export function buildExpectedSalePointsFlows(input: {
  readonly pointsUsed?: number | null | undefined;
  readonly pointsEarned?: number | null | undefined;
}): ExpectedPointsFlow[] {
  return [
    ...expectedPointsFlow('redeem', input.pointsUsed, 'sales'),
    ...expectedPointsFlow('grant', input.pointsEarned, 'sales'),
  ];
}

/** None when no points move. */
export function expectedPointsFlow<FlowType extends Exclude<CustomerAssetFlowType, 'adjust'>>(
  flowType: FlowType,
  points: number | null | undefined,
  referenceType: string,
): ExpectedPointsFlow<FlowType>[] {
  const magnitude = wholeUnits(points);
  if (magnitude <= 0) return [];
  const spends = NEGATIVE_CUSTOMER_ASSET_FLOW_TYPES.some((type) => type === flowType);
  return [{ assetType: 'points', flowType, delta: spends ? -magnitude : magnitude, referenceType }];
}

/** Recomputes a sale's points from the sale itself and compares them with what it records. */
export function evaluateRetailPointsDocumentInvariant(input: RetailPointsDocument): RetailPointsVerdict {
  try {
    const plan = calculateSalePointsPlan({ ...input, availablePoints: input.availablePointsBefore });
    return plan.pointsEarned === wholeUnits(input.pointsEarned)
      ? { ok: true, plan }
      : { ok: false, message: '积分赠送计算与当前规则不一致' };
  } catch (error) {
    return { ok: false, message: (error instanceof Error && error.message) || '积分规则校验失败' };
  }
}
