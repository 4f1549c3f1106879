import { matchesPermission } from '@marwinto/shared/access';
import type { PartnerType } from '@marwinto/shared/vocabulary';

/** What the user may do with partners. The application refuses the rest on its own. */
export interface PartnerRights {
  readonly canCreate: boolean;
  readonly canEdit: boolean;
  /** May collect from the customer or pay the supplier, and so see which bills are open. */
  readonly canSettle: boolean;
  readonly canAdjustPoints: boolean;
}

export function rightsOf(partnerType: PartnerType, permissions: readonly string[]): PartnerRights {
  const may = (permission: string) => matchesPermission(permissions, permission);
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
