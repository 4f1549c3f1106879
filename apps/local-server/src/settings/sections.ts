/*
 * Knows for each section how to read it from the settings of a tenant and how to merge a patch
 * into them. Both directions sit side by side in one table, and the exported functions only look
 * up the section and pass the call on. Merging returns a new settings object and saves nothing;
 * that is left to the caller. The two retail sections also leave a lasting mark, which outlives
 * switching them off.
 */
import {
  type AllTenantSettings,
  mergeBaseUnitSettingsIntoTenantSettings,
  mergeMeasureSettingsIntoTenantSettings,
  mergePurchasePricingIntoTenantSettings,
  readBarcodeSettingsFromTenantSettings,
  readBaseUnitSettingsFromTenantSettings,
  readHangtagCaptureSettingsFromTenantSettings,
  readMeasureSettingsFromTenantSettings,
  readNewArrivalsHomeSettingsFromTenantSettings,
  readPackUnitSettingsFromTenantSettings,
  readPurchasePricingFromTenantSettings,
  readRetailPointsSettingsFromTenantSettings,
  readRetailSettlementSettingsFromTenantSettings,
  readSalesOrderOcrSettingsFromTenantSettings,
  readSpecAxisLabelsSettingsFromTenantSettings,
  type SETTINGS_SECTION_REGISTRY,
  type SettingsSection,
  systemPrintSettingsDtoSchema,
} from '@marwinto/shared/server-api';
import {
  BARCODE_ENABLED_SETTINGS_KEY,
  effectiveRetailMinimumSchemaVersion,
  mergeCaptureFeatureToggle,
  NEW_ARRIVALS_HOME_ENABLED_SETTINGS_KEY,
  PACK_UNIT_ENABLED_SETTINGS_KEY,
  RETAIL_MIN_SCHEMA_SETTINGS_KEY,
  RETAIL_POINTS_SETTINGS_KEY,
  RETAIL_SETTLEMENT_SETTINGS_KEY,
  SPEC_AXIS_LABELS_SETTINGS_KEY,
  type TenantSettings,
  toSettingsRecord,
} from '@marwinto/shared/tenant';
import type { z } from 'zod';

const PRINT_SETTINGS_KEY = 'print';
const NEW_ARRIVALS_SETTINGS_KEY = 'newArrivals';

/**
 * The patch as it is after the section's schema has parsed it, not as a client sends it.
 */
type Patch<Section extends SettingsSection> = z.output<
  (typeof SETTINGS_SECTION_REGISTRY)[Section]['patchSchema']
>;

interface SectionRule<Section extends SettingsSection> {
  /** `shopId` counts only where a section belongs to the shop. */
  readonly read: (settings: TenantSettings, shopId: string) => AllTenantSettings[Section];
  /**
   * Returns the settings of the whole tenant and not just the section, ready to be saved.
   */
  readonly merge: (settings: TenantSettings, patch: Patch<Section>, shopId: string) => TenantSettings;
}

/**
 * The mapped type asks for a rule for each section, so a new section without one does not compile.
 */
