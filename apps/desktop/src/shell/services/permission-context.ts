import type { LoginData } from '@marwinto/client-core/server';
import type { AuthShopDto } from '@marwinto/shared/server-api';

export interface PermissionContext {
  readonly data: LoginData;
  readonly shop: AuthShopDto | undefined;
  /** `*` stands for every permission. */
  readonly permissions: readonly string[];
  readonly isSuperAdmin: boolean;
}

type User = LoginData['user'];

/** The login may hold shops of several tenants. */
export function shopsOfTenant({ shops, tenantId }: User): readonly AuthShopDto[] {
  return shops.filter((shop) => shop.tenantId === tenantId);
}

export function currentShopOf(user: User): AuthShopDto | undefined {
  return shopsOfTenant(user).find(({ id }) => id === user.shopId);
}

export function permissionsIn(shop: AuthShopDto | undefined, { isSuperAdmin }: User): readonly string[] {
  return isSuperAdmin ? ['*'] : (shop?.role.permissions ?? []);
}

/** A login counts only once its initial password is set. */
export function isCompleteLogin(data: LoginData | null): data is LoginData {
  return data !== null && !data.needsPasswordSetup;
}

export function resolvePermissionContext(data: LoginData | null): PermissionContext {
  if (!isCompleteLogin(data)) throw new Error('请先完成登录');
  const shop = currentShopOf(data.user);
  const permissions = permissionsIn(shop, data.user);
  return { data, shop, permissions, isSuperAdmin: data.user.isSuperAdmin };
}

/** The key under which the command client caches its bootstrap. */
export function bootstrapScopeKey(data: LoginData | null): string {
  return data ? [data.user.id, data.user.tenantId, data.user.shopId].join(':') : 'default';
}
