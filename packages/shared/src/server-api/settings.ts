/*
 * Defines how the settings sections look on the wire and how they are read from the tenant's
 * stored settings record. A section has a schema for reading, one for updates, and a parser for
 * the server's answer. The `read...FromTenantSettings` functions take the record as `unknown` and
 * turn it into the read form. Purchase pricing is the one section stored per shop and has its own
 * merge function here. Schemas are built on one another, so a change to a base schema such as
 * `switchSchema` reaches several sections.
 */
import { z } from 'zod';
import { createApiSuccessSchema, createDataParser, limitedText, trimmedText } from '../fields/fields.ts';
import { RETAIL_TAIL_DIGITS } from '../pricing/line-pricing-plan.ts';
import { hasDuplicateSpecAxisLabels, SPEC_AXIS_LABELS_DUPLICATE_ERROR } from '../sku/spec-axis-labels.ts';
import {
  barcodeEnabledFromSettings,
  DEFAULT_PURCHASE_MARKUP_RATE_PERCENT,
  DEFAULT_PURCHASE_TAIL_DIGIT,
  hangtagCaptureEnabledFromSettings,
  newArrivalsHomeEnabledFromSettings,
  PURCHASE_PRICING_BY_SHOP_KEY,
  PURCHASE_PRICING_SETTINGS_KEY,
  packUnitEnabledFromSettings,
  SPEC_AXIS_LABEL_MAX_LENGTH,
  salesOrderOcrEnabledFromSettings,
  specAxisLabelsFromSettings,
} from '../tenant/feature-settings.ts';
import {
  effectiveRetailPointsEnabledFromSettings,
  retailMinimumSchemaVersion,
  retailPointsEverEnabledFromSettings,
  retailPointsRulesFromSettings,
  retailSettlementEnabledFromSettings,
} from '../tenant/retail-settings.ts';
import { type TenantSettings, toSettingsRecord } from '../tenant/settings-record.ts';

/**
 * The shape shared by the sections that consist of a single switch. `enabled` has no default, so
 * an update must state it.
 */
const switchSchema = z.object({ enabled: z.boolean() });
export type SwitchSettings = z.infer<typeof switchSchema>;

/**
 * Turns a check on the whole settings record into a reader with the shape of `switchSchema`. What
 * a missing or broken entry means is decided by the check passed in.
 */
function createSwitchReader(isEnabled: (settings: unknown) => boolean) {
  return (settings: unknown): SwitchSettings => ({ enabled: isEnabled(settings) });
}

/**
 * Reading and updating share one schema here, but have separate names so that callers needn't
 * change if one of them gains a field.
 */
export const hangtagCaptureSettingsDtoSchema = switchSchema;
export const updateHangtagCaptureSettingsSchema = switchSchema;
export const hangtagCaptureSettingsResponseSchema = createApiSuccessSchema(hangtagCaptureSettingsDtoSchema);
/**
 * Built from the response schema and not from the bare section, so it expects the whole answer
 * with its envelope.
 */
export const parseHangtagCaptureSettings = createDataParser(hangtagCaptureSettingsResponseSchema);
export const readHangtagCaptureSettingsFromTenantSettings = createSwitchReader(
  hangtagCaptureEnabledFromSettings,
);

export const salesOrderOcrSettingsDtoSchema = switchSchema;
export const updateSalesOrderOcrSettingsSchema = switchSchema;
export const salesOrderOcrSettingsResponseSchema = createApiSuccessSchema(salesOrderOcrSettingsDtoSchema);
export const parseSalesOrderOcrSettings = createDataParser(salesOrderOcrSettingsResponseSchema);
export const readSalesOrderOcrSettingsFromTenantSettings = createSwitchReader(
  salesOrderOcrEnabledFromSettings,
);

export const packUnitSettingsDtoSchema = switchSchema;
export const updatePackUnitSettingsSchema = switchSchema;
export const packUnitSettingsResponseSchema = createApiSuccessSchema(packUnitSettingsDtoSchema);
export const parsePackUnitSettings = createDataParser(packUnitSettingsResponseSchema);
export const readPackUnitSettingsFromTenantSettings = createSwitchReader(packUnitEnabledFromSettings);

export const newArrivalsHomeSettingsDtoSchema = switchSchema;
export const updateNewArrivalsHomeSettingsSchema = switchSchema;
export const newArrivalsHomeSettingsResponseSchema = createApiSuccessSchema(newArrivalsHomeSettingsDtoSchema);
export const parseNewArrivalsHomeSettings = createDataParser(newArrivalsHomeSettingsResponseSchema);
export const readNewArrivalsHomeSettingsFromTenantSettings = createSwitchReader(
  newArrivalsHomeEnabledFromSettings,
);

