import {
  hasAllPermissions,
  hasAnyPermission,
  matchesPermission,
  type Permission,
  PURCHASE_PRICE_PERMISSION,
} from '@marwinto/shared/access';

export interface PurchaseRights {
  readonly canCreate: boolean;
  readonly canReturn: boolean;
  readonly canViewPurchases: boolean;
  readonly canViewProducts: boolean;
  readonly canSearchSuppliers: boolean;
  /** Whether the user may see purchase prices. */
  readonly seesPrices: boolean;
  /** Whether the user may print, because tickets show purchase prices. */
  readonly canPrint: boolean;
}

export function rightsOf(permissions: readonly string[]): PurchaseRights {
  const has = (code: Permission): boolean => matchesPermission(permissions, code);
  return {
    canCreate: has('goods.purchase.create'),
    canReturn: hasAnyPermission(permissions, ['goods.purchase.create', 'goods.purchase.void']),
    canViewPurchases: has('goods.purchase.view'),
    canViewProducts: has('goods.product.view'),
    canSearchSuppliers: has('goods.purchase.view_supplier'),
    seesPrices: has(PURCHASE_PRICE_PERMISSION),
    canPrint: hasAllPermissions(permissions, ['goods.purchase.view', PURCHASE_PRICE_PERMISSION]),
  };
}
