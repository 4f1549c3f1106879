/*
 * Reads a tenant's feature settings from a value of unknown shape and supplies a default where a
 * stored value is missing or unusable. On/off features go through readFlag; the two capture
 * features have an extra resolving step, because the settings may hold both as on.
 * mergeCaptureFeatureToggle is the writing side and returns a new settings object without storing
 * it. The keys and defaults are exported, so other code can use the same names.
 */
import {
  DEFAULT_SPEC_AXIS_LABELS,
  hasDuplicateSpecAxisLabels,
  type SpecAxisLabels,
} from '../sku/spec-axis-labels.ts';
import { type TenantSettings, toSettingsRecord } from './settings-record.ts';

/**
 * The settings keys are the property names in stored settings: renaming one would make existing
 * values invisible and bring back the default.
 */
export const SPEC_AXIS_LABELS_SETTINGS_KEY = 'specAxisLabels';
/**
 * Inclusive, and counted after trimming.
 */
export const SPEC_AXIS_LABEL_MAX_LENGTH = 12;

export const PURCHASE_PRICING_SETTINGS_KEY = 'purchasePricing';
/** Within the purchase pricing: each shop's own, by shop id. */
export const PURCHASE_PRICING_BY_SHOP_KEY = 'byShop';
export const DEFAULT_PURCHASE_MARKUP_RATE_PERCENT = 50;
export const DEFAULT_PURCHASE_TAIL_DIGIT = null;

export const SALES_ORDER_OCR_ENABLED_SETTINGS_KEY = 'salesOrderOcrEnabled';
/**
 * Together with the default below this means that empty settings have hangtag capture on and sales
 * order OCR off.
 */
export const DEFAULT_SALES_ORDER_OCR_ENABLED = false;

export const HANGTAG_CAPTURE_ENABLED_SETTINGS_KEY = 'hangtagCaptureEnabled';
export const DEFAULT_HANGTAG_CAPTURE_ENABLED = true;

export const PACK_UNIT_ENABLED_SETTINGS_KEY = 'packUnitEnabled';
export const DEFAULT_PACK_UNIT_ENABLED = false;
export const PACK_CONVERSION_DELETE_BLOCKED_MESSAGE =
  '该商品当前按盒计价，请先在建档页切换为「按个」并保存后再删除换算';

export const NEW_ARRIVALS_HOME_ENABLED_SETTINGS_KEY = 'newArrivalsHomeEnabled';
export const DEFAULT_NEW_ARRIVALS_HOME_ENABLED = false;

export const BARCODE_ENABLED_SETTINGS_KEY = 'barcodeEnabled';
export const DEFAULT_BARCODE_ENABLED = true;

export const AI_ASSISTANT_ENABLED_SETTINGS_KEY = 'aiAssistantEnabled';
export const AI_KPI_CARD_FOOTNOTE = 'AI 估算，以经营看板为准';

export const VOICE_CLOUD_ASR_ENABLED_SETTINGS_KEY = 'voiceCloudAsrEnabled';

/** Both features read a photo; at most one of them is on. */
export interface CaptureFeatureFlags {
  readonly hangtagCaptureEnabled: boolean;
  readonly salesOrderOcrEnabled: boolean;
}

export type CaptureFeature = 'salesOrderOcr' | 'hangtagCapture';

/** A valid label is never combined with a default one. */
export function specAxisLabelsFromSettings(settings: unknown): SpecAxisLabels {
  // Both levels are converted, since neither the settings nor the value under the key has a known
  // type.
  const { color, size } = toSettingsRecord(toSettingsRecord(settings)[SPEC_AXIS_LABELS_SETTINGS_KEY]);
  // One bad label discards both, so a valid color with a blank size gives the two defaults.
  if (!isValidLabel(color) || !isValidLabel(size)) return DEFAULT_SPEC_AXIS_LABELS;
  const labels = { color: color.trim(), size: size.trim() };
  // Compared after trimming, so labels that differ merely in surrounding blanks count as the same.
  return hasDuplicateSpecAxisLabels(labels) ? DEFAULT_SPEC_AXIS_LABELS : labels;
}