export const barcodeSettingsDtoSchema = switchSchema;
export const updateBarcodeSettingsSchema = switchSchema;
export const barcodeSettingsResponseSchema = createApiSuccessSchema(barcodeSettingsDtoSchema);
export const parseBarcodeSettings = createDataParser(barcodeSettingsResponseSchema);
export const readBarcodeSettingsFromTenantSettings = createSwitchReader(barcodeEnabledFromSettings);

/**
 * Trimming runs before the minimum length, so a label of blanks alone counts as empty and is
 * refused.
 */
const axisLabelSchema = trimmedText(SPEC_AXIS_LABEL_MAX_LENGTH).min(1);

/**
 * The comparison gets the trimmed labels: `'花色 '` and `' 花色'` count as duplicates. The error is
 * put at `size`, as an error on the object as a whole would belong to no field.
 */
export const specAxisLabelsDtoSchema = z
  .object({ color: axisLabelSchema, size: axisLabelSchema })
  .refine((labels) => !hasDuplicateSpecAxisLabels(labels), {
    path: ['size'],
    message: SPEC_AXIS_LABELS_DUPLICATE_ERROR,
  });
export const updateSpecAxisLabelsSettingsSchema = specAxisLabelsDtoSchema;
export const specAxisLabelsSettingsResponseSchema = createApiSuccessSchema(specAxisLabelsDtoSchema);
export const parseSpecAxisLabelsSettings = createDataParser(specAxisLabelsSettingsResponseSchema);
export const readSpecAxisLabelsSettingsFromTenantSettings = specAxisLabelsFromSettings;

/**
 * A missing payload becomes empty text, in updates too, so leaving it out clears the stored code.
 */
const qrPayloadSchema = limitedText(2048).default('');

/** An empty QR payload prints no code. */
export const systemPrintSettingsDtoSchema = z.object({
  salesReceiptFooterContact: limitedText(500, '销售单底部信息最多 500 个字符').default(''),
  showProductBarcode: z.boolean().default(true),
  showCumulativeDebt: z.boolean().default(true),
  showRepurchaseMark: z.boolean().default(true),
  showCustomerPhone: z.boolean().default(false),
  wechatQrPayload: qrPayloadSchema,
  paymentQrPayload: qrPayloadSchema,
});
/**
 * The type after parsing: the fields with defaults are required in it, although the input may lack
 * them.
 */
export type SystemPrintSettings = z.infer<typeof systemPrintSettingsDtoSchema>;

/** Older clients don't know the three optional switches: what they leave out stays as it is. */
export const updateSystemPrintSettingsSchema = systemPrintSettingsDtoSchema.extend({
  showCumulativeDebt: z.boolean().optional(),
  showRepurchaseMark: z.boolean().optional(),
  showCustomerPhone: z.boolean().optional(),
});
/**
 * Uses the read schema with its defaults, so an answer that lacks a newer switch still parses:
 * `showRepurchaseMark` becomes true and `showCustomerPhone` false.
 */
export const systemPrintSettingsResponseSchema = createApiSuccessSchema(systemPrintSettingsDtoSchema);
export const parseSystemPrintSettings = createDataParser(systemPrintSettingsResponseSchema);

/**
 * A percentage from 0 to 1000, both included; fractions such as 12.5 are allowed.
 */
const markupRatePercentSchema = z.number().min(0).max(1000);
/**
 * Given a list, `z.literal` accepts each value in it and nothing else.
 */
export const purchasePricingTailDigitSchema = z.literal(RETAIL_TAIL_DIGITS);

/**
 * The form stored for a shop. Since both fields have defaults, parsing `{}` yields the complete
 * default config, which the reader below uses as its fallback.
 */
export const purchasePricingConfigSchema = z.object({
  markupRatePercent: markupRatePercentSchema.default(DEFAULT_PURCHASE_MARKUP_RATE_PERCENT),
  tailDigit: purchasePricingTailDigitSchema.default(DEFAULT_PURCHASE_TAIL_DIGIT),
});
export type PurchasePricingConfig = z.infer<typeof purchasePricingConfigSchema>;

/**
 * `configured` is worked out on reading and isn't part of what is stored.
 */
export const purchasePricingSettingsDtoSchema = purchasePricingConfigSchema.extend({
  configured: z.boolean(),
});
export type PurchasePricingSettings = z.infer<typeof purchasePricingSettingsDtoSchema>;

/**
 * Without defaults, unlike the stored form: an update replaces the shop's whole entry, so a field
 * left out would otherwise reset the saved one unnoticed.
 */
export const updatePurchasePricingSettingsSchema = z.object({
  markupRatePercent: markupRatePercentSchema,
  tailDigit: purchasePricingTailDigitSchema,
});
export const purchasePricingSettingsResponseSchema = createApiSuccessSchema(purchasePricingSettingsDtoSchema);
export const parsePurchasePricingSettings = createDataParser(purchasePricingSettingsResponseSchema);

/**
 * Picks the two fields by name, which leaves `configured` behind and gives a config fit for the
 * merge below.
 */
