/*
 * Checks, reads and merges two tenant settings: the base unit with its presets, and the measure
 * dimensions in use. Readers accept settings of unknown form and fall back to defaults. The merge
 * functions return a new settings record with the other keys kept, and leave storing it to the
 * caller. What a merge writes under a key is what the matching reader later looks up there.
 */
import { z } from 'zod';
import { createApiSuccessSchema, createDataParser } from '../fields/fields.ts';
import { type TenantSettings, toSettingsRecord } from '../tenant/settings-record.ts';
import {
  BASE_UNIT_SETTINGS_KEY,
  type BaseUnitValidation,
  DEFAULT_BASE_UNIT,
  DEFAULT_BASE_UNIT_PRESETS,
  MAX_BASE_UNIT_PRESETS,
  normalizeBaseUnitPresets,
  validateBaseUnitName,
  validateCustomBaseUnitName,
} from '../units/base-units.ts';
import {
  isContinuousUnitId,
  MEASURE_DIMENSIONS,
  type MeasureDimension,
  resolveContinuousUnitInput,
} from '../units/measure-units.ts';

export const MEASURE_SETTINGS_KEY = 'measureDimensions';

/**
 * Turns a unit validator into a zod schema. A valid name is replaced by the validator's own value,
 * so the parsed text may differ from the input; a failure carries the validator's message.
 */
function createUnitNameSchema(validate: (name: string) => BaseUnitValidation) {
  return z.string().check((name) => {
    const validation = validate(name.value);
    if (validation.ok) name.value = validation.value;
    else name.issues.push({ code: 'custom', message: validation.error, input: name.value, continue: true });
  });
}

const baseUnitNameSchema = createUnitNameSchema(validateBaseUnitName);
/**
 * For names sent in by a user. Stored settings and replies go through the other validator.
 */
const customBaseUnitNameSchema = createUnitNameSchema(validateCustomBaseUnitName);

export const baseUnitSettingsDtoSchema = z.object({
  defaultUnit: baseUnitNameSchema,
  presets: z.array(baseUnitNameSchema).min(1).max(MAX_BASE_UNIT_PRESETS),
  /** The tenant has made a choice of its own. */
  isConfigured: z.boolean(),
});
export type BaseUnitSettingsDto = z.infer<typeof baseUnitSettingsDtoSchema>;

/**
 * The presets are copied, so this object does not share its list with the constant.
 */
export const DEFAULT_BASE_UNIT_SETTINGS: BaseUnitSettingsDto = {
  defaultUnit: DEFAULT_BASE_UNIT,
  presets: [...DEFAULT_BASE_UNIT_PRESETS],
  isConfigured: false,
};

/**
 * Strict, so a reset with further keys does not match. If those keys form a valid choice, the
 * union takes the body as that choice and drops the reset key.
 */
const baseUnitResetSchema = z.strictObject({ reset: z.literal(true) });

const baseUnitChoiceSchema = z.object({
  defaultUnit: customBaseUnitNameSchema,
  presets: z
    .array(customBaseUnitNameSchema)
    .refine(({ length }) => length <= MAX_BASE_UNIT_PRESETS, `预设单位最多可填 ${MAX_BASE_UNIT_PRESETS} 项`)
    .optional(),
});

/**
 * Runs after the checks, so the presets are normalized around a default unit that is already
 * valid.
 */
function completeChoice({ defaultUnit, presets }: z.infer<typeof baseUnitChoiceSchema>) {
  return { defaultUnit, presets: normalizeBaseUnitPresets(defaultUnit, presets) };
}

export const saveBaseUnitSettingsBodySchema = baseUnitChoiceSchema.transform(completeChoice);

// In a union, a transform or the `max` of a list would turn the sentences for the user into "matches neither form".
export const updateBaseUnitSettingsBodySchema = z
  .union([baseUnitResetSchema, baseUnitChoiceSchema])
  .transform((body) => ('reset' in body ? body : completeChoice(body)));

export const baseUnitSettingsResponseSchema = createApiSuccessSchema(baseUnitSettingsDtoSchema);
export const parseBaseUnitSettings = createDataParser(baseUnitSettingsResponseSchema);

/**
 * isConfigured is not read from storage: it is true exactly when a valid default unit is found
 * there.
 */
