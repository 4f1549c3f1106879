import { recordSessionDiagnostic } from '@marwinto/client-core/diagnostics';
import type { Invitation, OrgAdminData } from '@marwinto/shared/bridge';
import {
  type AllTenantSettings,
  allTenantSettingsDtoSchema,
  type RetailPointsSettings,
  type RetailSettlementSettings,
  type SettingsSection,
  type SettingsValue,
  type SystemPrintSettings,
} from '@marwinto/shared/server-api';
import type { CredentialStore } from './credential-store.ts';

interface SettingsOwner {
  readonly tenantId: string;
  readonly shopId: string;
}

/** The tenant's settings as the server last told them. */
export interface TenantCaches {
  /** Keeps the settings for the next start, which may have to do without the server. */
  readonly storage: CredentialStore | undefined;
  readonly retailSettlementByTenant: Map<string, RetailSettlementSettings>;
  readonly retailPointsByTenant: Map<string, RetailPointsSettings>;
  readonly tenantPrintByTenant: Map<string, SystemPrintSettings>;
  readonly specAxisLabelsByTenant: Map<string, SettingsValue<'spec-axis-labels'>>;
  readonly measureDimensionsByTenant: Map<string, SettingsValue<'measure'>['enabledDimensions']>;
  readonly defaultBaseUnitByTenant: Map<string, string>;
  /** All sections as they were last read or saved. One of them belongs to the shop. */
  readonly lastReadByShop: Map<string, AllTenantSettings>;
  readonly lastOrgAdminByShop: Map<string, OrgAdminData>;
  readonly lastInvitationsByUser: Map<string, readonly Invitation[]>;
}

export function createTenantCaches(storage?: CredentialStore): TenantCaches {
  return {
    storage,
    retailSettlementByTenant: new Map(),
    retailPointsByTenant: new Map(),
    tenantPrintByTenant: new Map(),
    specAxisLabelsByTenant: new Map(),
    measureDimensionsByTenant: new Map(),
    defaultBaseUnitByTenant: new Map(),
    lastReadByShop: new Map(),
    lastOrgAdminByShop: new Map(),
    lastInvitationsByUser: new Map(),
  };
}

export function rememberSettings(
  caches: TenantCaches,
  owner: SettingsOwner,
  settings: AllTenantSettings,
): void {
  cacheSettings(caches, owner, settings);
  storeSettings(caches, owner, settings);
}

/** Restores the settings of the last session. */
export function restoreSettings(caches: TenantCaches): void {
  const text = caches.storage?.read();
  if (!text) return;
  const { tenantId, shopId, settings } = JSON.parse(text);
  const { data } = allTenantSettingsDtoSchema.safeParse(settings);
  // Data that another version has stored in another form is ignored. The server has it all.
  if (data) cacheSettings(caches, { tenantId, shopId }, data);
}

function cacheSettings(
  caches: TenantCaches,
  { tenantId, shopId }: SettingsOwner,
  settings: AllTenantSettings,
): void {
  caches.lastReadByShop.set(shopId, settings);
  caches.retailSettlementByTenant.set(tenantId, settings['retail-settlement']);
  caches.retailPointsByTenant.set(tenantId, settings['retail-points']);
  caches.tenantPrintByTenant.set(tenantId, settings.print);
  caches.specAxisLabelsByTenant.set(tenantId, settings['spec-axis-labels']);
  caches.measureDimensionsByTenant.set(tenantId, settings.measure.enabledDimensions);
  caches.defaultBaseUnitByTenant.set(tenantId, settings['base-unit'].defaultUnit);
}

/** Stores the settings if they have changed. Each check of the login ends here, and mostly nothing has. */
function storeSettings(
  { storage }: TenantCaches,
  { tenantId, shopId }: SettingsOwner,
  settings: AllTenantSettings,
): void {
  const text = JSON.stringify({ tenantId, shopId, settings });
  try {
    if (storage && text !== storage.read()) storage.write(text);
  } catch (error) {
    // A full disk must not end the login, nor stop a sale.
    recordSessionDiagnostic('session.settings_not_stored', { error });
  }
}

/** Puts a saved section into the settings that were read last, so that the next ticket follows it. */
export function rememberSavedSection<Section extends SettingsSection>(
  caches: TenantCaches,
  owner: SettingsOwner,
  section: Section,
  value: SettingsValue<Section>,
): void {
  const lastRead = caches.lastReadByShop.get(owner.shopId);
  if (lastRead) rememberSettings(caches, owner, { ...lastRead, [section]: value });
}

export function clearTenantCaches({ storage, ...caches }: TenantCaches): void {
  for (const cache of Object.values(caches)) cache.clear();
  storage?.clear();
}
