import { hasAnyPermission, matchesPermission } from '@marwinto/shared/access';
import type { CatalogScope } from '@marwinto/shared/bridge';
import type { PartnerType } from '@marwinto/shared/vocabulary';

type Viewer = Pick<CatalogScope, 'permissions'>;

export const PARTNER_NOUNS: Readonly<Record<PartnerType, string>> = { customer: '客户', supplier: '供应商' };

const ARCHIVE = { customer: ['customer.view'], supplier: ['goods.purchase.view_supplier'] };
const ACCOUNTS = {
  customer: [...ARCHIVE.customer, 'sales.final_payment'],
  supplier: [...ARCHIVE.supplier, 'goods.purchase.create'],
};
const NAMES = {
  customer: [...ACCOUNTS.customer, 'customer.recharge', 'sales.create', 'sales.return'],
  // A user who may void a purchase may also send its goods back.
  supplier: [...ACCOUNTS.supplier, 'goods.purchase.void'],
};

/** Whether the user may see the partners' archive, which tells how they are reached. */
export function mayViewPartners({ permissions }: Viewer, partnerType: PartnerType): boolean {
  return hasAnyPermission(permissions, ARCHIVE[partnerType]);
}

/** A user who may only name partners on documents doesn't see phones. Suppliers' phones need one more permission. */
export function mayViewPhones(viewer: Viewer, partnerType: PartnerType): boolean {
  const isOpen =
    partnerType === 'customer' || matchesPermission(viewer.permissions, 'sensitive.supplier.phone');
  return isOpen && mayViewPartners(viewer, partnerType);
}

/** Whether the user may see what is traded with a partner, and what is owed. */
export function mayViewPartnerAccounts({ permissions }: Viewer, partnerType: PartnerType): boolean {
  return hasAnyPermission(permissions, ACCOUNTS[partnerType]);
}

/** A user who may write a document sees the partners whom it can name. */
export function mayPickPartners({ permissions }: Viewer, partnerType: PartnerType): boolean {
  return hasAnyPermission(permissions, NAMES[partnerType]);
}
