/*
 * Defines the customer assets, the flow types that move them and the writes that are permitted,
 * and converts amounts to the units they are summed in. CUSTOMER_ASSET_SPECS underlies the rest:
 * its keys form CustomerAssetType, and integerOnly picks between whole units and cents in
 * validation and conversion. validateAssetFlowDelta judges the precision and sign of a flow, while
 * resolveCustomerAssetWriteRule tells which permission its origin needs. Neither calls the other,
 * so a flow that passes one can still fail the other.
 */
import { toCents } from '../money/amount.ts';
import { centsToUnit } from '../money/sql-amounts.ts';
import { wholeUnits } from './arithmetic.ts';

export interface CustomerAssetSpec {
  /** The asset counts whole units; the others are yuan. */
  readonly integerOnly: boolean;
  /** Flows of the asset may be written. */
  readonly active: boolean;
}

export const CUSTOMER_ASSET_SPECS = {
  stored_value: { integerOnly: false, active: true },
  stored_value_bonus: { integerOnly: false, active: false },
  points: { integerOnly: true, active: true },
  punch_card: { integerOnly: true, active: false },
  coupon: { integerOnly: true, active: false },
} as const satisfies Readonly<Record<string, CustomerAssetSpec>>;

export type CustomerAssetType = keyof typeof CUSTOMER_ASSET_SPECS;

export const POSITIVE_CUSTOMER_ASSET_FLOW_TYPES = ['grant', 'refund'] as const;
export const NEGATIVE_CUSTOMER_ASSET_FLOW_TYPES = ['redeem', 'clawback'] as const;

export type CustomerAssetFlowType =
  | (typeof POSITIVE_CUSTOMER_ASSET_FLOW_TYPES)[number]
  | (typeof NEGATIVE_CUSTOMER_ASSET_FLOW_TYPES)[number]
  | 'adjust';

/** The sign that a flow type forces on its delta; 0 allows either. */
export const CUSTOMER_ASSET_FLOW_SIGNS: ReadonlyMap<unknown, 1 | -1 | 0> = new Map<unknown, 1 | -1 | 0>([
  ...POSITIVE_CUSTOMER_ASSET_FLOW_TYPES.map((type) => [type, 1] as const),
  ...NEGATIVE_CUSTOMER_ASSET_FLOW_TYPES.map((type) => [type, -1] as const),
  ['adjust', 0],
]);

/**
 * One permitted kind of write: a flow of the asset fits when its flow type and its reference type
 * are both listed, in whatever pairing.
 */
export interface CustomerAssetWriteRule {
  readonly assetType: CustomerAssetType;
  readonly flowTypes: readonly string[];
  readonly referenceTypes: readonly string[];
  readonly permission: string;
}

export const CUSTOMER_ASSET_ALLOWED_WRITES: readonly CustomerAssetWriteRule[] = [
  writeRule('stored_value', ['redeem'], ['sales'], 'sales.create'),
  writeRule('stored_value', ['redeem'], ['sales_exchange_out'], 'sales.return'),
  writeRule('stored_value', ['refund'], ['sales_exchange_in'], 'sales.return'),
  writeRule('stored_value', ['grant'], ['manual_receipt'], 'customer.recharge'),
  writeRule('points', ['redeem', 'grant'], ['sales'], 'sales.create'),
  writeRule('points', ['refund', 'clawback'], ['sales_exchange_in'], 'sales.return'),
  writeRule('points', ['grant'], ['sales_exchange_out'], 'sales.return'),
  writeRule('points', ['adjust'], ['points_manual_adjust'], 'customer.points_adjust'),
];

/**
 * A function declaration, since the table above calls it while the module loads; a const in its
 * place wouldn't be initialised yet. The narrow flowTypes parameter makes a mistyped flow type a
 * compile error.
 */
function writeRule(
  assetType: CustomerAssetType,
  flowTypes: readonly CustomerAssetFlowType[],
  referenceTypes: readonly string[],
  permission: string,
): CustomerAssetWriteRule {
  return { assetType, flowTypes, referenceTypes, permission };
}

