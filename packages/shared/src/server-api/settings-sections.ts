/*
 * Describes the tenant settings section by section and builds from that the schemas for reading
 * and patching them. The object of all settings fixes the section names; the registry pairs each
 * name with a read schema and a patch schema, and `defineSection` wraps both together with the
 * name. The wrapped forms make up two unions told apart by `section`: one for the input of a
 * patch, one for its answer. The answer to a get reuses the latter, or holds all settings at once.
 */
import { z } from 'zod';
import { newArrivalsTenantSettingsSchema, updateNewArrivalsTenantSettingsSchema } from './new-arrivals.ts';
import {
  barcodeSettingsDtoSchema,
  hangtagCaptureSettingsDtoSchema,
  newArrivalsHomeSettingsDtoSchema,
  packUnitSettingsDtoSchema,
  purchasePricingSettingsDtoSchema,
  retailPointsSettingsDtoSchema,
  retailSettlementSettingsDtoSchema,
  salesOrderOcrSettingsDtoSchema,
  specAxisLabelsDtoSchema,
  systemPrintSettingsDtoSchema,
  updateBarcodeSettingsSchema,
  updateHangtagCaptureSettingsSchema,
  updateNewArrivalsHomeSettingsSchema,
  updatePackUnitSettingsSchema,
  updatePurchasePricingSettingsSchema,
  updateRetailPointsSettingsSchema,
  updateRetailSettlementSettingsSchema,
  updateSalesOrderOcrSettingsSchema,
  updateSpecAxisLabelsSettingsSchema,
  updateSystemPrintSettingsSchema,
} from './settings.ts';
import {
  baseUnitSettingsDtoSchema,
  measureSettingsSchema,
  updateBaseUnitSettingsBodySchema,
} from './unit-settings.ts';

/** The optional sections may be missing from the answer of a server that doesn't offer their features. */
export const allTenantSettingsDtoSchema = z.object({
  print: systemPrintSettingsDtoSchema,
  'hangtag-capture': hangtagCaptureSettingsDtoSchema.optional(),
  'sales-order-ocr': salesOrderOcrSettingsDtoSchema.optional(),
  barcode: barcodeSettingsDtoSchema,
  'retail-settlement': retailSettlementSettingsDtoSchema,
  'retail-points': retailPointsSettingsDtoSchema,
  'pack-unit': packUnitSettingsDtoSchema,
  'new-arrivals-home': newArrivalsHomeSettingsDtoSchema.optional(),
  'new-arrivals': newArrivalsTenantSettingsSchema.optional(),
  measure: measureSettingsSchema,
  'spec-axis-labels': specAxisLabelsDtoSchema,
  'base-unit': baseUnitSettingsDtoSchema,
  'purchase-pricing': purchasePricingSettingsDtoSchema,
});
export type AllTenantSettings = z.infer<typeof allTenantSettingsDtoSchema>;

/**
 * Taken from the keys of the object above, so a new section there becomes a valid name here.
 * Sections that are optional in the object count as names too.
 */
export const settingsSectionSchema = allTenantSettingsDtoSchema.keyof();
export type SettingsSection = z.infer<typeof settingsSectionSchema>;

/**
 * Builds the four schemas of one section. The `const` type parameter keeps `name` as its literal
 * type, without which the unions below couldn't be narrowed by `section`. The compiler doesn't
 * compare `name` with the key it is registered under, so the two must be kept equal by hand.
 */
function defineSection<
  const Section extends SettingsSection,
  Read extends z.ZodType,
  Patch extends z.ZodType,
>(name: Section, readSchema: Read, patchSchema: Patch) {
  // Shared by the value and the change, so both carry the same tag: for `barcode` a value is `{
  // section: 'barcode', value: { enabled: true } }` and a change is `{ section: 'barcode', patch:
  // { enabled: true } }`.
  const section = z.literal(name);
  return {
    readSchema,
    patchSchema,
    valueSchema: z.object({ section, value: readSchema }),
    changeSchema: z.object({ section, patch: patchSchema }),
  };
}

