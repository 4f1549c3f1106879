import { z } from 'zod';
import type { SwitchSettings, SystemPrintSettings } from '../../server-api/settings.ts';
import type { SpecAxisLabels } from '../../sku/spec-axis-labels.ts';
import type {
  BaseUnitInput,
  BusinessOptionsInput,
  BusinessSettings,
  DevicePreferences,
  PurchasePricingInput,
  SettingsView,
} from '../settings.ts';
import { amountSchema, nothingSchema, textSchema } from './inputs.ts';
import { recordOf } from './record.ts';
import { byShell } from './row.ts';

const printSchema = recordOf<SystemPrintSettings>({
  salesReceiptFooterContact: textSchema,
  showProductBarcode: z.boolean(),
  showCumulativeDebt: z.boolean(),
  showRepurchaseMark: z.boolean(),
  showCustomerPhone: z.boolean(),
  wechatQrPayload: textSchema,
  paymentQrPayload: textSchema,
});
const baseUnitSchema = recordOf<BaseUnitInput>({
  defaultUnit: textSchema,
  presets: z.array(textSchema).optional(),
});
const pricingSchema = recordOf<PurchasePricingInput>({
  markupRatePercent: amountSchema,
  tailDigit: z.literal([8, 9, null]),
});
/** Each kind has a check of its own, where it is saved. */
const optionsSchema = z.custom<BusinessOptionsInput>((input) => typeof input === 'object' && input !== null);
const preferencesSchema = z.custom<DevicePreferences>((input) => typeof input === 'object' && input !== null);

export const SETTINGS_OPERATIONS = {
  readSettings: byShell<() => SettingsView>(nothingSchema),
  /** Doesn't wait for the server: this computer's own settings are current, the others as they were last read. */
  readLastSettings: byShell<() => SettingsView>(nothingSchema),
  /** Reads only this computer's own settings, so it doesn't wait for the server. */
  readDevicePreferences: byShell<() => DevicePreferences>(nothingSchema),
  saveDevicePreferences: byShell<(preferences: DevicePreferences) => SettingsView>(
    z.tuple([preferencesSchema]),
  ),
  updateTenantPrintSettings: byShell<(settings: SystemPrintSettings) => SettingsView>(z.tuple([printSchema])),
  updateTenantBaseUnitSettings: byShell<(settings: BaseUnitInput) => SettingsView>(z.tuple([baseUnitSchema])),
  updateTenantPackUnitSettings: byShell<(settings: SwitchSettings) => SettingsView>(
    z.tuple([z.object({ enabled: z.boolean() })]),
  ),
  updateShopPurchasePricingSettings: byShell<(settings: PurchasePricingInput) => SettingsView>(
    z.tuple([pricingSchema]),
  ),
  updateTenantSpecAxisLabelsSettings: byShell<(labels: SpecAxisLabels) => SettingsView>(
    z.tuple([z.object({ color: textSchema, size: textSchema })]),
  ),
  updateBusinessOptions: byShell<(input: BusinessOptionsInput) => BusinessSettings>(z.tuple([optionsSchema])),
};