export function isCustomerAssetType(value: unknown): value is CustomerAssetType {
  // hasOwn keeps inherited names such as toString from passing as assets.
  return typeof value === 'string' && Object.hasOwn(CUSTOMER_ASSET_SPECS, value);
}

export function isActiveCustomerAssetType(value: unknown): value is CustomerAssetType {
  return isCustomerAssetType(value) && CUSTOMER_ASSET_SPECS[value].active;
}

export function isCustomerAssetFlowType(value: unknown): value is CustomerAssetFlowType {
  return CUSTOMER_ASSET_FLOW_SIGNS.has(value);
}

/** Describes the fault of a flow's delta, beginning with the name of the field; null when the delta is valid. */
export function validateAssetFlowDelta(assetType: string, flowType: string, delta: unknown): string | null {
  if (!isCustomerAssetType(assetType)) return 'assetType must be a valid customer asset type';
  const sign = CUSTOMER_ASSET_FLOW_SIGNS.get(flowType);
  // Tested against undefined because 0 is a valid sign, that of adjust.
  if (sign === undefined) return 'flowType must be a valid customer asset flow type';
  if (typeof delta !== 'number' || !Number.isFinite(delta)) return 'delta must be a finite number';

  const minor = toAssetMinorUnits(assetType, delta);
  if (CUSTOMER_ASSET_SPECS[assetType].integerOnly) {
    // Reads delta rather than minor, in which 1.5 points have already been cut to 1.
    if (!Number.isInteger(delta)) return `delta must be an integer for assetType ${assetType}`;
  } else if (!isWholeCents(delta, minor)) {
    return `delta must have at most 2 decimal places for assetType ${assetType}`;
  }

  // Comes after the precision check, so -0.004 yuan is reported for its decimals and not as zero.
  if (minor === 0) return 'delta must be non-zero';
  if (sign > 0 && minor < 0) return `delta must be positive for flowType ${flowType}`;
  if (sign < 0 && minor > 0) return `delta must be negative for flowType ${flowType}`;
  return null;
}

/** Lets through what binary arithmetic leaves behind a sum of cents, at any size of the amount. */
function isWholeCents(yuan: number, cents: number): boolean {
  // The allowance grows with the amount: the tiny excess of 0.1 + 0.2 falls under the fixed
  // 0.000001, while 9876543210.12 yuan is allowed about 0.0002 cents.
  return Math.abs(yuan * 100 - cents) <= Math.max(0.000001, Math.abs(cents) * Number.EPSILON);
}

export function resolveCustomerAssetWriteRule(
  assetType: unknown,
  flowType: unknown,
  referenceType: unknown,
): CustomerAssetWriteRule | null {
  if (typeof flowType !== 'string' || typeof referenceType !== 'string') return null;
  // No two rules share an asset, flow type and reference type, so the order of the table doesn't
  // matter. Null means that no rule permits the write.
  const rule = CUSTOMER_ASSET_ALLOWED_WRITES.find(
    (each) =>
      each.assetType === assetType &&
      each.flowTypes.includes(flowType) &&
      each.referenceTypes.includes(referenceType),
  );
  return rule ?? null;
}

/** Whole cents of a yuan asset, whole units of the others: every sum is taken in these. */
export function toAssetMinorUnits(assetType: CustomerAssetType, delta: number | null | undefined): number {
  return CUSTOMER_ASSET_SPECS[assetType].integerOnly ? wholeUnits(delta) : toCents(delta ?? 0);
}

/**
 * Reverses toAssetMinorUnits: 30 cents become 0.3 yuan, and 30 points stay 30.
 */
export function fromAssetMinorUnits(assetType: CustomerAssetType, minor: number): number {
  return CUSTOMER_ASSET_SPECS[assetType].integerOnly ? wholeUnits(minor) : centsToUnit(minor);
}
