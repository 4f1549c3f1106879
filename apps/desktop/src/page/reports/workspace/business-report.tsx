/*
 * Lays out the figures of a period: warning and tiles above, sellers beside payment methods, and
 * below them the bills of a chosen seller and the sums. The chosen seller is the sole state here;
 * the rest is derived from the view on each render. Parts of the view may be undefined while they
 * are on their way, which shows as a waiting hint.
 */
import type { ReportRange } from '@marwinto/shared/bridge';
import { useState } from 'react';
import { Figures, Notice, ReportColumns } from '../../controls/index.ts';
import { StaffBills } from '../bills/staff-bills.tsx';
import { Hint, WAITING } from '../hint.tsx';
import { PeriodSums } from './period-sums.tsx';
import type { ReportView } from './reports.ts';
import { type Share, Shares } from './shares.tsx';
import { salesTiles } from './tiles.tsx';

export interface BusinessReportProps {
  readonly view: ReportView;
  readonly range: ReportRange;
}

/** The results of a period by seller and by payment method, with the sums behind them. */
export function BusinessReport({ view, range }: BusinessReportProps) {
  const [staffId, setStaffId] = useState<string>();
  const { salesOverview, purchaseOverview, staffSales, financeOverview } = view;
  // As a React key, the period remounts the bills and sums when it changes, which closes what was
  // open. A refresh within the period keeps them.
  const key = `${range.startDay} ${range.endDay}`;
  // Looked up afresh, so the bills vanish if the seller is no longer among the figures.
  const staff = staffSales?.find((each) => each.staffId === staffId);
  const sellers = staffSales?.map(
    ({ staffId: id, staffName: name, salesAmount: amount }): Share => ({ id, name, amount }),
  );
  // Mapping makes a new array, so sorting leaves the view untouched. Null finances hide the
  // section, undefined ones show the hint.
  const methods = financeOverview?.incomeByPaymentMethod
    .map(({ method: id, methodName: name, amount }): Share => ({ id, name, amount }))
    .sort((left, right) => right.amount - left.amount);
  // Just the expense source counts, 38,620 of the fixture's 418,620; without such a row it is 0.
  const expenses = financeOverview?.expenseBySource.find(({ source }) => source === 'expense');
  // Both lists share one scale, 512,300 in the fixture. The 1 keeps it above zero when there are
  // no amounts.
  const largest = Math.max(...[...(sellers ?? []), ...(methods ?? [])].map(({ amount }) => amount), 1);
  return (
    <>
      <Notice tone="warning">{salesOverview?.doubt ?? purchaseOverview?.doubt}</Notice>
      <Figures
        look="large"
        items={salesTiles({ ...salesOverview, ...(financeOverview && { expenses: expenses?.amount ?? 0 }) })}
      />
      <ReportColumns>
        <section>
          <h3>店员业绩（未减退货）</h3>
          {sellers ? (
            <Shares
              label="店员业绩"
              shares={sellers}
              largest={largest}
              open={staffId}
              onOpen={(id) => setStaffId(id === staffId ? undefined : id)}
              empty="期间暂无销售"
            />
          ) : (
            <Hint>{WAITING}</Hint>
          )}
        </section>
        {financeOverview !== null && (
          <section>
            <h3>收款方式（未减退款）</h3>
            {methods ? (
              <Shares label="收款方式" shares={methods} largest={largest} empty="期间暂无收款" />
            ) : (
              <Hint>{WAITING}</Hint>
            )}
          </section>
        )}
      </ReportColumns>
      {staff && <StaffBills key={`${staffId} ${key}`} staff={staff} range={range} />}
      <PeriodSums key={key} view={view} range={range} />
    </>
  );
}
