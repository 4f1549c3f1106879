/*
 * Reads and saves the settings of a tenant and its shop for the signed-in user. A read asks the
 * server, remembers the answer in the shared caches and shapes it by the user's rights; when the
 * server can't be reached, the caches supply what little they hold. Saves go through one guarded
 * path that checks the right, sends the patch and remembers the section that comes back. Option
 * saves then read the settings again, falling back to those known before that reading.
 */
import { randomUUID } from 'node:crypto';
import { MAY_NOT, PURCHASE_PRICE_PERMISSION } from '@marwinto/shared/access';
import type { BusinessOptionsInput, BusinessSettings } from '@marwinto/shared/bridge';
import type {
  AllTenantSettings,
  SettingsPatch,
  SettingsSection,
  SettingsValue,
} from '@marwinto/shared/server-api';
import { isServerUnreachable } from '../http/index.ts';
import { inSameSession, isGranted, readAfterCommand, runSessionGuardedRequest } from './guarded-requests.ts';
import type { SessionSettingsHost } from './hosts.ts';
import { type PermissionContext, resolvePermissionContext } from './permission-context.ts';
import { rememberSavedSection, rememberSettings, type TenantCaches } from './tenant-caches.ts';

/**
 * Passed as a required permission like the codes below, though `isGranted` lets a super
 * administrator through before it compares codes.
 */
const SUPER_ADMIN = '*';
const EDIT_MERCHANT = 'settings.merchant.edit';
const EDIT_PRICING = 'settings.pricing.edit';

/** All settings, from the server or, without it, as far as they are known here. */
export async function readBusinessSettingsFromSession(host: SessionSettingsHost): Promise<BusinessSettings> {
  // Taken before the request starts, so that `inSameSession` can tell whether the user or shop
  // changed while the answer was on its way.
  const generation = host.guard.getGeneration();
  // Throws for an incomplete login before anything is sent. The same context later files the
  // answer under the user who asked for it.
  const context = resolvePermissionContext(host.loginData);
  try {
    const settings = await inSameSession(host, generation, () => host.clients.v2Client.getAllSettings());
    // Runs only after the session check in `inSameSession`, so an answer that arrives after a
    // change of shop is thrown away and never reaches the caches.
    rememberSettings(host.caches, context.data.user, settings);
    return onlineSettings(settings, context);
  } catch (error) {
    // Only an unreachable server leads to the cached settings. A refused request must surface, or
    // the user would take old values for the current ones.
    if (!isServerUnreachable(error)) throw error;
    return knownBusinessSettings(host);
  }
}

/** The settings as they are known without asking the server. */
export function knownBusinessSettings(host: SessionSettingsHost): BusinessSettings {
  return offlineSettings(host.caches, resolvePermissionContext(host.loginData));
}

/** The settings as they were last read or saved, without asking the server. */
export function lastBusinessSettings({ caches, loginData }: SessionSettingsHost): BusinessSettings {
  const context = resolvePermissionContext(loginData);
  // The last full reading is kept by shop, since purchase pricing belongs to a shop, while the
  // caches behind `offlineSettings` are kept by tenant. A shop not yet read therefore gets the
  // sparser offline form.
  const lastRead = caches.lastReadByShop.get(context.data.user.shopId);
  return lastRead ? onlineSettings(lastRead, context) : offlineSettings(caches, context);
}

/** Reads the settings after a save. The save has succeeded, so a failed reading isn't reported as its failure. */
export async function readBusinessSettingsAfterSave(
  host: SessionSettingsHost,
  read = () => readBusinessSettingsFromSession(host),
): Promise<BusinessSettings> {
  // Read first, because a refused login empties the caches.
  const known = lastBusinessSettings(host);
  // A change of session is still thrown here; other failures of the reading yield `known`, because
  // the save itself has been carried out.
  return await readAfterCommand(known, async () => {
    const settings = await read();
    // An unreachable server doesn't throw in the default `read`; it gives settings with `online:
    // false`, where print and units are null. `known` is preferred then, as it may still hold the
    // last full reading.
    return settings.online ? settings : known;
  });
}

