/*
 * Reads a tenant's retail switches, points rules and client schema floor out of settings of
 * unknown shape. The input goes through toSettingsRecord first, so undefined or a number reads as
 * an empty record and gives off, 0 or the defaults instead of an error. The points readers go one
 * level deeper, through pointsRecord. The effective readers combine stored values: points also
 * need settlement, and the floor rises once retail is or was in use.
 */
import { CUSTOMER_ASSET_LEDGER_SCHEMA_VERSION } from './schema-versions.ts';
import { toSettingsRecord } from './settings-record.ts';

export const RETAIL_SETTLEMENT_SETTINGS_KEY = 'retailSettlementEnabled';
export const RETAIL_MIN_SCHEMA_SETTINGS_KEY = 'retailMinSchemaVersion';
export const RETAIL_POINTS_SETTINGS_KEY = 'retailPoints';

/** All whole numbers. */
export interface RetailPointsRules {
  /** Yuan of a sale's final amount for each `earnPoints`. */
  readonly earnYuan: number;
  readonly earnPoints: number;
  /** Points that together pay `redeemYuan`. */
  readonly redeemPoints: number;
  readonly redeemYuan: number;
  /** The largest share of a sale that points may pay. */
  readonly maxRedeemPercent: number;
}

export const DEFAULT_RETAIL_POINTS_RULES: RetailPointsRules = {
  earnYuan: 1,
  earnPoints: 1,
  redeemPoints: 100,
  redeemYuan: 1,
  maxRedeemPercent: 20,
};

export function retailSettlementEnabledFromSettings(settings: unknown): boolean {
  // The comparison is strict, so a stored 'true' or 1 leaves settlement off.
  return toSettingsRecord(settings)[RETAIL_SETTLEMENT_SETTINGS_KEY] === true;
}

/** The stored schema floor; 0 or less is none. */
export function retailMinimumSchemaVersion(settings: unknown): number {
  const stored = toSettingsRecord(settings)[RETAIL_MIN_SCHEMA_SETTINGS_KEY];
  // A fraction such as 26.5 or the text '30' gives 0, but -3 comes back as it is, so callers test
  // for more than 0.
  return isWholeNumber(stored) ? stored : 0;
}

export function retailPointsEnabledFromSettings(settings: unknown): boolean {
  return pointsRecord(settings).enabled === true;
}

export function retailPointsEverEnabledFromSettings(settings: unknown): boolean {
  // A switch that is on now counts too, even where everEnabled was not stored.
  return pointsRecord(settings).everEnabled === true || retailPointsEnabledFromSettings(settings);
}

/** Points count only while retail settlement is on. */
export function effectiveRetailPointsEnabledFromSettings(settings: unknown): boolean {
  return retailSettlementEnabledFromSettings(settings) && retailPointsEnabledFromSettings(settings);
}

/** A tenant that uses or has used retail needs clients that know the customer asset ledger. */
export function effectiveRetailMinimumSchemaVersion(settings: unknown): number {
  const stored = retailMinimumSchemaVersion(settings);
  const usesRetail =
    stored > 0 ||
    retailSettlementEnabledFromSettings(settings) ||
    retailPointsEverEnabledFromSettings(settings);
  // The stored floor can raise the demand but not lower it: 26 gives 27, and 30 stays 30.
  return usesRetail ? Math.max(stored, CUSTOMER_ASSET_LEDGER_SCHEMA_VERSION) : 0;
}

export function retailPointsRulesFromSettings(settings: unknown): RetailPointsRules {
  const stored = pointsRecord(settings);
  const defaults = DEFAULT_RETAIL_POINTS_RULES;
  // A bad field falls back alone, and the result is a new object, so callers do not get hold of
  // the shared defaults.
  return {
    earnYuan: readPositiveInt(stored.earnYuan, defaults.earnYuan),
    earnPoints: readPositiveInt(stored.earnPoints, defaults.earnPoints),
    redeemPoints: readPositiveInt(stored.redeemPoints, defaults.redeemPoints),
    redeemYuan: readPositiveInt(stored.redeemYuan, defaults.redeemYuan),
    maxRedeemPercent: readMaxRedeemPercent(stored.maxRedeemPercent),
  };
}

function pointsRecord(settings: unknown) {
  return toSettingsRecord(toSettingsRecord(settings)[RETAIL_POINTS_SETTINGS_KEY]);
}

function readPositiveInt(value: unknown, fallback: number): number {
  return isWholeNumber(value) && value >= 1 ? value : fallback;
}

function readMaxRedeemPercent(value: unknown): number {
  const percent = readPositiveInt(value, DEFAULT_RETAIL_POINTS_RULES.maxRedeemPercent);
  // A share of 100 or more goes back to the default 20 rather than being cut to 99.
  return percent <= 99 ? percent : DEFAULT_RETAIL_POINTS_RULES.maxRedeemPercent;
}

function isWholeNumber(value: unknown): value is number {
  return Number.isInteger(value);
}
