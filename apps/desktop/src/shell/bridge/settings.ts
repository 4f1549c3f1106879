import type {
  BusinessSettings,
  PrinterCatalog,
  SETTINGS_OPERATIONS,
  SettingsView,
} from '@marwinto/shared/bridge';
import { readDevicePreferences, writeDevicePreferences } from '../device-preferences/index.ts';
import {
  knownBusinessSettings,
  lastBusinessSettings,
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
import { settledWithin } from '../settled-within.ts';
import type { FamilyServices } from './family.ts';

/** How long a server that was away may take for the settings, before the known ones are shown. */
const RETURN_LIMIT_MS = 1000;

export function settingsServices(
  session: DesktopSession,
  directory: string,
  getReachable: () => boolean | null,
  readSystemPrinterCatalog: () => Promise<PrinterCatalog>,
) {
  async function view(readBusiness: () => Promise<BusinessSettings>): Promise<SettingsView> {
    const [business, printers] = await Promise.all([readBusiness(), readSystemPrinterCatalog()]);
    return { device: readDevicePreferences(directory), business, ...printers };
  }

  async function readBusiness(): Promise<BusinessSettings> {
    const settings = readBusinessSettingsFromSession(session);
    if (getReachable() !== false) return await settings;
    const answered = await settledWithin(settings, RETURN_LIMIT_MS);
    return answered === 'late' ? knownBusinessSettings(session) : answered;
  }

  /** Reads the settings after a save. They are saved by then, so a failed read can't fail the call. */
  const viewAfterSave = () => view(() => readBusinessSettingsAfterSave(session, readBusiness));

  const readLastSettings = () => view(async () => lastBusinessSettings(session));

  return {
    readSettings: () => view(readBusiness),
    readLastSettings,
    readDevicePreferences: async () => readDevicePreferences(directory),
    async saveDevicePreferences(preferences) {
      writeDevicePreferences(directory, preferences);
      // Nothing else has changed, and no printer waits for the server.
      return await readLastSettings();
    },
    async updateTenantPrintSettings(settings) {
      await updateTenantPrintSettingsInSession(session, settings);
      return await viewAfterSave();
    },
    async updateTenantBaseUnitSettings({ defaultUnit, presets }) {
      await updateTenantBaseUnitSettingsInSession(session, {
        defaultUnit,
        presets: presets && [...presets],
      });
      return await viewAfterSave();
    },
    async updateTenantPackUnitSettings(settings) {
      await updateTenantPackUnitSettingsInSession(session, settings);
      return await viewAfterSave();
    },
    async updateShopPurchasePricingSettings(settings) {
      await updateShopPurchasePricingSettingsInSession(session, settings);
      return await viewAfterSave();
    },
    async updateTenantSpecAxisLabelsSettings(labels) {
      await updateTenantSpecAxisLabelsSettingsInSession(session, labels);
      return await viewAfterSave();
    },
    updateBusinessOptions: (input) => updateBusinessOptionsInSession(session, input),
  } satisfies FamilyServices<typeof SETTINGS_OPERATIONS>;
}
