import { HIDDEN_VALUE } from '@marwinto/shared/access';
import type { TodayDashboard } from '@marwinto/shared/bridge';
import { formatQuantityTotal } from '@marwinto/shared/units';
import type { ReactNode, Ref } from 'react';
import { Icon, type IconName, Key, Notice, quantityText, Ridges, Sum } from '../../controls/index.ts';
import styles from './home.module.css';

export interface QuickAction {
  readonly id: string;
  readonly label: string;
  readonly icon: IconName;
  /** The digit that leads there with Ctrl. */
  readonly shortcut: number | undefined;
  readonly onClick: () => void;
}

export interface HomeDashboardProps {
  readonly ref: Ref<HTMLElement>;
  readonly today: string;
  /** Why the shown day may be the wrong one. */
  readonly warning: string;
  /** The day's figures; absent until they are read. */
  readonly day: TodayDashboard | undefined;
  readonly onReports?: (() => void) | undefined;
  readonly onProducts?: (() => void) | undefined;
  /** The last one is the corner. */
  readonly quickActions?: readonly QuickAction[];
}

/** The day's figures as far as the user may see them, and the ways into the daily work. */
export function HomeDashboard(props: HomeDashboardProps) {
  const { ref, today, warning, day, onReports, onProducts, quickActions = [] } = props;
  const amount = day?.todaySalesAmount ?? null;
  const sold = day ? soldText(day) : HIDDEN_VALUE;
  const stock = day ? stockText(day) : HIDDEN_VALUE;
  return (
    <section ref={ref} className={styles.home} aria-label="首页销售预览">
      <div className={styles.homeFigures}>
        <Ridges />
        <p>{today}</p>
        <Notice tone="warning">{day?.doubt}</Notice>
        <Notice tone="warning">{warning}</Notice>
        {(onReports || amount !== null) && (
          <Headline size="l" onClick={onReports}>
            <Sum amount={amount} />
            <span>今日净销售额</span>
            {day && showsOrderCount(day) && <span>{`今日已开 ${day.todaySalesOrderCount} 单`}</span>}
          </Headline>
        )}
        {(onReports || sold !== HIDDEN_VALUE) && (
          <Headline onClick={onReports}>
            <b>{sold}</b>
            <span>
              今日净销量
              {onReports && <Icon name="next" size={14} />}
            </span>
          </Headline>
        )}
        {(onProducts || stock !== HIDDEN_VALUE) && (
          <Headline onClick={onProducts}>
            <b>{stock}</b>
            <span>
              当前库存
              {onProducts && <Icon name="next" size={14} />}
            </span>
          </Headline>
        )}
      </div>
      {quickActions.length > 0 && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is for what is filled in.
        <div className={styles.homeWays} role="group" aria-label="常用业务入口">
          {quickActions.map(({ id, label, icon, shortcut, onClick }, index) => (
            <button
              // The corner keeps the keys, wherever it leads.
              key={index === quickActions.length - 1 ? 'corner' : id}
              type="button"
              aria-label={shortcut === undefined ? label : `${label} (Ctrl+${shortcut})`}
              data-autofocus={index === quickActions.length - 1 || undefined}
              onClick={onClick}
            >
              <Icon name={icon} size={24} />
              <span>{label}</span>
              {shortcut !== undefined && <Key>{`Ctrl ${shortcut}`}</Key>}
            </button>
          ))}
        </div>
      )}
    </section>
  );
}

interface HeadlineProps {
  readonly size?: 'l';
  /** Absent for whoever may not see what it counts. */
  readonly onClick: (() => void) | undefined;
  readonly children: ReactNode;
}

function Headline({ size, onClick, children }: HeadlineProps) {
  const look = { className: styles.headline, 'data-size': size };
  if (!onClick) return <div {...look}>{children}</div>;
  return (
    <button type="button" {...look} onClick={onClick}>
      {children}
    </button>
  );
}

function showsOrderCount(day: TodayDashboard): boolean {
  const figures = [day.todaySalesAmount, day.todaySalesQuantity, day.todaySalesOrderCount];
  return day.canViewSales !== false && figures.every((figure) => figure !== null);
}

function soldText({ todaySalesQuantity, todayWeighedQuantityText }: TodayDashboard): string {
  if (todaySalesQuantity === null) return HIDDEN_VALUE;
  return quantityText(
    todayWeighedQuantityText || formatQuantityTotal({ quantity: todaySalesQuantity }, { spaced: true }),
  );
}

function stockText(day: TodayDashboard): string {
  if (day.currentTotalStockText !== undefined) return quantityText(day.currentTotalStockText);
  if (day.currentTotalStock === null) return HIDDEN_VALUE;
  const unit = day.currentTotalStockUnit ?? day.currentTotalStockBaseUnitName ?? '';
  return quantityText(day.currentTotalStock) + unit;
}
