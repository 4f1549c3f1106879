import type { BusinessSettings, DevicePreferences, SettingsView } from '@marwinto/shared/bridge';
import { DEFAULT_SPEC_AXIS_LABELS } from '@marwinto/shared/sku';
import { DEFAULT_RETAIL_POINTS_RULES } from '@marwinto/shared/tenant';
import { DEFAULT_BASE_UNIT, type MeasureDimension } from '@marwinto/shared/units';

/** A switch on its own. */
interface Switch {
  readonly enabled: boolean;
}

export const POINTS_RULES = [
  'earnYuan',
  'earnPoints',
  'redeemPoints',
  'redeemYuan',
  'maxRedeemPercent',
] as const;
export type PointsRule = (typeof POINTS_RULES)[number];

/** The values that the forms show, by section. */
export interface SettingsValues {
  readonly device: {
    readonly transport: DevicePreferences['printer']['transport'];
    readonly networkHost: string;
    readonly printerName: string;
    readonly paperWidthMm: DevicePreferences['printer']['paperWidthMm'];
    readonly silentPrint: boolean;
    readonly scannerMode: DevicePreferences['scanner']['mode'];
    readonly suffixKey: DevicePreferences['scanner']['suffixKey'];
    readonly scannerPrefix: string;
  };
  readonly retail: Switch;
  /** The rules are texts, as they are typed. */
  readonly retailPoints: Switch & Readonly<Record<PointsRule, string>>;
  readonly measure: Readonly<Record<MeasureDimension, boolean>>;
  readonly barcode: Switch;
  readonly pricing: { readonly markupRatePercent: string; readonly tailDigit: 'none' | '8' | '9' };
  readonly tenantPrint: {
    readonly footerContact: string;
    readonly showProductBarcode: boolean;
    readonly showCumulativeDebt: boolean;
    readonly showRepurchaseMark: boolean;
    readonly showCustomerPhone: boolean;
  };
  readonly baseUnit: { readonly defaultBaseUnit: string; readonly presetBaseUnits: string };
  readonly packUnit: { readonly packUnitEnabled: boolean };
  readonly specAxisLabels: { readonly specAxisColor: string; readonly specAxisSize: string };
}

export type DraftSection = keyof SettingsValues;
/** The fields that the user has changed and not saved. */
export type SettingsDrafts = {
  readonly [Section in DraftSection]?: Partial<SettingsValues[Section]> | undefined;
};

/** The saved values, with the user's changes over them. */
export function resolveSettingsValues(
  view: SettingsView | undefined,
  drafts: SettingsDrafts,
): SettingsValues {
  const saved = savedValues(view);
  const sections = Object.keys(saved) as DraftSection[];
  const values = sections.map((section) => [section, { ...saved[section], ...drafts[section] }]);
  return Object.fromEntries(values) as unknown as SettingsValues;
}

export function updateSectionDraft<Section extends DraftSection>(
  drafts: SettingsDrafts,
  section: Section,
  change: Partial<SettingsValues[Section]>,
): SettingsDrafts {
  // The field that was changed last moves to the end.
  const others = Object.entries(drafts[section] ?? {}).filter(([field]) => !(field in change));
  return { ...drafts, [section]: { ...Object.fromEntries(others), ...change } };
}

/** Leaves of a section only what the user has changed since it was sent. */
export function clearSectionDraft(
  drafts: SettingsDrafts,
  section: DraftSection,
  sent: object = drafts[section] ?? {},
): SettingsDrafts {
  return filterDrafts(drafts, (name, field, value) => name !== section || fieldOf(sent, field) !== value);
}

/** Drops changes that are equal to what is saved. */
export function dropSavedDrafts(view: SettingsView, drafts: SettingsDrafts): SettingsDrafts {
  const saved = savedValues(view);
  return filterDrafts(drafts, (section, field, value) => fieldOf(saved[section], field) !== value);
}

function filterDrafts(
  drafts: SettingsDrafts,
  isKept: (section: DraftSection, field: string, value: unknown) => boolean,
): SettingsDrafts {
  const sections = Object.entries(drafts).map(([section, draft = {}]) => {
    const fields = Object.entries(draft).filter(([field, value]) =>
      isKept(section as DraftSection, field, value),
    );
    return [section, Object.fromEntries(fields)] as const;
  });
  return Object.fromEntries(sections.filter(([, draft]) => Object.keys(draft).length > 0));
}

const fieldOf = (values: object, field: string): unknown => (values as Record<string, unknown>)[field];

function savedValues(view: SettingsView | undefined): SettingsValues {
  const { printer, scanner } = view?.device ?? {};
  return {
    device: {
      transport: printer?.transport ?? 'system_queue',
      networkHost: printer?.networkHost ?? '',
      printerName: printer?.printerName ?? '',
      paperWidthMm: printer?.paperWidthMm ?? 80,
      silentPrint: printer?.silentPrint ?? false,
      scannerMode: scanner?.mode ?? 'keyboard_wedge',
      suffixKey: scanner?.suffixKey ?? 'Enter',
      scannerPrefix: scanner?.prefix ?? '',
    },
    ...savedOptions(view?.business),
    ...savedTenantValues(view?.business),
  };
}

function savedOptions(business: BusinessSettings | undefined) {
  const points = business?.retailPoints ?? { enabled: false, ...DEFAULT_RETAIL_POINTS_RULES };
  const measured = business?.tenantMeasure?.enabledDimensions ?? [];
  return {
    retail: { enabled: business?.retailSettlement?.enabled ?? false },
    retailPoints: {
      enabled: points.enabled,
      earnYuan: String(points.earnYuan),
      earnPoints: String(points.earnPoints),
      redeemPoints: String(points.redeemPoints),
      redeemYuan: String(points.redeemYuan),
      maxRedeemPercent: String(points.maxRedeemPercent),
    },
    measure: {
      weight: measured.includes('weight'),
      length: measured.includes('length'),
      area: measured.includes('area'),
    },
    barcode: { enabled: business?.tenantBarcode?.enabled ?? false },
  };
}

function savedTenantValues(business: BusinessSettings | undefined) {
  const { tenantPrint: print, tenantBaseUnit: unit, shopPurchasePricing: pricing } = business ?? {};
  const labels = business?.tenantSpecAxisLabels ?? DEFAULT_SPEC_AXIS_LABELS;
  return {
    pricing: {
      markupRatePercent: String(pricing?.markupRatePercent ?? 0),
      tailDigit: pricing?.tailDigit ? (`${pricing.tailDigit}` as const) : ('none' as const),
    },
    tenantPrint: {
      footerContact: print?.salesReceiptFooterContact ?? '',
      showProductBarcode: print?.showProductBarcode ?? true,
      showCumulativeDebt: print?.showCumulativeDebt ?? true,
      showRepurchaseMark: print?.showRepurchaseMark ?? true,
      showCustomerPhone: print?.showCustomerPhone ?? false,
    },
    baseUnit: {
      defaultBaseUnit: unit?.defaultUnit ?? DEFAULT_BASE_UNIT,
      presetBaseUnits: (unit?.presets ?? [DEFAULT_BASE_UNIT]).join('、'),
    },
    packUnit: { packUnitEnabled: business?.tenantPackUnit?.enabled ?? false },
    specAxisLabels: { specAxisColor: labels.color, specAxisSize: labels.size },
  };
}