export function readBaseUnitSettingsFromTenantSettings(settings: unknown): BaseUnitSettingsDto {
  const stored = toSettingsRecord(toSettingsRecord(settings)[BASE_UNIT_SETTINGS_KEY]);
  const unit = validateBaseUnitName(stored.defaultUnit);
  // Hands out the shared constant itself, so callers must not change the result.
  if (!unit.ok) return DEFAULT_BASE_UNIT_SETTINGS;
  const presets = Array.isArray(stored.presets) ? stored.presets : undefined;
  return {
    defaultUnit: unit.value,
    presets: normalizeBaseUnitPresets(unit.value, presets),
    isConfigured: true,
  };
}

/**
 * Throws on an invalid body before anything is merged.
 */
export function mergeBaseUnitSettingsIntoTenantSettings(settings: unknown, body: unknown): TenantSettings {
  const update = updateBaseUnitSettingsBodySchema.parse(body);
  // Takes the old entry out without touching the given settings.
  const { [BASE_UNIT_SETTINGS_KEY]: _, ...others } = toSettingsRecord(settings);
  // A reset leaves the key out, so the next read yields the defaults with isConfigured false.
  return 'reset' in update ? others : { ...others, [BASE_UNIT_SETTINGS_KEY]: update };
}

/**
 * Duplicates are dropped while parsing, first occurrence kept: ['weight', 'weight'] becomes
 * ['weight'].
 */
export const measureSettingsSchema = z.object({
  enabledDimensions: z.array(z.enum(MEASURE_DIMENSIONS)).overwrite((dimensions) => [...new Set(dimensions)]),
});
export type MeasureSettings = z.infer<typeof measureSettingsSchema>;

export const DEFAULT_MEASURE_SETTINGS: MeasureSettings = { enabledDimensions: [] };

export const parseMeasureSettings = createDataParser(createApiSuccessSchema(measureSettingsSchema));

/** The stored texts, those of dimensions that only a later version knows among them. */
export function readRawMeasureDimensionsFromTenantSettings(settings: unknown): string[] {
  const { enabledDimensions } = toSettingsRecord(toSettingsRecord(settings)[MEASURE_SETTINGS_KEY]);
  if (!Array.isArray(enabledDimensions)) return [];
  // Entries that are not texts are skipped, and the stored order is kept.
  return [...new Set(enabledDimensions.filter((dimension) => typeof dimension === 'string'))];
}

/**
 * Narrows the stored texts to dimensions known here; the others stay in storage.
 */
export function readMeasureSettingsFromTenantSettings(settings: unknown): MeasureSettings {
  return {
    enabledDimensions: readRawMeasureDimensionsFromTenantSettings(settings).filter(isMeasureDimension),
  };
}

export function mergeMeasureSettingsIntoTenantSettings(
  settings: unknown,
  { enabledDimensions }: MeasureSettings,
): TenantSettings {
  // Carried over because the caller's choice cannot mention them; without this, saving would erase
  // them. With ['weight', 'x'] stored and nothing chosen, ['x'] remains.
  const unknownDimensions = readRawMeasureDimensionsFromTenantSettings(settings).filter(
    (dimension) => !isMeasureDimension(dimension),
  );
  return {
    ...toSettingsRecord(settings),
    [MEASURE_SETTINGS_KEY]: { enabledDimensions: [...new Set(enabledDimensions), ...unknownDimensions] },
  };
}

function isMeasureDimension(text: string): text is MeasureDimension {
  return MEASURE_DIMENSIONS.some((dimension) => dimension === text);
}

export function hasAnyMeasureDimensionEnabled({ enabledDimensions }: MeasureSettings): boolean {
  return enabledDimensions.length > 0;
}

export function isMeasureDimensionEnabled(
  { enabledDimensions }: MeasureSettings,
  dimension: MeasureDimension,
): boolean {
  return enabledDimensions.includes(dimension);
}

/**
 * Takes any value as unitId: one that is not a continuous unit id gives false before it is
 * resolved. A unit whose dimension is switched off does not resolve and gives false too.
 */
export function isMeasureUnitEnabled({ enabledDimensions }: MeasureSettings, unitId: unknown): boolean {
  return isContinuousUnitId(unitId) && resolveContinuousUnitInput(unitId, enabledDimensions) !== undefined;
}