function isValidLabel(value: unknown): value is string {
  if (typeof value !== 'string') return false;
  // Measuring the trimmed text rejects a label of blanks alone and lets a 12-character label pass
  // despite blanks around it.
  const { length } = value.trim();
  return length >= 1 && length <= SPEC_AXIS_LABEL_MAX_LENGTH;
}

export function resolveCaptureFeatureFlags(settings: unknown): CaptureFeatureFlags {
  const salesOrderOcrEnabled = readFlag(
    settings,
    SALES_ORDER_OCR_ENABLED_SETTINGS_KEY,
    DEFAULT_SALES_ORDER_OCR_ENABLED,
  );
  // Sales order OCR takes precedence: if both are stored as true, hangtag capture is reported as
  // off. Its default of true applies only while OCR is off.
  const hangtagCaptureEnabled =
    !salesOrderOcrEnabled &&
    readFlag(settings, HANGTAG_CAPTURE_ENABLED_SETTINGS_KEY, DEFAULT_HANGTAG_CAPTURE_ENABLED);
  return { hangtagCaptureEnabled, salesOrderOcrEnabled };
}

export function salesOrderOcrEnabledFromSettings(settings: unknown): boolean {
  // Goes through the resolver, as its counterpart below does, so that both answers come from the
  // same rule and can't both be true.
  return resolveCaptureFeatureFlags(settings).salesOrderOcrEnabled;
}

export function hangtagCaptureEnabledFromSettings(settings: unknown): boolean {
  return resolveCaptureFeatureFlags(settings).hangtagCaptureEnabled;
}

/** Switching one on switches the other off; switching one off leaves the other as it is stored. */
export function mergeCaptureFeatureToggle(
  settings: unknown,
  target: CaptureFeature,
  enabled: boolean,
): TenantSettings {
  // The spreads below copy this record, so other settings are carried over and the one passed in
  // isn't changed.
  const record = toSettingsRecord(settings);
  const salesOrderOcr = SALES_ORDER_OCR_ENABLED_SETTINGS_KEY;
  const hangtagCapture = HANGTAG_CAPTURE_ENABLED_SETTINGS_KEY;
  const [switched, other] =
    target === 'salesOrderOcr' ? [salesOrderOcr, hangtagCapture] : [hangtagCapture, salesOrderOcr];
  // Switching hangtag capture on stores true for it and false for OCR. Switching OCR off stores
  // one false; if nothing is stored for hangtag capture, its default then turns it on, whereas a
  // false stored by an earlier switch keeps it off.
  return enabled ? { ...record, [switched]: true, [other]: false } : { ...record, [switched]: false };
}

export function packUnitEnabledFromSettings(settings: unknown): boolean {
  return readFlag(settings, PACK_UNIT_ENABLED_SETTINGS_KEY, DEFAULT_PACK_UNIT_ENABLED);
}

export function newArrivalsHomeEnabledFromSettings(settings: unknown): boolean {
  return readFlag(settings, NEW_ARRIVALS_HOME_ENABLED_SETTINGS_KEY, DEFAULT_NEW_ARRIVALS_HOME_ENABLED);
}

export function barcodeEnabledFromSettings(settings: unknown): boolean {
  return readFlag(settings, BARCODE_ENABLED_SETTINGS_KEY, DEFAULT_BARCODE_ENABLED);
}

export function aiAssistantEnabledFromSettings(settings: unknown): boolean {
  return readFlag(settings, AI_ASSISTANT_ENABLED_SETTINGS_KEY, false);
}

export function voiceCloudAsrEnabledFromSettings(settings: unknown): boolean {
  return readFlag(settings, VOICE_CLOUD_ASR_ENABLED_SETTINGS_KEY, false);
}

function readFlag(settings: unknown, key: string, byDefault: boolean): boolean {
  const stored = toSettingsRecord(settings)[key];
  // Only real booleans count: the text "true" or the number 1 gives the default. Testing the type,
  // not the truth of the value, keeps a stored false for features that are on by default, such as
  // barcodes.
  return typeof stored === 'boolean' ? stored : byDefault;
}

export function assertCanDeleteProductUnitConversion(isPackPrice: boolean | null | undefined): void {
  // Null and undefined pass like false, so a product with no known pack pricing doesn't block the
  // deletion.
  if (isPackPrice) throw new Error(PACK_CONVERSION_DELETE_BLOCKED_MESSAGE);
}