export function updateTenantPrintSettingsInSession(host: SessionSettingsHost, body: SettingsPatch<'print'>) {
  return saveSection(host, 'print', body, {
    permission: SUPER_ADMIN,
    forbidden: '仅超级管理员可修改租户小票打印设置',
    offline: '保存租户小票设置需要联网',
  });
}

export function updateTenantBaseUnitSettingsInSession(
  host: SessionSettingsHost,
  body: SettingsPatch<'base-unit'>,
) {
  return saveSection(host, 'base-unit', body, {
    permission: SUPER_ADMIN,
    forbidden: '仅超级管理员可修改基本单位设置',
    offline: '保存基本单位设置需要联网',
  });
}

export function updateTenantPackUnitSettingsInSession(
  host: SessionSettingsHost,
  body: SettingsPatch<'pack-unit'>,
) {
  return saveSection(host, 'pack-unit', body, {
    permission: EDIT_MERCHANT,
    forbidden: '当前账号无权修改包装单位设置',
    offline: '保存包装单位设置需要联网',
  });
}

export function updateShopPurchasePricingSettingsInSession(
  host: SessionSettingsHost,
  body: SettingsPatch<'purchase-pricing'>,
) {
  // Saving needs the pricing right itself. Seeing these settings asks for less: `onlineSettings`
  // also shows them to holders of the purchase price permission.
  return saveSection(host, 'purchase-pricing', body, {
    permission: EDIT_PRICING,
    forbidden: MAY_NOT.changePricing,
    offline: '保存门店售价设置需要联网',
  });
}

export async function updateTenantSpecAxisLabelsSettingsInSession(
  host: SessionSettingsHost,
  body: SettingsPatch<'spec-axis-labels'>,
): Promise<SettingsValue<'spec-axis-labels'>> {
  // Read before the save, because the host's login is read anew at each use and may be another one
  // once the save has been awaited.
  const { tenantId } = resolvePermissionContext(host.loginData).data.user;
  const labels = await saveSection(host, 'spec-axis-labels', body, {
    permission: SUPER_ADMIN,
    forbidden: '仅超级管理员可修改规格名称设置',
    offline: '保存规格名称设置需要联网',
  });
  // The labels stand in all names of specifications, so what is read next needs them at once.
  host.caches.specAxisLabelsByTenant.set(tenantId, labels);
  return labels;
}

/**
 * Shared by the options below and by the refusal of an unknown kind, so both give the same message
 * to a user without the right.
 */
const OWNER_ONLY = {
  permission: SUPER_ADMIN,
  forbidden: '仅超级管理员可修改此设置',
  offline: '保存设置需要联网',
};

/**
 * Maps the kind the caller names to the server's section and its rule, for example `retail` to
 * `retail-settlement`. In `retailPoints` the spread comes first, so the later permission and
 * message win and only the offline text is inherited. `as const` keeps the section names as
 * literal types for `saveSection`.
 */
const OPTIONS = {
  retail: { section: 'retail-settlement', rule: OWNER_ONLY },
  retailPoints: {
    section: 'retail-points',
    rule: { ...OWNER_ONLY, permission: EDIT_MERCHANT, forbidden: '没有权限修改积分规则' },
  },
  measure: { section: 'measure', rule: OWNER_ONLY },
  barcode: { section: 'barcode', rule: OWNER_ONLY },
} as const;

export async function updateBusinessOptionsInSession(
  host: SessionSettingsHost,
  { kind, value }: BusinessOptionsInput,
): Promise<BusinessSettings> {
  // Checks own keys only, so a kind such as `toString`, which objects inherit, counts as unknown
  // instead of yielding a function.
  if (!Object.hasOwn(OPTIONS, kind)) {
    // Only a super administrator learns that the kind is unknown; others get the usual refusal, as
    // no rule can be looked up for it.
    const isOwner = isGranted(resolvePermissionContext(host.loginData), SUPER_ADMIN);
    throw new Error(isOwner ? '未知设置' : OWNER_ONLY.forbidden);
  }
  const { section, rule } = OPTIONS[kind];
  // The lookup loses the tie between `kind` and the type of `value`, hence the cast. It checks
  // nothing at run time.
  await saveSection(host, section, value as SettingsPatch<typeof section>, rule);
  return await readBusinessSettingsAfterSave(host);
}

