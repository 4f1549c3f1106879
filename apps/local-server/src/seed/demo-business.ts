import { formatBusinessCalendarDay } from '@marwinto/shared/calendar';
import { keysToCamelPlain, type SyncRecord } from '@marwinto/shared/sync';
import {
  CUSTOMER_ASSET_LEDGER_SCHEMA_VERSION,
  PACK_UNIT_ENABLED_SETTINGS_KEY,
  RETAIL_MIN_SCHEMA_SETTINGS_KEY,
  RETAIL_POINTS_SETTINGS_KEY,
} from '@marwinto/shared/tenant';
import { generateShop, type ShopEvent } from '@marwinto/tools/shop';
import { openAccount } from '../accounts/members.ts';
import { NO_PASSWORD } from '../accounts/passwords.ts';
import type { Backend } from '../backend.ts';
import type { Assets } from '../media/assets.ts';
import { STOCK_KEEPER_ROLE } from '../organisation/roles.ts';
import { saveSettings } from '../settings/handlers.ts';
import { type FindDrawing, storeDrawings } from './drawings.ts';
import { phoneOf } from './sign-ins.ts';

/** Some hundred styles and a few weeks of trade: enough to look around in, and written in seconds. */
const SIZE = { skus: 4000, movements: 15_000 };
const STOCK_KEEPER_NAME = '何仓';

/** The settings of a business that sold to consumers before it turned to wholesale. */
const SETTINGS = {
  [PACK_UNIT_ENABLED_SETTINGS_KEY]: true,
  measureDimensions: { enabledDimensions: ['length'] },
  [RETAIL_MIN_SCHEMA_SETTINGS_KEY]: CUSTOMER_ASSET_LEDGER_SCHEMA_VERSION,
  [RETAIL_POINTS_SETTINGS_KEY]: { everEnabled: true },
};

export function writeDemoBusiness(
  backend: Backend,
  assets: Assets,
  onProgress: (progress: number) => void,
): void {
  const now = backend.now();
  const shop = generateShop({ ...SIZE, lastDay: formatBusinessCalendarDay(new Date(now)) });
  const findDrawing = storeDrawings(assets, shop.tenantId, backend.random);
  let movements = 0;
  for (const event of shop.events()) {
    // The last day isn't over yet, so its later events are left out.
    if (timeOf(event) > now) break;
    storeEvent(backend, event, findDrawing);
    movements += event.rows.filter(({ table }) => table === 'stock_movements').length;
    onProgress(Math.min(0.99, movements / SIZE.movements));
  }
  const tenant = backend.rows.get('tenants', shop.tenantId, shop.tenantId);
  if (tenant) backend.rows.change('tenants', tenant, { voiceInputEnabled: true });
  const [mainShopId = ''] = shop.shopIds;
  hireStockKeeper(backend, { tenantId: shop.tenantId, shopId: mainShopId, ownerId: shop.ownerId });
  openAccounts(backend, shop.tenantId, shop.ownerId);
  saveSettings(backend, shop.tenantId, SETTINGS);
}

function timeOf({ rows: [first] }: ShopEvent): number {
  return Number(first?.values.last_modified ?? 0);
}

function storeEvent({ rows }: Backend, event: ShopEvent, findDrawing: FindDrawing): void {
  for (const { table, values } of event.rows) {
    const drawing = table === 'products' && findDrawing(String(values.code));
    rows.put(table, {
      ...keysToCamelPlain(values),
      ...(drawing && { images: JSON.stringify([drawing]) }),
    });
  }
  for (const { table, values } of event.changes ?? []) {
    const stored = rows.find(table, values.id);
    if (stored) rows.change(table, stored.record, keysToCamelPlain(values));
  }
}

function hireStockKeeper(
  { rows, random, now }: Backend,
  at: { readonly tenantId: string; readonly shopId: string; readonly ownerId: string },
): void {
  const { tenantId, shopId, ownerId } = at;
  const put = (table: string, fields: SyncRecord) =>
    rows.put(table, { id: random.id(), tenantId, isDeleted: false, createdAt: now(), ...fields }).id;
  const { permissions, ...role } = STOCK_KEEPER_ROLE;
  put('user_shops', {
    userId: put('users', { name: STOCK_KEEPER_NAME, status: 'active' }),
    shopId,
    roleId: put('roles', { ...role, permissions: JSON.stringify(permissions), isSystem: true }),
    isDefault: true,
    createdBy: ownerId,
  });
}

function openAccounts(backend: Backend, tenantId: string, ownerId: string): void {
  const staff = backend.rows.selectLive('users', tenantId).map(({ id }) => String(id));
  const ownerFirst = [ownerId, ...staff.filter((id) => id !== ownerId)];
  ownerFirst.forEach((userId, index) => {
    const isOwner = userId === ownerId;
    openAccount(backend, { userId, tenantId, phone: phoneOf(index), isOwner, password: NO_PASSWORD });
  });
}
