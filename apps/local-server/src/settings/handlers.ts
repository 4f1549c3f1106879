import { matchesPermission, permissionDeniedMessage } from '@marwinto/shared/access';
import type { SettingsSection, V2EndpointOutput } from '@marwinto/shared/server-api';
import { type TenantSettings, toSettingsRecord } from '@marwinto/shared/tenant';
import type { Backend } from '../backend.ts';
import type { Handlers } from '../http/call.ts';
import { Refusal } from '../http/refusal.ts';
import { mergeSection, readAllSections, readSection } from './sections.ts';

/** The sections of which a till has to hear at once. */
const RETAIL_SECTIONS: readonly SettingsSection[] = ['retail-settlement', 'retail-points'];

export function loadSettings({ database }: Pick<Backend, 'database'>, tenantId: string): TenantSettings {
  const stored = database.get('select value from settings where tenant_id = ?', tenantId)?.value;
  return stored === undefined ? {} : toSettingsRecord(JSON.parse(String(stored)));
}

export function saveSettings(
  { database }: Pick<Backend, 'database'>,
  tenantId: string,
  settings: TenantSettings,
): void {
  database.run(
    'insert or replace into settings (tenant_id, value) values (?, ?)',
    tenantId,
    JSON.stringify(settings),
  );
}

export function settingsHandlers(backend: Backend) {
  return {
    'settings.get': ({ section }, { user, currentShopId }) => {
      const settings = loadSettings(backend, user.tenantId);
      if (!section) return { settings: readAllSections(settings, currentShopId) };
      return {
        section,
        value: readSection(section, settings, currentShopId),
      } as V2EndpointOutput<'settings.get'>;
    },
    'settings.patch': ({ section, patch }, { user, shop, permissions }) => {
      const required = section === 'purchase-pricing' ? 'settings.pricing.edit' : 'settings.merchant.edit';
      if (!matchesPermission(permissions, required)) {
        throw new Refusal(403, 'PERMISSION_DENIED', permissionDeniedMessage(required));
      }
      const settings = mergeSection(section, loadSettings(backend, user.tenantId), patch as never, shop.id);
      saveSettings(backend, user.tenantId, settings);
      if (RETAIL_SECTIONS.includes(section)) backend.rows.markChanged(user.tenantId);
      return {
        section,
        value: readSection(section, settings, shop.id),
      } as V2EndpointOutput<'settings.patch'>;
    },
  } satisfies Handlers;
}