/** How each section is read, and what may be changed of it. */
export const SETTINGS_SECTION_REGISTRY = {
  print: defineSection('print', systemPrintSettingsDtoSchema, updateSystemPrintSettingsSchema),
  'hangtag-capture': defineSection(
    'hangtag-capture',
    hangtagCaptureSettingsDtoSchema,
    updateHangtagCaptureSettingsSchema,
  ),
  'sales-order-ocr': defineSection(
    'sales-order-ocr',
    salesOrderOcrSettingsDtoSchema,
    updateSalesOrderOcrSettingsSchema,
  ),
  barcode: defineSection('barcode', barcodeSettingsDtoSchema, updateBarcodeSettingsSchema),
  'retail-settlement': defineSection(
    'retail-settlement',
    retailSettlementSettingsDtoSchema,
    updateRetailSettlementSettingsSchema,
  ),
  'retail-points': defineSection(
    'retail-points',
    retailPointsSettingsDtoSchema,
    updateRetailPointsSettingsSchema,
  ),
  'pack-unit': defineSection('pack-unit', packUnitSettingsDtoSchema, updatePackUnitSettingsSchema),
  'new-arrivals-home': defineSection(
    'new-arrivals-home',
    newArrivalsHomeSettingsDtoSchema,
    updateNewArrivalsHomeSettingsSchema,
  ),
  'new-arrivals': defineSection(
    'new-arrivals',
    newArrivalsTenantSettingsSchema,
    updateNewArrivalsTenantSettingsSchema,
  ),
  measure: defineSection('measure', measureSettingsSchema, measureSettingsSchema),
  'spec-axis-labels': defineSection(
    'spec-axis-labels',
    specAxisLabelsDtoSchema,
    updateSpecAxisLabelsSettingsSchema,
  ),
  'base-unit': defineSection('base-unit', baseUnitSettingsDtoSchema, updateBaseUnitSettingsBodySchema),
  'purchase-pricing': defineSection(
    'purchase-pricing',
    purchasePricingSettingsDtoSchema,
    updatePurchasePricingSettingsSchema,
  ),
} satisfies { readonly [Section in SettingsSection]: object };

/**
 * The value after parsing, so fields with a default are present.
 */
export type SettingsValue<Section extends SettingsSection> = z.output<
  (typeof SETTINGS_SECTION_REGISTRY)[Section]['readSchema']
>;
/**
 * The patch as a caller may write it, before parsing: fields with a default can be left out. For
 * `print` that makes `{}` a valid patch, but parsing it sets the texts to their empty default.
 */
export type SettingsPatch<Section extends SettingsSection> = z.input<
  (typeof SETTINGS_SECTION_REGISTRY)[Section]['patchSchema']
>;

/**
 * A short name for the two lists below. The `satisfies` check on the registry demands an entry for
 * each section and keeps the exact schema types, which plain annotation would widen to `object`.
 */
const sections = SETTINGS_SECTION_REGISTRY;

/**
 * Picks the schema by `section` and checks `patch` against that one alone, so errors concern only
 * the section meant. The members are written out by hand: a new section must be added here and in
 * the output union as well, since the check on the registry doesn't reach these lists.
 */
export const settingsPatchInputSchema = z.discriminatedUnion('section', [
  sections.print.changeSchema,
  sections['hangtag-capture'].changeSchema,
  sections['sales-order-ocr'].changeSchema,
  sections.barcode.changeSchema,
  sections['retail-settlement'].changeSchema,
  sections['retail-points'].changeSchema,
  sections['pack-unit'].changeSchema,
  sections['new-arrivals-home'].changeSchema,
  sections['new-arrivals'].changeSchema,
  sections.measure.changeSchema,
  sections['spec-axis-labels'].changeSchema,
  sections['base-unit'].changeSchema,
  sections['purchase-pricing'].changeSchema,
]);

/** One settings section with its value. */
export const settingsPatchOutputSchema = z.discriminatedUnion('section', [
  sections.print.valueSchema,
  sections['hangtag-capture'].valueSchema,
  sections['sales-order-ocr'].valueSchema,
  sections.barcode.valueSchema,
  sections['retail-settlement'].valueSchema,
  sections['retail-points'].valueSchema,
  sections['pack-unit'].valueSchema,
  sections['new-arrivals-home'].valueSchema,
  sections['new-arrivals'].valueSchema,
  sections.measure.valueSchema,
  sections['spec-axis-labels'].valueSchema,
  sections['base-unit'].valueSchema,
  sections['purchase-pricing'].valueSchema,
]);

/**
 * Leaving out `section` is allowed; an unknown name is refused.
 */
export const settingsGetInputSchema = z.object({ section: settingsSectionSchema.optional() });
/**
 * The two forms differ by their keys: `section` with `value` for a single section, `settings` for
 * all of them. The union tries them in this order and takes the first that fits.
 */
export const settingsGetOutputSchema = z.union([
  settingsPatchOutputSchema,
  z.object({ settings: allTenantSettingsDtoSchema }),
]);
