import { asCents, centsToYuan, safeDivide, safeMultiply, safeSubtract } from '../../money/amount.ts';
import { quantityFromTicks } from '../../money/quantity.ts';

/** The sums of a query over sales and exchanges, all integers. Returned goods count positive. */
export interface SalesOverviewSums {
  readonly orderCount: number;
  readonly orderRevenueCents: number;
  /** Less what was returned and discounted. */
  readonly exchangeRevenueCents: number;
  readonly orderQuantityTicks: number;
  readonly outQuantityTicks: number;
  readonly returnQuantityTicks: number;
  readonly orderCogsCents: number;
  readonly outCogsCents: number;
  readonly returnCogsCents: number;
}

export interface SalesOverview {
  readonly salesAmount: number;
  readonly orderCount: number;
  readonly totalQuantity: number;
  readonly profit: number;
  /** In per cent of the sales. */
  readonly profitRate: number;
}

export function buildSalesOverviewFromCents(sums: SalesOverviewSums): SalesOverview {
  const salesAmount = centsToYuan(asCents(sums.orderRevenueCents + sums.exchangeRevenueCents));
  const cost = centsToYuan(asCents(sums.orderCogsCents + sums.outCogsCents - sums.returnCogsCents));
  const profit = safeSubtract(salesAmount, cost);
  return {
    salesAmount,
    orderCount: sums.orderCount,
    totalQuantity: quantityFromTicks(
      sums.orderQuantityTicks + sums.outQuantityTicks - sums.returnQuantityTicks,
    ),
    profit,
    profitRate: profitRateOf(profit, salesAmount),
  };
}

/** In per cent; nothing without revenue. */
export function profitRateOf(profit: number, revenue: number): number {
  return revenue > 0 ? safeMultiply(safeDivide(profit, revenue, 4), 100) : 0;
}
