import type { AccountServices, BusinessSettings, OperationLogEntry } from '@marwinto/shared/bridge';
import type { Answers, Scene, Scenes } from '../testing/scene.ts';
import { SettingsAdmin, type SettingsAdminProps } from './settings-screen.tsx';
import { RECORD } from './testing/organisation.ts';
import { BUSINESS, SESSION, VIEW } from './testing/settings.ts';

/** The server, as far as these screens change it. */
function serving(business: BusinessSettings = BUSINESS): Answers {
  let view = { ...VIEW, business };
  let record = RECORD;
  const save = async (changes: Partial<BusinessSettings>) => {
    view = { ...view, business: { ...view.business, ...changes } };
    return view;
  };
  return {
    readSettings: async () => view,
    readLastSettings: async () => view,
    async saveDevicePreferences(device) {
      view = { ...view, device };
      return view;
    },
    printTestPage: async () => ({ title: '测试页' }),
    updateTenantPrintSettings: (tenantPrint) => save({ tenantPrint }),
    updateTenantPackUnitSettings: (tenantPackUnit) => save({ tenantPackUnit }),
    updateTenantSpecAxisLabelsSettings: (tenantSpecAxisLabels) => save({ tenantSpecAxisLabels }),
    updateShopPurchasePricingSettings: (pricing) =>
      save({ shopPurchasePricing: { ...pricing, configured: true } }),
    async updateBusinessOptions({ kind, value }) {
      const { enabled } = value as { readonly enabled: boolean };
      if (kind === 'retail') await save({ retailSettlement: { enabled, everEnabled: true } });
      if (kind === 'measure') await save({ tenantMeasure: value });
      if (kind === 'retailPoints') await save({ retailPoints: { ...value, everEnabled: true } });
      return view.business;
    },
    readOrgAdmin: async () => record,
    async addStaffMember({ name, phone, shopRoles }) {
      const shops = shopRoles.flatMap(({ shopId, roleId, isDefault }) => {
        const role = record.roles.find(({ id }) => id === roleId);
        return role ? [{ id: shopId, name: shopId, role, isDefault }] : [];
      });
      const staff = [...record.staff, { id: name, name, phone, status: 'active', shops }];
      record = { ...record, staff };
      return {
        result: { kind: 'created', isExistingUser: false, user: { id: name }, userShops: [] },
        org: record,
      };
    },
    updateStaffMember: async () => record,
    updateStaffShopRoles: async () => record,
    deleteStaffMember: async () => record,
    async updateOrgRole({ id, permissions }) {
      const roles = record.roles.map((role) =>
        role.id === id ? { ...role, permissions: [...permissions] } : role,
      );
      record = { ...record, roles };
      return record;
    },
    createOrgRole: async () => record,
    async createOrgShop({ name }) {
      record = { ...record, shops: [...record.shops, { id: name, name, isDefault: false }] };
      return { account: { ...SESSION, shops: record.shops }, org: record };
    },
    listMasterData: async (type) => ({
      items: ['不分色', '均色', '军绿', '卡其', '咖色', '墨绿', '天蓝'].map((name, index) => ({
        id: name,
        type,
        name,
        sortOrder: 0,
        isSystemSeed: index < 2,
      })),
    }),
    assertNoPendingChanges: async () => ({ ok: true }),
    switchShop: async (shopId) => ({ ...SESSION, shopId, shop: shopId }),
    readAccountServices: async () => SERVICES,
    respondInvitation: async () => [],
    listOperatorNames: async () => RECORD.staff,
    listOperationLogs: async () => LOGS,
  };
}

const SERVICES = {
  status: { pendingInvitationsCount: 1 },
  wechat: { available: true },
  invitations: [
    {
      id: 'i1',
      tenantId: 't2',
      tenantName: '杭州锦云服饰',
      inviterName: '何建国',
      inviteePhone: '13805712866',
      createdAt: '',
      shopRoles: ['锦云总店', '锦云仓库'].map((shopName) => ({
        shopId: shopName,
        shopName,
        roleId: 'r',
        roleName: '店长',
        isDefault: false,
      })),
    },
  ],
} as unknown as AccountServices;

const log = (
  entry: Pick<OperationLogEntry, 'module' | 'operationType' | 'resourceName' | 'userName' | 'operatedAt'>,
): OperationLogEntry => ({
  ...entry,
  id: entry.operatedAt,
  userId: '0b8f5f0e-6f5c-4f0e-9a53-1c2d3e4f5a6b',
  action: '',
  resourceType: entry.module,
  resourceId: '7d1c9e5a-0b8f-4f0e-9a53-1c2d3e4f5a6b',
  changes: undefined,
});

const LOGS = [
  log({
    module: 'customer',
    operationType: 'create',
    resourceName: '诸暨红袖服装店',
    userName: '何佳怡',
    operatedAt: '2026-12-23T02:52:00Z',
  }),
  log({
    module: 'product',
    operationType: 'update',
    resourceName: 'M307',
    userName: '陈立',
    operatedAt: '2026-12-23T01:41:00Z',
  }),
  log({
    module: 'supplier',
    operationType: 'delete',
    resourceName: undefined,
    userName: undefined,
    operatedAt: '2025-12-21T02:02:00Z',
  }),
];

const settings = (
  initialSection?: SettingsAdminProps['initialSection'],
  answers: Answers = {},
  props: Partial<SettingsAdminProps> = {},
): Scene => ({
  render: () => (
    <SettingsAdmin
      session={SESSION}
      initialSection={initialSection}
      onAccountUpdated={() => undefined}
      onSettingsLoaded={() => undefined}
      {...props}
    />
  ),
  answers: { ...serving(), ...answers },
});

const WHOLESALE: BusinessSettings = { ...BUSINESS, retailSettlement: { enabled: false, everEnabled: false } };
const CLERK: BusinessSettings = {
  ...BUSINESS,
  permissions: { canEditMerchant: false, canEditPricing: false, isSuperAdmin: false },
};
const UNKNOWN: BusinessSettings = {
  ...BUSINESS,
  online: false,
  tenantPrint: null,
  tenantBaseUnit: null,
  tenantPackUnit: null,
  shopPurchasePricing: null,
  tenantBarcode: null,
};

export const scenes: Scenes = {
  设置: settings(),
  账号与门店: settings('account'),
  业务设置: settings('business'),
  赊账店的业务设置: settings('business', serving(WHOLESALE)),
  店员的业务设置: settings('business', serving(CLERK)),
  售价设置: settings('pricing'),
  打印与扫码: settings('device'),
  没有打印机: settings('device', {
    readSettings: async () => ({ ...VIEW, systemPrinters: [], systemPrinterDetails: [] }),
  }),
  小票: settings('tenant'),
  离线的小票: settings('tenant', { readSettings: async () => ({ ...VIEW, business: UNKNOWN }) }),
  基础资料: settings('master'),
  员工: settings('org-staff'),
  角色: settings('org-roles'),
  门店: settings('org-shops'),
  离线的员工: settings('org-staff', {
    readOrgAdmin: async () => ({ ...RECORD, online: false, staff: [], roles: [], permissionTree: {} }),
  }),
  账号服务: settings('services'),
};
