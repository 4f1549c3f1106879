import type {
  BaseUnitInput,
  BusinessOptionsInput,
  BusinessSettings,
  DevicePreferences,
  PrinterCatalog,
  PurchasePricingInput,
  SettingsOperations,
  SettingsView,
  SystemPrintSettings,
} from '@marwinto/shared/bridge';
import { z } from 'zod';
import { readDevicePreferences, writeDevicePreferences } from '../device-preferences/index.ts';
import {
  readBusinessSettingsAfterSave,
  readBusinessSettingsFromSession,
  updateBusinessOptionsInSession,
  updateShopPurchasePricingSettingsInSession,
  updateTenantBaseUnitSettingsInSession,
  updateTenantPackUnitSettingsInSession,
  updateTenantPrintSettingsInSession,
  updateTenantSpecAxisLabelsSettingsInSession,
} from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import { amountSchema, nothingSchema, textSchema } from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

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

export function settingsOperations(
  session: DesktopSession,
  directory: string,
  readSystemPrinterCatalog: () => Promise<PrinterCatalog>,
): Served<SettingsOperations> {
  async function view(readBusiness: () => Promise<BusinessSettings>): Promise<SettingsView> {
    const [business, printers] = await Promise.all([readBusiness(), readSystemPrinterCatalog()]);
    return { device: readDevicePreferences(directory), business, ...printers };
  }

  const host = () => session.createSettingsHost();
  /** What is saved is saved: the reading after it can't fail the call. */
  const viewAfterSave = () => view(() => readBusinessSettingsAfterSave(host()));

  return {
    readSettings: {
      input: nothingSchema,
      serve: () => view(() => readBusinessSettingsFromSession(host())),
    },
    readDevicePreferences: {
      input: nothingSchema,
      serve: async () => readDevicePreferences(directory),
    },
    saveDevicePreferences: {
      input: z.tuple([preferencesSchema]),
      async serve(preferences) {
        writeDevicePreferences(directory, preferences);
        return await viewAfterSave();
      },
    },
    updateTenantPrintSettings: {
      input: z.tuple([printSchema]),
      async serve(settings) {
        await updateTenantPrintSettingsInSession(host(), settings);
        return await viewAfterSave();
      },
    },
    updateTenantBaseUnitSettings: {
      input: z.tuple([baseUnitSchema]),
      async serve({ defaultUnit, presets }) {
        await updateTenantBaseUnitSettingsInSession(host(), {
          defaultUnit,
          presets: presets && [...presets],
        });
        return await viewAfterSave();
      },
    },
    updateTenantPackUnitSettings: {
      input: z.tuple([z.object({ enabled: z.boolean() })]),
      async serve(settings) {
        await updateTenantPackUnitSettingsInSession(host(), settings);
        return await viewAfterSave();
      },
    },
    updateShopPurchasePricingSettings: {
      input: z.tuple([pricingSchema]),
      async serve(settings) {
        await updateShopPurchasePricingSettingsInSession(host(), settings);
        return await viewAfterSave();
      },
    },
    updateTenantSpecAxisLabelsSettings: {
      input: z.tuple([z.object({ color: textSchema, size: textSchema })]),
      async serve(labels) {
        await updateTenantSpecAxisLabelsSettingsInSession(host(), labels);
        return await viewAfterSave();
      },
    },
    updateBusinessOptions: {
      input: z.tuple([optionsSchema]),
      serve: (input) => updateBusinessOptionsInSession(host(), input),
    },
  };
}
