import type { Invitation, OrgAdminData } from '@marwinto/shared/bridge';
import type {
  AllTenantSettings,
  RetailPointsSettings,
  RetailSettlementSettings,
  SettingsSection,
  SettingsValue,
  SystemPrintSettings,
} from '@marwinto/shared/server-api';

/** What the server last told of the tenant. */
export interface TenantCaches {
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

export function createTenantCaches(): TenantCaches {
  return {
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
  { tenantId, shopId }: { readonly tenantId: string; readonly shopId: string },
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

/** Puts a saved section into what was last read: the next ticket goes by it already. */
export function rememberSavedSection<Section extends SettingsSection>(
  caches: TenantCaches,
  owner: { readonly tenantId: string; readonly shopId: string },
  section: Section,
  value: SettingsValue<Section>,
): void {
  const lastRead = caches.lastReadByShop.get(owner.shopId);
  if (lastRead) rememberSettings(caches, owner, { ...lastRead, [section]: value });
}

export function clearTenantCaches(caches: TenantCaches): void {
  for (const cache of Object.values(caches)) cache.clear();
}