export function purchasePricingConfigFromDto({
  markupRatePercent,
  tailDigit,
}: PurchasePricingSettings): PurchasePricingConfig {
  return { markupRatePercent, tailDigit };
}

export function readPurchasePricingFromTenantSettings(
  settings: unknown,
  shopId: string,
): PurchasePricingSettings {
  const { byShop } = purchasePricingOf(settings);
  // The own-key check keeps a shop id like `constructor` from finding an inherited member. A shop
  // without an entry gives null, which fails to parse and so counts as not configured.
  const stored = purchasePricingConfigSchema.safeParse(Object.hasOwn(byShop, shopId) ? byShop[shopId] : null);
  // A failed parse has no `data`, so both defaults apply together: `{ markupRatePercent: 80,
  // tailDigit: 7 }` reads as 50 and null, not as 80 and null.
  return { ...(stored.data ?? purchasePricingConfigSchema.parse({})), configured: stored.success };
}

/**
 * Returns a new record and leaves `settings` unchanged. Each level is spread before its one key is
 * set, which keeps other sections, unknown keys beside `byShop`, and the entries of other shops.
 * The computed `[shopId]` also makes `__proto__` an ordinary own key.
 */
export function mergePurchasePricingIntoTenantSettings(
  settings: unknown,
  shopId: string,
  config: PurchasePricingConfig,
): TenantSettings {
  const { pricing, byShop } = purchasePricingOf(settings);
  return {
    ...toSettingsRecord(settings),
    [PURCHASE_PRICING_SETTINGS_KEY]: {
      ...pricing,
      [PURCHASE_PRICING_BY_SHOP_KEY]: { ...byShop, [shopId]: config },
    },
  };
}

/**
 * Opens both levels as records even where the settings or the pricing entry are missing, so
 * reading and merging need no checks of their own.
 */
function purchasePricingOf(settings: unknown) {
  const pricing = toSettingsRecord(toSettingsRecord(settings)[PURCHASE_PRICING_SETTINGS_KEY]);
  return { pricing, byShop: toSettingsRecord(pricing[PURCHASE_PRICING_BY_SHOP_KEY]) };
}

export const retailSettlementSettingsDtoSchema = z.object({ enabled: z.boolean(), everEnabled: z.boolean() });
export type RetailSettlementSettings = z.infer<typeof retailSettlementSettingsDtoSchema>;
/**
 * An update carries the switch alone; `everEnabled` can't be set by a client, as it is derived
 * from the record.
 */
export const updateRetailSettlementSettingsSchema = switchSchema;
export const retailSettlementSettingsResponseSchema = createApiSuccessSchema(
  retailSettlementSettingsDtoSchema,
);
export const parseRetailSettlementSettings = createDataParser(retailSettlementSettingsResponseSchema);

export function readRetailSettlementSettingsFromTenantSettings(settings: unknown): RetailSettlementSettings {
  const enabled = retailSettlementEnabledFromSettings(settings);
  // Settlement that is off now still counts as once enabled if a minimum schema version was
  // recorded: a version of 5 gives `enabled` false and `everEnabled` true.
  return { enabled, everEnabled: enabled || retailMinimumSchemaVersion(settings) > 0 };
}

/**
 * Whole numbers from 1, so no rule can be zero or a fraction.
 */
const pointsRuleSchema = z.int().min(1).max(100_000);

/**
 * The share payable with points ends at 99 percent; 100 is refused.
 */
export const retailPointsRulesSchema = z.object({
  earnYuan: pointsRuleSchema,
  earnPoints: pointsRuleSchema,
  redeemPoints: z.int().min(1).max(1_000_000),
  redeemYuan: pointsRuleSchema,
  maxRedeemPercent: z.int().min(1).max(99),
});

/**
 * Three steps build on each other: the rules, the update that adds `enabled`, and the read form
 * that adds `everEnabled`. A rule added to the first shows up in all of them, and updates must
 * then send it.
 */
export const updateRetailPointsSettingsSchema = retailPointsRulesSchema.extend({ enabled: z.boolean() });
export const retailPointsSettingsDtoSchema = updateRetailPointsSettingsSchema.extend({
  everEnabled: z.boolean(),
});
export type RetailPointsSettings = z.infer<typeof retailPointsSettingsDtoSchema>;
export const retailPointsSettingsResponseSchema = createApiSuccessSchema(retailPointsSettingsDtoSchema);
export const parseRetailPointsSettings = createDataParser(retailPointsSettingsResponseSchema);

/**
 * `enabled` is the effective state and not the stored switch: with points on but settlement off it
 * is false, while the rules are still returned. Both flags come after the spread, so they'd win
 * over fields of the same name.
 */
export function readRetailPointsSettingsFromTenantSettings(settings: unknown): RetailPointsSettings {
  return {
    ...retailPointsRulesFromSettings(settings),
    enabled: effectiveRetailPointsEnabledFromSettings(settings),
    everEnabled: retailPointsEverEnabledFromSettings(settings),
  };
}
