import { matchesPermission } from '../access/permissions.ts';

export const DELETE_INDUCED_PRODUCT_DELETE_PERMISSION = 'goods.product.delete';
export const DELETE_INDUCED_INVENTORY_CHECK_CREATE_PERMISSION = 'goods.inventory_check.create';

const EVERYTHING = ['*'] as const;

/** A user's permission codes by shop. */
export type PermissionsByShop =
  ReadonlyMap<string, readonly string[]> | Readonly<Record<string, readonly string[] | undefined>>;

export interface AuthShop {
  readonly id: string;
  readonly role?: { readonly permissions?: readonly string[] | null | undefined } | null | undefined;
}

export type DeleteInducedZeroingAuthz =
  | { readonly ok: true }
  | {
      readonly ok: false;
      readonly code: 'MISSING_PRODUCT_DELETE_PERMISSION' | 'MISSING_SHOP_INVENTORY_CHECK_PERMISSION';
      readonly missingShopIds: readonly string[];
      readonly missingPermission: string;
    };

/** Deleting a product takes the right in the shop where it happens, zeroing its stock one in every shop concerned. */
export function evaluateDeleteInducedZeroingAuthz({
  actingShopId,
  targetShopIds,
  permissionsByShop,
}: {
  readonly actingShopId: string;
  readonly targetShopIds: readonly string[];
  readonly permissionsByShop: PermissionsByShop;
}): DeleteInducedZeroingAuthz {
  const isGranted = (shopId: string, permission: string) =>
    matchesPermission(shopPermissionsOf(permissionsByShop, shopId), permission);

  if (!isGranted(actingShopId, DELETE_INDUCED_PRODUCT_DELETE_PERMISSION)) {
    return {
      ok: false,
      code: 'MISSING_PRODUCT_DELETE_PERMISSION',
      missingShopIds: [actingShopId],
      missingPermission: DELETE_INDUCED_PRODUCT_DELETE_PERMISSION,
    };
  }
  const missingShopIds = [...new Set(targetShopIds)]
    .filter((shopId) => shopId && !isGranted(shopId, DELETE_INDUCED_INVENTORY_CHECK_CREATE_PERMISSION))
    .sort();
  if (missingShopIds.length === 0) return { ok: true };
  return {
    ok: false,
    code: 'MISSING_SHOP_INVENTORY_CHECK_PERMISSION',
    missingShopIds,
    missingPermission: DELETE_INDUCED_INVENTORY_CHECK_CREATE_PERMISSION,
  };
}

function shopPermissionsOf(permissionsByShop: PermissionsByShop, shopId: string): readonly string[] {
  if (isMap(permissionsByShop)) return permissionsByShop.get(shopId) ?? [];
  return (Object.hasOwn(permissionsByShop, shopId) && permissionsByShop[shopId]) || [];
}

function isMap(
  permissionsByShop: PermissionsByShop,
): permissionsByShop is ReadonlyMap<string, readonly string[]> {
  return permissionsByShop instanceof Map;
}

/** `ensureShopIds` names shops beyond the login's list in which a super administrator works. */
export function buildPermissionsByShopFromAuthShops({
  shops,
  isSuperAdmin,
  ensureShopIds = [],
}: {
  readonly shops: readonly AuthShop[];
  readonly isSuperAdmin: boolean;
  readonly ensureShopIds?: readonly string[] | undefined;
}): Map<string, readonly string[]> {
  const permissions = isSuperAdmin
    ? [...shops.map(({ id }) => id), ...ensureShopIds].map((id) => [id, EVERYTHING] as const)
    : shops.map(({ id, role }) => [id, role?.permissions ?? []] as const);
  return new Map(permissions.filter(([id]) => id));
}
