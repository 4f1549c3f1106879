import type { LoginData } from '@marwinto/client-core/server';
import { ALL_PERMISSIONS, hasAnyPermission } from '@marwinto/shared/access';
import type { SessionSnapshot } from '@marwinto/shared/bridge';
import { currentShopOf, permissionsIn, shopsOfTenant } from '../services/index.ts';

/** The permissions that give work at a till. A user with none of them isn't let in. */
export const DESKTOP_ACCESS_PERMISSIONS: readonly string[] = ALL_PERMISSIONS.filter((code) =>
  /^(?:goods|sales|customer|reports)\./.test(code),
);

/** The part of the login that the page may know. */
export function describeSession({ user, needsPasswordSetup }: LoginData, pending: boolean): SessionSnapshot {
  const shop = currentShopOf(user);
  const permissions = permissionsIn(shop, user);
  const hasAccess = shop !== undefined && hasAnyPermission(permissions, DESKTOP_ACCESS_PERMISSIONS);
  return {
    userId: user.id,
    name: user.name,
    tenantId: user.tenantId,
    isSuperAdmin: user.isSuperAdmin,
    ...(shop && { shop: shop.name }),
    shopId: user.shopId,
    permissions,
    shops: shopsOfTenant(user).map(({ id, name, isDefault }) => ({ id, name, isDefault })),
    pending,
    canReadCatalog: hasAccess && !needsPasswordSetup,
    needsPasswordSetup,
  };
}
