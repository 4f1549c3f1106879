import { HIDDEN_VALUE } from '@marwinto/shared/access';
import type { TodayDashboard } from '@marwinto/shared/bridge';
import { Figures, Notice, quantityText, ReportColumns, Sum, Sums } from '../../controls/index.ts';
import { salesTiles } from './tiles.tsx';

/** The figures of one day, the last one of the period. */
export function DayReport({ dashboard }: { readonly dashboard: TodayDashboard }) {
  const { day, todayWeighedQuantityText: weighedQuantityText, todayExpense: expense } = dashboard;
  return (
    <>
      <Notice tone="warning">{dashboard.doubt}</Notice>
      <h3>{day}</h3>
      <Figures
        look="large"
        items={salesTiles({
          salesAmount: dashboard.todaySalesAmount,
          grossProfit: dashboard.todayGrossProfit,
          totalQuantity: dashboard.todaySalesQuantity,
          orderCount: dashboard.todaySalesOrderCount,
          weighedQuantityText,
        })}
      />
      <ReportColumns size="s">
        <section>
          <h3>资金（不含作废）</h3>
          <Sums
            items={[
              { label: '收入', value: <Sum amount={dashboard.todayIncome} /> },
              { label: '支出', value: <Sum amount={expense && -expense} /> },
            ]}
          />
        </section>
        <section>
          <h3>当前库存</h3>
          <Sums
            items={[{ label: '数量', value: quantityText(dashboard.currentTotalStockText ?? HIDDEN_VALUE) }]}
          />
        </section>
      </ReportColumns>
    </>
  );
}
