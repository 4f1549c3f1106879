import type { TodayDashboard } from '@marwinto/shared/bridge';
import { Store } from '../../state/index.ts';
import type { Scenes } from '../../testing/scene.ts';
import { TILL_STATE } from '../../testing/till.ts';
import {
  type LatestRequests,
  type WorkspaceNavigation,
  WorkspaceNavigationContext,
} from '../../workspaces/index.ts';
import { Home } from './home.tsx';

const nothing = (): void => undefined;

const CASHIER: WorkspaceNavigation = {
  permissions: ['sales.create'],
  requests: new Store<LatestRequests>({}),
  canOpen: (id) => id === 'sales',
  open: nothing,
  openWith: nothing,
  createProduct: nothing,
  leaveProductForm: nothing,
  setDirty: nothing,
  settingsLoaded: nothing,
  updateSession: nothing,
};

/** The day of a user without rights. Figures that she may not see are null. */
const DAY: TodayDashboard = {
  day: TILL_STATE.today,
  shopId: 's1',
  canViewSales: false,
  canViewAccount: false,
  canViewCost: false,
  canViewProfit: false,
  canViewInventory: false,
  todaySalesAmount: null,
  todaySalesQuantity: null,
  todaySalesOrderCount: null,
  todayGrossProfit: null,
  currentTotalStock: null,
  todayIncome: null,
  todayExpense: null,
};

export const scenes: Scenes = {
  收银员: {
    render: () => (
      <WorkspaceNavigationContext value={CASHIER}>
        <Home till={new Store(TILL_STATE)} />
      </WorkspaceNavigationContext>
    ),
    answers: { readTodayDashboard: async () => DAY },
  },
};
