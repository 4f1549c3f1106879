import { matchesPermission, type Permission } from '@marwinto/shared/access';
import type { PartnerType } from '@marwinto/shared/vocabulary';

/** The user's rights on partners, for the screen. The application checks them itself. */
export interface PartnerRights {
  readonly canCreate: boolean;
  readonly canEdit: boolean;
  /** Whether the user may collect from customers or pay suppliers, and so see which bills are open. */
  readonly canSettle: boolean;
  readonly canAdjustPoints: boolean;
}

export function rightsOf(partnerType: PartnerType, permissions: readonly string[]): PartnerRights {
  const may = (permission: Permission) => matchesPermission(permissions, permission);
  if (partnerType === 'supplier') {
    const canManage = may('goods.purchase.manage_supplier');
    const canSettle = may('goods.purchase.create');
    return { canCreate: canManage, canEdit: canManage, canSettle, canAdjustPoints: false };
  }
  return {
    canCreate: may('customer.create'),
    canEdit: may('customer.edit'),
    canSettle: may('sales.final_payment'),
    canAdjustPoints: may('customer.points_adjust'),
  };
}
