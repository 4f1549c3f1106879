import { roundUnitPrice } from '../money/quantity.ts';
import { allocateSalesReportAmounts, type SalesReportSlices } from '../reports/amount-allocation.ts';
import { asPiecePrice, type PiecePrice } from '../units/pack.ts';

type SaleHead = SalesReportSlices['orders'][number];
type SaleLine = SalesReportSlices['orderDetails'][number];

/** A line of a sale, less its share of the sale's discount. */
export interface SalesReturnLineAmounts {
  readonly lineBusinessId: string;
  readonly grossAmount: number;
  readonly discountAmount: number;
  readonly netAmount: number;
}

/** Throws when the sale's totals disagree with its lines: then there is nothing to go by. */
export function allocateSalesReturnLineAmounts(
  order: SaleHead,
  lines: readonly SaleLine[],
): SalesReturnLineAmounts[] {
  const { orderDetails } = allocateSalesReportAmounts({
    orders: [order],
    orderDetails: lines,
    exchanges: [],
    outDetails: [],
    returnDetails: [],
  });
  return orderDetails.map(({ source, grossAmount, discountAmount, netAmount }) => ({
    lineBusinessId: source.lineBusinessId,
    grossAmount,
    discountAmount,
    netAmount,
  }));
}

export function returnUnitPriceFromNetAmount(netAmount: number, quantity: number): PiecePrice | undefined {
  const unitPrice = netAmount / quantity;
  if (!(netAmount >= 0 && quantity > 0 && quantity < Infinity && unitPrice < Infinity)) return undefined;
  return asPiecePrice(roundUnitPrice(unitPrice));
}
