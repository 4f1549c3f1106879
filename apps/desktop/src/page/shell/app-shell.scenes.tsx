import type { SessionSnapshot } from '@marwinto/shared/bridge';
import { DASHBOARD } from '../reports/testing/reports.ts';
import { telling } from '../testing/fake-desktop.ts';
import type { Answers, Scenes } from '../testing/scene.ts';
import { TILL_STATE } from '../testing/till.ts';
import { AccountScreen } from './account-screen.tsx';

const SESSION: SessionSnapshot = {
  userId: 'u1',
  name: '林晓燕',
  tenantId: 't1',
  isSuperAdmin: true,
  shop: '四季青一店',
  shopId: 's1',
  permissions: ['*'],
  shops: [
    { id: 's1', name: '四季青一店', isDefault: true },
    { id: 's2', name: '意法二店', isDefault: false },
  ],
  pending: false,
  canReadCatalog: true,
  needsPasswordSetup: false,
};

const TILL = { ...TILL_STATE, pendingDocuments: 3 };

const answers: Answers = {
  currentSession: async () => SESSION,
  getConnectivityState: async () => true,
  readTill: async () => TILL,
  readTodayDashboard: async (day) => ({ ...DASHBOARD, day }),
  readSettings: () => Promise.reject(new Error('网络不可用')),
  logout: async () => undefined,
  assertNoPendingChanges: async () => ({ ok: true }),
};

function opened(different: Answers): Scenes[string] {
  return { frame: 'window', render: () => <AccountScreen />, answers: { ...answers, ...different } };
}

/** The server refuses the login when the last bills are to go out. */
function refusedOnLeaving(): Answers {
  let session: SessionSnapshot | null = SESSION;
  return {
    currentSession: async () => session,
    assertNoPendingChanges: () => {
      session = null;
      return Promise.reject(new Error('请先完成登录'));
    },
  };
}

const PENDING_TRADE = { operationId: 'o1', table: 'sales_orders', billNo: 'SO-1', confirmed: false };

export const scenes: Scenes = {
  首页: opened({}),
  首次同步: opened({
    currentSession: async () => ({ ...SESSION, pending: true }),
    readTill: () => new Promise(() => undefined),
  }),
  切换门店: opened({
    readTill: () => new Promise(() => undefined),
  }),
  待确认收银: opened({
    readTill: async () => ({
      ...TILL,
      pendingRetailList: [PENDING_TRADE],
      syncNotices: [
        {
          id: 'n1',
          label: '销售单 SO-20261222-171240-f8d',
          reason: '单号已被占用，改为 SO-20261222-171240-f8e',
          at: 1_798_000_000_000,
          seen: false,
        },
      ],
    }),
    recoverRetailPending: async () =>
      telling(TILL, { confirmed: [PENDING_TRADE], rejected: [], needsReview: [] }),
    acknowledgeSyncNotices: async () => telling(TILL, undefined),
  }),
  读取失败: opened({
    readTill: () => Promise.reject(new Error('目录数据库迁移失败，原库及待传单已保留。请导出诊断交给客服。')),
  }),
  退出时登录失效: opened(refusedOnLeaving()),
  设置密码: opened({
    currentSession: async () => ({ ...SESSION, needsPasswordSetup: true }),
    setupInitialPassword: async () => SESSION,
  }),
  无开单权限: opened({ currentSession: async () => ({ ...SESSION, canReadCatalog: false }) }),
};
