import { hasAnyPermission, matchesPermission } from '../access/permissions.ts';

/** The kinds of document on the one timeline, each with the right that shows it. */
export const DOCUMENT_CENTER_CATEGORIES = [
  { id: 'sales', name: '销售', permission: 'sales.view' },
  { id: 'purchase', name: '进货', permission: 'goods.purchase.view' },
  { id: 'salesReturn', name: '销退', permission: 'sales.return' },
  { id: 'purchaseReturn', name: '采退', permission: 'goods.purchase.view' },
  { id: 'inventoryCheck', name: '盘点', permission: 'goods.inventory_check.view' },
  { id: 'inventoryTransfer', name: '调拨', permission: 'goods.inventory_transfer.view' },
  { id: 'receipt', name: '收款', anyPermissions: ['sales.view', 'sales.final_payment'] },
  { id: 'payment', name: '付款', permission: 'goods.purchase.view' },
  { id: 'expense', name: '费用', anyPermissions: ['sales.expense', 'reports.account.view'] },
] as const;

export type DocumentCenterCategory = (typeof DOCUMENT_CENTER_CATEGORIES)[number];
export type DocumentCenterType = DocumentCenterCategory['id'];

export function permittedDocumentCenterCategories(permissions: readonly string[]): DocumentCenterCategory[] {
  return DOCUMENT_CENTER_CATEGORIES.filter((category) =>
    'permission' in category
      ? matchesPermission(permissions, category.permission)
      : hasAnyPermission(permissions, category.anyPermissions),
  );
}

export function documentCenterTypeLabel(documentType: DocumentCenterType): string {
  const category = DOCUMENT_CENTER_CATEGORIES.find(({ id }) => id === documentType);
  if (!category) throw new Error(`Unknown document type: ${documentType}`);
  return category.name;
}
