import { DEFAULT_SKU_IDENTIFIERS } from '@marwinto/shared/sku';
import type { SyncRecord } from '@marwinto/shared/sync';
import { DEFAULT_CUSTOMER, UNCATEGORIZED_CATEGORY_NAME } from '@marwinto/shared/tenant';
import type { Backend } from '../backend.ts';
import { OWNER_ROLE, PRESET_ROLES } from './roles.ts';

export interface NewTenant {
  readonly name: string;
  readonly shopName: string;
  readonly ownerId: string;
  readonly ownerName: string;
}

export interface FoundedTenant {
  readonly tenantId: string;
  readonly shopId: string;
}

/** What everybody finds in a new business. */
export function foundTenant({ rows, random, now }: Backend, tenant: NewTenant): FoundedTenant {
  const { ownerId } = tenant;
  const tenantId = random.id();
  const put = (table: string, fields: SyncRecord) =>
    String(rows.put(table, { id: random.id(), tenantId, isDeleted: false, createdAt: now(), ...fields }).id);

  put('tenants', { id: tenantId, name: tenant.name, status: 'active', voiceInputEnabled: true });
  const shopId = put('shops', {
    name: tenant.shopName,
    code: 'S1',
    status: 'active',
    isDefault: true,
    isHeadquarters: true,
    createdBy: ownerId,
  });
  put('users', { id: ownerId, name: tenant.ownerName, status: 'active' });
  const roleIds = PRESET_ROLES.map(({ permissions, ...role }) =>
    put('roles', { ...role, permissions: JSON.stringify(permissions), isSystem: true }),
  );
  put('user_shops', {
    userId: ownerId,
    shopId,
    roleId: roleIds[PRESET_ROLES.indexOf(OWNER_ROLE)],
    isDefault: true,
    createdBy: ownerId,
  });

  put('product_categories', { name: UNCATEGORIZED_CATEGORY_NAME });
  put('colors', { name: DEFAULT_SKU_IDENTIFIERS.COLOR_NAME });
  put('sizes', { name: DEFAULT_SKU_IDENTIFIERS.SIZE_NAME });
  put('customers', {
    name: DEFAULT_CUSTOMER.NAME,
    phone: DEFAULT_CUSTOMER.PHONE,
    pinyin: DEFAULT_CUSTOMER.PINYIN,
    tags: DEFAULT_CUSTOMER.TAGS,
    createdBy: ownerId,
  });
  return { tenantId, shopId };
}
