/*
 * Sets up the report page in the states that tests and viewers open by name. A scene pairs a
 * render function with the answers of the application, and most scenes change one answer of the
 * shared fixtures. The tests can replace answers once more when they show a scene.
 */
import { DocumentWayContext } from '../bills/index.ts';
import { Store } from '../state/index.ts';
import type { Answers, Scene, Scenes } from '../testing/scene.ts';
import { TILL_STATE } from '../testing/till.ts';
import { ANSWERS, REPORTS } from './testing/reports.ts';
import { ReportsAdmin, type ReportsAdminProps } from './workspace/reports-admin.tsx';

/**
 * Props and answers given here win over the defaults, because they are spread last. The document
 * context gets a function that does nothing, so links can be drawn without a shell.
 */
const reports = (props: Partial<ReportsAdminProps> = {}, answers: Answers = {}): Scene => ({
  render: () => (
    <DocumentWayContext value={() => () => undefined}>
      <ReportsAdmin
        label="经营报表"
        initialSubTab="reports"
        till={new Store(TILL_STATE)}
        permissions={['*']}
        {...props}
      />
    </DocumentWayContext>
  ),
  answers: { ...ANSWERS, ...answers },
});

/**
 * A promise that never settles keeps a read in its waiting state for as long as the scene is
 * shown.
 */
const forever = () => new Promise<never>(() => undefined);

export const scenes: Scenes = {
  经营报表: reports(),
  当日: reports({ initialSubTab: 'dashboard' }),
  畅销滞销: reports({ label: '畅销滞销', initialSubTab: 'ranking' }),
  /** Only the quick figures have arrived. */
  一年的报表: reports(
    {},
    {
      // Requests for any part but the money stay pending, so the page is held halfway.
      readBusinessReports: async (filter) =>
        filter.part === 'money' ? { ...REPORTS, filter } : await forever(),
    },
  ),
  看不到成本: reports(
    {},
    {
      // Hidden figures are null, not 0, and Sum prints its mask for null. Sales amount and
      // quantities remain visible.
      readBusinessReports: async (filter) => ({
        ...REPORTS,
        filter,
        salesOverview: REPORTS.salesOverview && {
          ...REPORTS.salesOverview,
          costAmount: null,
          grossProfit: null,
          profitRate: null,
        },
        purchaseOverview: null,
        inventorySummary: REPORTS.inventorySummary && { ...REPORTS.inventorySummary, totalValue: null },
      }),
    },
  ),
  还没有生意: reports(
    {},
    {
      // Empty lists and zeros mean that the answer has come, so the page says that nothing was
      // sold instead of waiting.
      readBusinessReports: async (filter) => ({
        ...REPORTS,
        filter,
        salesOverview: REPORTS.salesOverview && {
          ...REPORTS.salesOverview,
          salesAmount: 0,
          grossProfit: 0,
          profitRate: 0,
          totalQuantity: 0,
          orderCount: 0,
        },
        staffSales: [],
        financeOverview: {
          totalIncome: 0,
          totalExpense: 0,
          incomeBySource: [],
          expenseBySource: [],
          incomeByPaymentMethod: [],
        },
      }),
    },
  ),
  单据有误: reports(
    {},
    {
      readBusinessReports: async (filter) => ({
        ...REPORTS,
        filter,
        salesOverview: REPORTS.salesOverview && {
          ...REPORTS.salesOverview,
          doubt: '单据 SO-20261221-151203-9hd 的合计与明细不一致，请核对',
        },
      }),
    },
  ),
};
