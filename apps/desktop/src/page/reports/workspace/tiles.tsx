import { HIDDEN_VALUE } from '@marwinto/shared/access';
import type { ReactNode } from 'react';
import { type NamedFigure, quantityText, Sum } from '../../controls/index.ts';

/** Null: the user may not see it. Absent: it is on its way. */
export interface Sales {
  readonly salesAmount?: number | null;
  readonly grossProfit?: number | null;
  readonly profitRate?: number | null;
  /** Shown only where they are told. */
  readonly expenses?: number;
  readonly totalQuantity?: number | null;
  readonly weighedQuantityText?: string | undefined;
  readonly orderCount?: number | null;
}

/** What was sold. The first figure is the one that the others belong to. */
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