const SECTIONS: { readonly [Section in SettingsSection]: SectionRule<Section> } = {
  print: {
    read: (settings) => systemPrintSettingsDtoSchema.parse(toSettingsRecord(settings[PRINT_SETTINGS_KEY])),
    merge: (settings, patch) => withMembers(settings, PRINT_SETTINGS_KEY, patch),
  },
  'hangtag-capture': {
    read: readHangtagCaptureSettingsFromTenantSettings,
    merge: (settings, { enabled }) => mergeCaptureFeatureToggle(settings, 'hangtagCapture', enabled),
  },
  'sales-order-ocr': {
    read: readSalesOrderOcrSettingsFromTenantSettings,
    merge: (settings, { enabled }) => mergeCaptureFeatureToggle(settings, 'salesOrderOcr', enabled),
  },
  barcode: {
    read: readBarcodeSettingsFromTenantSettings,
    merge: (settings, { enabled }) => ({ ...settings, [BARCODE_ENABLED_SETTINGS_KEY]: enabled }),
  },
  'retail-settlement': {
    read: readRetailSettlementSettingsFromTenantSettings,
    // The new value is put in place first, so that `rememberRetail` judges the settings as they
    // will be.
    merge: (settings, { enabled }) =>
      rememberRetail({ ...settings, [RETAIL_SETTLEMENT_SETTINGS_KEY]: enabled }),
  },
  'retail-points': {
    read: readRetailPointsSettingsFromTenantSettings,
    // `everEnabled` is added when a patch switches points on. A patch of `enabled: false` adds
    // nothing, so the stored `everEnabled: true` stays.
    merge: (settings, patch) =>
      rememberRetail(
        withMembers(settings, RETAIL_POINTS_SETTINGS_KEY, {
          ...patch,
          ...(patch.enabled && { everEnabled: true }),
        }),
      ),
  },
  'pack-unit': {
    read: readPackUnitSettingsFromTenantSettings,
    merge: (settings, { enabled }) => ({ ...settings, [PACK_UNIT_ENABLED_SETTINGS_KEY]: enabled }),
  },
  'new-arrivals-home': {
    read: readNewArrivalsHomeSettingsFromTenantSettings,
    merge: (settings, { enabled }) => ({ ...settings, [NEW_ARRIVALS_HOME_ENABLED_SETTINGS_KEY]: enabled }),
  },
  'new-arrivals': {
    // Posts are visible unless `false` is stored: a tenant that never chose shows them.
    // `canPublish` does not come from the settings.
    read: (settings) => ({
      visibleToPeers: toSettingsRecord(settings[NEW_ARRIVALS_SETTINGS_KEY]).visibleToPeers !== false,
      canPublish: true,
    }),
    merge: (settings, patch) => withMembers(settings, NEW_ARRIVALS_SETTINGS_KEY, patch),
  },
  measure: {
    read: readMeasureSettingsFromTenantSettings,
    merge: mergeMeasureSettingsIntoTenantSettings,
  },
  'spec-axis-labels': {
    read: readSpecAxisLabelsSettingsFromTenantSettings,
    // Replaces the labels as a whole, unlike the sections that go through `withMembers`: a label
    // missing from the patch is not kept.
    merge: (settings, labels) => ({ ...settings, [SPEC_AXIS_LABELS_SETTINGS_KEY]: labels }),
  },
  'base-unit': {
    read: readBaseUnitSettingsFromTenantSettings,
    merge: mergeBaseUnitSettingsIntoTenantSettings,
  },
  'purchase-pricing': {
    read: readPurchasePricingFromTenantSettings,
    // Prices belong to a shop. The shared function takes the shop before the patch, so the
    // arguments change places here.
    merge: (settings, patch, shopId) => mergePurchasePricingIntoTenantSettings(settings, shopId, patch),
  },
};

export function readSection<Section extends SettingsSection>(
  section: Section,
  settings: TenantSettings,
  shopId: string,
): AllTenantSettings[Section] {
  return SECTIONS[section].read(settings, shopId);
}

export function readAllSections(settings: TenantSettings, shopId: string): AllTenantSettings {
  // `Object.entries` loses the link between a section and the type of its value, which is why the
  // result has to be cast.
  const sections = Object.entries(SECTIONS).map(([section, { read }]) => [section, read(settings, shopId)]);
  return Object.fromEntries(sections) as unknown as AllTenantSettings;
}

export function mergeSection<Section extends SettingsSection>(
  section: Section,
  settings: TenantSettings,
  patch: Patch<Section>,
  shopId: string,
): TenantSettings {
  return SECTIONS[section].merge(settings, patch, shopId);
}

/** Changes the given members of a section. Those that a patch leaves out stay as they are. */
function withMembers(settings: TenantSettings, key: string, members: object): TenantSettings {
  // A spread would let a member that is present but `undefined` overwrite the stored one. With `{
  // a: 1, b: 2 }` stored, the patch `{ a: undefined, b: 3 }` gives `{ a: 1, b: 3 }`. A `null` is
  // kept and does overwrite.
  const given = Object.entries(members).filter(([, value]) => value !== undefined);
  return { ...settings, [key]: { ...toSettingsRecord(settings[key]), ...Object.fromEntries(given) } };
}

/** Remembers that retail was on: clients without the customers' assets stay locked out after it is switched off. */
function rememberRetail(settings: TenantSettings): TenantSettings {
  // Writes the minimum down as a value of its own, so that it no longer depends on the switches.
  // At zero there is nothing to remember, and the settings are returned as they came.
  const minimum = effectiveRetailMinimumSchemaVersion(settings);
  return minimum > 0 ? { ...settings, [RETAIL_MIN_SCHEMA_SETTINGS_KEY]: minimum } : settings;
}
