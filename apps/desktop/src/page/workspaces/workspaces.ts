import { matchesPermission, type Permission } from '@marwinto/shared/access';
import { resolveReceiptWorkspaceCapability } from '@marwinto/shared/finance';
import type { IconName } from '../controls/index.ts';

export const WORKSPACE_GROUPS = [
  { id: 'core', label: '日常开单' },
  { id: 'archive', label: '档案资料' },
  { id: 'stock', label: '退换库存' },
  { id: 'finance', label: '往来资金' },
  { id: 'insights', label: '报表与系统' },
] as const;

export interface WorkspaceRecord {
  readonly id: string;
  readonly label: string;
  readonly icon: IconName;
  readonly group: (typeof WORKSPACE_GROUPS)[number]['id'];
  /** Ctrl with this digit opens it. */
  readonly shortcut?: number;
  readonly permission?: Permission;
  readonly superAdminOnly?: true;
  /** Reached by shortcuts and other screens alone. */
  readonly hidden?: true;
}

const records = [
  {
    id: 'home',
    label: '首页',
    icon: 'home',
    group: 'core',
    shortcut: 0,
  },
  {
    id: 'sales',
    label: '销售',
    icon: 'cashier',
    group: 'core',
    shortcut: 1,
    permission: 'sales.create',
  },
  {
    id: 'purchases',
    label: '进货',
    icon: 'purchase',
    group: 'core',
    shortcut: 4,
    permission: 'goods.purchase.view',
  },
  { id: 'documents', label: '单据中心', icon: 'documents', group: 'core', shortcut: 9 },
  {
    id: 'products',
    label: '商品管理',
    icon: 'product',
    group: 'archive',
    shortcut: 2,
    permission: 'goods.product.view',
  },
  {
    id: 'partners',
    label: '客户会员',
    icon: 'partners',
    group: 'archive',
    shortcut: 3,
    permission: 'customer.view',
  },
  {
    id: 'suppliers',
    label: '供应商',
    icon: 'supplier',
    group: 'archive',
    permission: 'goods.purchase.view_supplier',
  },
  {
    id: 'sales-exchange',
    label: '销售退换货',
    icon: 'exchange',
    group: 'stock',
    permission: 'sales.return',
  },
  {
    id: 'purchase-return',
    label: '采购退货',
    icon: 'return',
    group: 'stock',
    permission: 'goods.purchase.void',
  },
  {
    id: 'inventory-check',
    label: '库存盘点',
    icon: 'inventory',
    group: 'stock',
    permission: 'goods.inventory_check.create',
  },
  {
    id: 'inventory-transfer',
    label: '库存调拨',
    icon: 'transfer',
    group: 'stock',
    permission: 'goods.inventory_transfer.create',
  },
  { id: 'finance', label: '收款', icon: 'finance', group: 'finance', shortcut: 6 },
  {
    id: 'payments',
    label: '付款',
    icon: 'payment',
    group: 'finance',
    permission: 'goods.purchase.create',
  },
  {
    id: 'expenses',
    label: '费用',
    icon: 'expense',
    group: 'finance',
    permission: 'sales.expense',
  },
  {
    id: 'ranking',
    label: '畅销滞销',
    icon: 'ranking',
    group: 'insights',
    permission: 'reports.product.view',
  },
  {
    id: 'reports',
    label: '经营报表',
    icon: 'reports',
    group: 'insights',
    shortcut: 7,
    permission: 'reports.sales.view',
  },
  {
    id: 'analytics',
    label: '经营分析',
    icon: 'analysis',
    group: 'insights',
    superAdminOnly: true,
  },
  {
    id: 'arrivals',
    label: '看新款',
    icon: 'arrivals',
    group: 'insights',
    permission: 'new_arrivals.view',
  },
  { id: 'settings', label: '设置', icon: 'settings', group: 'insights', shortcut: 8 },
  {
    id: 'sales-aftersales',
    label: '原单售后',
    icon: 'documents',
    group: 'core',
    permission: 'sales.view',
    hidden: true,
  },
  {
    id: 'inventory',
    label: '库存明细',
    icon: 'inventory',
    group: 'stock',
    shortcut: 5,
    hidden: true,
  },
  {
    id: 'product-create',
    label: '添加商品',
    icon: 'product',
    group: 'archive',
    permission: 'goods.product.create',
    hidden: true,
  },
] as const satisfies readonly WorkspaceRecord[];

export type WorkspaceId = (typeof records)[number]['id'];
export type Workspace = WorkspaceRecord & { readonly id: WorkspaceId };

/** The workspaces in the order of the sidebar. */
export const WORKSPACES: readonly Workspace[] = records;
export const DEFAULT_WORKSPACE: WorkspaceId = 'home';

export interface WorkspaceAccess {
  /** Undefined while the rights aren't known. Nothing is refused for a lack of them then. */
  readonly permissions?: readonly string[] | undefined;
  readonly isSuperAdmin: boolean;
}

export function findWorkspace(id: string): Workspace {
  const workspace = WORKSPACES.find((each) => each.id === id);
  if (!workspace) throw new Error(`unknown workspace ${id}`);
  return workspace;
}

export function canAccessWorkspace(
  { id, permission, superAdminOnly }: Workspace,
  { permissions, isSuperAdmin }: WorkspaceAccess,
): boolean {
  if (isSuperAdmin) return true;
  if (superAdminOnly) return false;
  if (!permissions) return true;
  if (id === 'finance') return resolveReceiptWorkspaceCapability({ permissions }).canAccessReceiptWorkspace;
  return !permission || matchesPermission(permissions, permission);
}
