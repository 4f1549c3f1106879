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
  // Goods are sent back by whoever may void their purchase.
  supplier: [...ACCOUNTS.supplier, 'goods.purchase.void'],
};

/** The archive tells how partners are reached. */
export function mayViewPartners({ permissions }: Viewer, partnerType: PartnerType): boolean {
  return hasAnyPermission(permissions, ARCHIVE[partnerType]);
}

/** Who may pick partners for a document doesn't see how to reach them. A supplier's phone is a secret of its own. */
export function mayViewPhones(viewer: Viewer, partnerType: PartnerType): boolean {
  const isOpen =
    partnerType === 'customer' || matchesPermission(viewer.permissions, 'sensitive.supplier.phone');
  return isOpen && mayViewPartners(viewer, partnerType);
}

/** What is traded with a partner, and what is owed. */
export function mayViewPartnerAccounts({ permissions }: Viewer, partnerType: PartnerType): boolean {
  return hasAnyPermission(permissions, ACCOUNTS[partnerType]);
}

/** Whoever may make out a document sees whom it can name. */
export function mayPickPartners({ permissions }: Viewer, partnerType: PartnerType): boolean {
  return hasAnyPermission(permissions, NAMES[partnerType]);
}
