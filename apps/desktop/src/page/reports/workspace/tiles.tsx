import { HIDDEN_VALUE } from '@marwinto/shared/access';
import type { ReactNode } from 'react';
import { type NamedFigure, quantityText, Sum } from '../../controls/index.ts';

/** The figures of sales. Null when the user may not see one, absent while it is on its way. */
export interface Sales {
  readonly salesAmount?: number | null;
  readonly grossProfit?: number | null;
  readonly profitRate?: number | null;
  /** Absent on reports without expenses. */
  readonly expenses?: number;
  readonly totalQuantity?: number | null;
  readonly weighedQuantityText?: string | undefined;
  readonly orderCount?: number | null;
}

/** The figures of the sales. The others explain the first one. */
export function salesTiles(sales: Sales): readonly NamedFigure[] {
  const { salesAmount, grossProfit, profitRate, expenses, totalQuantity, weighedQuantityText, orderCount } =
    sales;
  const tiles: readonly (readonly [label: string, value: ReactNode])[] = [
    ['净销售额', <Sum key="amount" amount={salesAmount} />],
    [
      '毛利',
      <>
        <Sum amount={grossProfit} />
        {typeof profitRate === 'number' && <small>{`${profitRate.toFixed(1)}%`}</small>}
      </>,
    ],
    ...(expenses === undefined ? [] : [['日常支出', <Sum key="expenses" amount={expenses} />] as const]),
    ['件数', countText(weighedQuantityText ?? totalQuantity)],
    ['单数', countText(orderCount)],
  ];
  return tiles.map(([label, value]) => ({ label: `${label}：`, value, tone: 'sales' }));
}

function countText(count: number | string | null | undefined): string {
  return quantityText(count === null ? HIDDEN_VALUE : count);
}
