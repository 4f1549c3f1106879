import { HIDDEN_VALUE } from '@marwinto/shared/access';
import type { ReportFigure, ReportRange } from '@marwinto/shared/bridge';
import { safeAdd } from '@marwinto/shared/money';
import { type ReactNode, useState } from 'react';
import { type Addend, quantityText, ReportColumns, Sum, Sums, Toolbar } from '../../controls/index.ts';
import { useOnce } from '../../state/index.ts';
import { FigureBills } from '../bills/figure-bills.tsx';
import { ACCOUNT_FLOWS, AccountFlowBreakdown, AccountFlows } from '../breakdowns/account-flow-breakdown.tsx';
import { BreakdownToggle } from '../breakdowns/breakdown.tsx';
import {
  createPurchaseBreakdown,
  PurchaseBreakdown,
  SUPPLIER_RANKING,
} from '../breakdowns/purchase-breakdown.tsx';
import { Hint, WAITING } from '../hint.tsx';
import { useOtherFigures } from '../use-other-figures.ts';
import type { ReportView } from './reports.ts';

export interface PeriodSumsProps {
  readonly view: ReportView;
  readonly range: ReportRange;
}

/** The sums behind a period's figures, down to the bills. */
export function PeriodSums({ view, range }: PeriodSumsProps) {
  const flows = useOnce(() => new AccountFlows(range));
  const suppliers = useOnce(() => createPurchaseBreakdown(range));
  const [open, setOpen] = useState<ReportFigure>();
  const {
    returnAnalysis: sales,
    financeOverview: money,
    purchaseOverview: purchases,
    inventorySummary: stock,
  } = view;
  useOtherFigures(money, () => flows.refresh());
  useOtherFigures(purchases, () => suppliers.refresh());

  const sum = (label: string, amount: number | null, figure?: ReportFigure): Addend => ({
    label,
    value: <Sum amount={amount} />,
    ...(figure && {
      isOpen: open === figure,
      onToggle: () => setOpen(open === figure ? undefined : figure),
    }),
  });
  return (
    <>
      <ReportColumns size="s">
        <Part title="销售" figures={sales}>
          {({ grossSalesAmount, discountAmount, returnAmount, netAmount }) => (
            <Sums
              items={[
                sum('开单', grossSalesAmount, 'sold'),
                sum('优惠', -discountAmount, 'discounts'),
                sum('退货', -returnAmount, 'returned'),
                { ...sum('净销售额', netAmount), isTotal: true },
              ]}
            />
          )}
        </Part>
        <Part title="资金（不含作废）" figures={money}>
          {({ totalIncome, incomeBySource, totalExpense, expenseBySource }) => (
            <>
              <Sums
                items={[
                  ...incomeBySource.map(({ sourceName, amount }) => sum(sourceName, amount)),
                  { ...sum('收入', totalIncome), isTotal: incomeBySource.length > 0 },
                ]}
              />
              <Sums
                items={[
                  ...expenseBySource.map(({ sourceName, amount }) => sum(sourceName, -amount)),
                  { ...sum('支出', -totalExpense), isTotal: expenseBySource.length > 0 },
                ]}
              />
              <Toolbar>
                <BreakdownToggle label={ACCOUNT_FLOWS} breakdown={flows} />
              </Toolbar>
            </>
          )}
        </Part>
        <Part title="进货" figures={purchases}>
          {({ purchaseAmount, returnAmount }) => (
            <>
              <Sums
                items={[
                  sum('进货', safeAdd(purchaseAmount, returnAmount), 'purchased'),
                  sum('退货', -returnAmount, 'sentBack'),
                  { ...sum('进货净额', purchaseAmount), isTotal: true },
                ]}
              />
              <Toolbar>
                <BreakdownToggle label={SUPPLIER_RANKING} breakdown={suppliers} />
              </Toolbar>
            </>
          )}
        </Part>
        <Part title="库存" figures={stock}>
          {({ totalValue }) => (
            <Sums
              items={[
                { label: '数量', value: quantityText(view.dashboard?.currentTotalStockText ?? HIDDEN_VALUE) },
                sum('货值', totalValue),
              ]}
            />
          )}
        </Part>
      </ReportColumns>
      {open && (
        <FigureBills
          key={open}
          figure={open}
          range={range}
          figures={open === 'purchased' || open === 'sentBack' ? purchases : sales}
        />
      )}
      <ReportColumns>
        <PurchaseBreakdown breakdown={suppliers} />
        <AccountFlowBreakdown flows={flows} />
      </ReportColumns>
    </>
  );
}

interface PartProps<Figures> {
  readonly title: string;
  /** Null when the user may not see the figures, absent while they are on their way. */
  readonly figures: Figures | null | undefined;
  readonly children: (figures: Figures) => ReactNode;
}

function Part<Figures>({ title, figures, children }: PartProps<Figures>) {
  if (figures === null) return null;
  return (
    <section>
      <h3>{title}</h3>
      {figures ? children(figures) : <Hint>{WAITING}</Hint>}
    </section>
  );
}
