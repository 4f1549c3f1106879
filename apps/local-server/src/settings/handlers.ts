/*
 * Reads and changes the settings of a tenant, which are kept as one JSON value in one row. A
 * change loads the whole value, merges one section into it, checks the result and writes the whole
 * value back. Everything that can refuse a change runs before the write, so a refused patch leaves
 * the stored settings as they were.
 */
import { matchesPermission, permissionDeniedMessage } from '@marwinto/shared/access';
import type { SettingsSection, V2EndpointOutput } from '@marwinto/shared/server-api';
import { type TenantSettings, toSettingsRecord } from '@marwinto/shared/tenant';
import type { Backend } from '../backend.ts';
import type { Handlers } from '../http/call.ts';
import { Refusal } from '../http/refusal.ts';
import { requireFreeDefaultUnit } from './default-unit.ts';
import { noteRetailMode } from './retail-mode.ts';
import { mergeSection, readAllSections, readSection } from './sections.ts';

/** The sections whose changes the tills have to hear of at once. */
const RETAIL_SECTIONS: readonly SettingsSection[] = ['retail-settlement', 'retail-points'];

/** The right to do everything, which only the owner has. */
const EVERYTHING = '*';
const MERCHANT = 'settings.merchant.edit';

/** The right to change each section. `print` is the owner's, because receipts carry the code by which customers pay. */
const RIGHTS: { readonly [Section in SettingsSection]: string } = {
  print: EVERYTHING,
  'spec-axis-labels': EVERYTHING,
  'base-unit': EVERYTHING,
  measure: EVERYTHING,
  barcode: EVERYTHING,
  'retail-settlement': EVERYTHING,
  'retail-points': MERCHANT,
  'pack-unit': MERCHANT,
  'hangtag-capture': MERCHANT,
  'sales-order-ocr': MERCHANT,
  'new-arrivals-home': MERCHANT,
  'new-arrivals': 'new_arrivals.create',
  'purchase-pricing': 'settings.pricing.edit',
};

/**
 * A tenant that has saved nothing yet has no row and gets an empty record; the readers of the
 * sections start from that.
 */
export function loadSettings({ database }: Pick<Backend, 'database'>, tenantId: string): TenantSettings {
  const stored = database.get('select value from settings where tenant_id = ?', tenantId)?.value;
  return stored === undefined ? {} : toSettingsRecord(JSON.parse(String(stored)));
}

/**
 * Replaces the whole stored value. Callers must pass the complete settings, because a section
 * passed alone would wipe out the others.
 */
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
      // Comes first, so that nobody without the right learns from a later refusal how the goods
      // are packed.
      requireRight(permissions, RIGHTS[section]);
      const before = loadSettings(backend, user.tenantId);
      const merged = mergeSection(section, before, patch as never, shop.id);
      // Needs the settings from both before and after the merge, since only the step from off to
      // on is noted with its time.
      const settings = noteRetailMode(before, merged, backend.now());
      if (section === 'base-unit') requireFreeDefaultUnit(backend, user.tenantId, before, settings);
      saveSettings(backend, user.tenantId, settings);
      // Follows the save, so that a till which hears of the change finds the new settings.
      if (RETAIL_SECTIONS.includes(section)) backend.rows.markChanged(user.tenantId);
      return {
        section,
        value: readSection(section, settings, shop.id),
      } as V2EndpointOutput<'settings.patch'>;
    },
  } satisfies Handlers;
}

/**
 * Throws a 403 unless the permissions cover the required one. What only the owner may change has a
 * message of its own, as there is no single right to name.
 */
function requireRight(permissions: readonly string[], required: string): void {
  if (matchesPermission(permissions, required)) return;
  const message = required === EVERYTHING ? '仅超级管理员可修改此设置' : permissionDeniedMessage(required);
  throw new Refusal(403, 'PERMISSION_DENIED', message);
}
