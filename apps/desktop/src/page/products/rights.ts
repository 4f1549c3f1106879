import {
  matchesPermission,
  type Permission,
  PURCHASE_PRICE_PERMISSION,
  SENSITIVE_INVENTORY_VIEW_PERMISSION,
} from '@marwinto/shared/access';
import type { SaleStatus } from '@marwinto/shared/bridge';
import type { ProductStatus } from '@marwinto/shared/vocabulary';

/** The user's rights to products, for the screen alone. The application checks them on its own. */
export interface ProductRights {
  readonly canCreate: boolean;
  /** Goods that are off sale stay in the hands of those who take them off. */
  readonly canEdit: Readonly<Record<ProductStatus, boolean>>;
  readonly canDelete: boolean;
  /** May count the stock of goods to zero, so that they can be deleted. */
  readonly canZero: boolean;
  /** May put products on sale, or take them off. */
  readonly canSetStatus: Readonly<Record<SaleStatus, boolean>>;
  readonly seesCosts: boolean;
  readonly seesStock: boolean;
  readonly seesSuppliers: boolean;
}

export function rightsOf(permissions: readonly string[]): ProductRights {
  const may = (permission: Permission): boolean => matchesPermission(permissions, permission);
  const canEdit = may('goods.product.edit') || may('goods.purchase.create');
  const canDisable = may('goods.product.disable');
  return {
    canCreate: may('goods.product.create'),
    canEdit: { active: canEdit, discontinued: canEdit, inactive: canEdit && canDisable },
    canDelete: may('goods.product.delete'),
    canZero: may('goods.inventory_check.create'),
    canSetStatus: { active: canDisable && canEdit, inactive: canDisable },
    seesCosts: may(PURCHASE_PRICE_PERMISSION),
    seesStock: may(SENSITIVE_INVENTORY_VIEW_PERMISSION),
    seesSuppliers: may('goods.purchase.view_supplier'),
  };
}