interface SaveRule {
  readonly permission: string;
  readonly forbidden: string;
  readonly offline: string;
}

/** The command client checks the section and its body before it sends them. */
function saveSection<Section extends SettingsSection>(
  host: SessionSettingsHost,
  section: Section,
  patch: SettingsPatch<Section>,
  { permission, forbidden, offline }: SaveRule,
): Promise<SettingsValue<Section>> {
  // The right is checked before the callback runs, so a forbidden save sends nothing. An
  // unreachable server is reported with the `offline` text and isn't answered from the caches as a
  // read would be.
  return runSessionGuardedRequest(host, permission, forbidden, offline, async ({ data }) => {
    const change = { section, patch };
    // A new key for each save, so saving the same values twice counts as two commands and not as a
    // repeat of the first.
    const saved = await host.clients.v2Client.patchSettings(change, { idempotencyKey: randomUUID() });
    // Runs before the guard checks the session again. If the shop changes meanwhile, the caller
    // gets an error, yet the value that was saved is still remembered for the user who sent it.
    rememberSavedSection(host.caches, data.user, section, saved);
    return saved;
  });
}

/**
 * The rights come from `context` at the time of the call and not from the reading, so remembered
 * settings are filtered anew for the present user.
 */
function onlineSettings(settings: AllTenantSettings, context: PermissionContext): BusinessSettings {
  return {
    online: true,
    tenantPrint: settings.print,
    tenantBaseUnit: settings['base-unit'],
    tenantPackUnit: settings['pack-unit'],
    // With the markup, a retail price tells what the goods cost.
    shopPurchasePricing:
      isGranted(context, EDIT_PRICING) || isGranted(context, PURCHASE_PRICE_PERMISSION)
        ? settings['purchase-pricing']
        : null,
    retailSettlement: settings['retail-settlement'],
    retailPoints: settings['retail-points'],
    tenantSpecAxisLabels: settings['spec-axis-labels'],
    tenantMeasure: settings.measure,
    tenantBarcode: settings.barcode,
    permissions: editRights(context),
  };
}

function offlineSettings(caches: TenantCaches, context: PermissionContext): BusinessSettings {
  const { tenantId } = context.data.user;
  // Only the dimensions are kept for measures. An empty collection still gives a `tenantMeasure`
  // with an empty list; null means that nothing is known. The spread below hands out a copy, so
  // callers can't change the cached one.
  const enabledDimensions = caches.measureDimensionsByTenant.get(tenantId);
  return {
    online: false,
    tenantPrint: null,
    tenantBaseUnit: null,
    tenantPackUnit: null,
    shopPurchasePricing: null,
    retailSettlement: caches.retailSettlementByTenant.get(tenantId) ?? null,
    retailPoints: caches.retailPointsByTenant.get(tenantId) ?? null,
    tenantSpecAxisLabels: caches.specAxisLabelsByTenant.get(tenantId) ?? null,
    tenantMeasure: enabledDimensions ? { enabledDimensions: [...enabledDimensions] } : null,
    tenantBarcode: null,
    permissions: editRights(context),
  };
}

/**
 * Computed from the login alone, so both the online and the offline form can carry it. For a super
 * administrator each of the three is true.
 */
function editRights(context: PermissionContext): BusinessSettings['permissions'] {
  return {
    canEditMerchant: isGranted(context, EDIT_MERCHANT),
    canEditPricing: isGranted(context, EDIT_PRICING),
    isSuperAdmin: context.isSuperAdmin,
  };
}
