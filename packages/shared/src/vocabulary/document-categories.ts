/*
 * Ties each kind of document on the timeline to its short name, the permission that shows it and
 * the warning for voiding it. The types are derived from the constant list, so a new entry there
 * stops `VOID_EFFECTS` from compiling until it has a warning too. Callers narrow the list by a
 * user's permissions or look up a name by id.
 */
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

const STOCK_AND_ACCOUNTS = '作废后将撤销这张单据对应的库存和账目变动。';

/** The warning before a document is voided, the same on every screen. */
export const VOID_EFFECTS: Readonly<Record<DocumentCenterType, string>> = {
  sales: '作废后库存和客户账目会一并冲回。',
  purchase: '作废后将撤销这张进货单对应的库存和账目变动。',
  salesReturn: '作废后将撤销这张退换货单对应的库存和账目变动。',
  purchaseReturn: STOCK_AND_ACCOUNTS,
  inventoryCheck: STOCK_AND_ACCOUNTS,
  inventoryTransfer: STOCK_AND_ACCOUNTS,
  receipt: '作废后将撤销这笔收款，抵掉的欠款会恢复。',
  payment: '作废后将撤销这笔付款，抵掉的欠款会恢复。',
  expense: '作废后将撤销这笔费用记账。',
};

/**
 * An entry carries either `permission` or `anyPermissions`, and the `in` check tells the two
 * shapes apart for the compiler as well. The order of the list is kept: `['sales.view']` gives
 * `sales`, then `receipt`.
 */
export function permittedDocumentCenterCategories(permissions: readonly string[]): DocumentCenterCategory[] {
  return DOCUMENT_CENTER_CATEGORIES.filter((category) =>
    'permission' in category
      ? matchesPermission(permissions, category.permission)
      : hasAnyPermission(permissions, category.anyPermissions),
  );
}

export function documentCenterTypeLabel(documentType: DocumentCenterType): string {
  const category = DOCUMENT_CENTER_CATEGORIES.find(({ id }) => id === documentType);
  // The parameter type holds only at compile time, so a stored text such as `invoice` can still
  // arrive here.
  if (!category) throw new Error(`Unknown document type: ${documentType}`);
  return category.name;
}
