import { ALL_PERMISSIONS, PERMISSION_TREE_INDEX } from '@marwinto/shared/access';
import type { OrgAdminData } from '@marwinto/shared/bridge';
import { SESSION } from './settings.ts';

type Role = OrgAdminData['roles'][number];

const role = (name: string, permissions: readonly string[], isSystem = false): Role => ({
  id: name,
  tenantId: 't1',
  name,
  description: name === '收银员' ? '前台开单、收款，不看进价' : null,
  permissions: [...permissions],
  isSystem,
  isDeleted: false,
});

const SELLING = ['goods.product.view', 'sales.view', 'sales.create', 'sales.return', 'sales.final_payment'];

export const ROLES: readonly Role[] = [
  role('老板', ALL_PERMISSIONS, true),
  role(
    '店长',
    ALL_PERMISSIONS.filter((code) => !code.startsWith('settings.')),
  ),
  role('收银员', [...SELLING, 'sales.expense', 'customer.view', 'customer.create', 'settings.print.view']),
  role('营业员', [...SELLING, 'customer.view']),
  role('仓管', ['goods.product.view', 'goods.inventory_check.view', 'goods.inventory_check.create']),
];

type Posts = Readonly<Record<string, string>>;

const STAFF: readonly (readonly [name: string, phone: string, posts: Posts])[] = [
  ['林晓燕', '13805712866', { 四季青一店: '老板', 意法二店: '老板', 四季青仓库: '老板' }],
  ['陈立', '13588162290', { 四季青一店: '店长', 意法二店: '店长' }],
  ['何佳怡', '15168273041', { 四季青一店: '收银员', 意法二店: '营业员' }],
  ['方志远', '13675803517', { 四季青一店: '营业员' }],
  ['徐晨', '17826804175', { 四季青一店: '营业员' }],
  ['吴小娟', '18258190643', { 意法二店: '收银员' }],
  ['沈怡', '15858266108', { 意法二店: '营业员' }],
  ['章丽萍', '15068822975', { 意法二店: '营业员' }],
  ['周国平', '13732254469', { 四季青仓库: '仓管' }],
  ['钱玉兰', '13957174820', { 意法二店: '营业员' }],
];

export const RECORD: OrgAdminData = {
  online: true,
  staff: STAFF.map(([name, phone, posts]) => ({
    id: name,
    name,
    phone,
    status: name === '钱玉兰' ? 'disabled' : 'active',
    shops: Object.entries(posts).map(([shop, post], index) => ({
      id: shop,
      name: shop,
      role: ROLES.find((each) => each.name === post) ?? ROLES[0],
      isDefault: index === 0,
    })),
  })) as OrgAdminData['staff'],
  roles: ROLES,
  permissionTree: PERMISSION_TREE_INDEX as OrgAdminData['permissionTree'],
  shops: SESSION.shops,
  permissions: {
    canViewStaff: true,
    canCreateStaff: true,
    canEditStaff: true,
    canDeleteStaff: true,
    canViewRoles: true,
    canCreateRole: true,
    canEditRole: true,
    canDeleteRole: true,
    canManageShops: true,
  },
};
