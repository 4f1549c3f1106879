/*
 * Takes a sale's discount off its lines and derives unit prices from net amounts. The spreading is
 * left to the allocation used for reports; one function keeps the whole source line, and the other
 * builds on it and reduces the line to its id and amounts.
 */
import { roundUnitPrice } from '../money/quantity.ts';
import {
  allocateSalesReportAmounts,
  type ReportAmountLine,
  type ReportLine,
  type ReportOrder,
} from '../reports/amount-allocation.ts';
import { asPiecePrice, type PiecePrice } from '../units/pack.ts';

/** A line of a sale, less its share of the sale's discount. */
export interface SalesReturnLineAmounts {
  readonly lineBusinessId: string;
  readonly grossAmount: number;
  readonly discountAmount: number;
  readonly netAmount: number;
}

export function allocateSalesReturnLineAmounts(
  order: ReportOrder,
  lines: readonly ReportLine[],
): SalesReturnLineAmounts[] {
  return spreadSaleDiscount(order, lines).map(({ source, grossAmount, discountAmount, netAmount }) => ({
    lineBusinessId: source.lineBusinessId,
    grossAmount,
    discountAmount,
    netAmount,
  }));
}

/** Throws when the sale's totals disagree with its lines: then there is nothing to go by. */
export function spreadSaleDiscount<Line extends ReportLine>(
  order: ReportOrder,
  lines: readonly Line[],
): readonly ReportAmountLine<Line>[] {
  // Posed as a report of one sale without exchanges, so that only its own discount is spread.
  const sale = { orders: [order], orderDetails: lines, exchanges: [], outDetails: [], returnDetails: [] };
  return allocateSalesReportAmounts<Line>(sale).orderDetails;
}

export function returnUnitPriceFromNetAmount(netAmount: number, quantity: number): PiecePrice | undefined {
  const unitPrice = netAmount / quantity;
  // Stated as what must hold, so that NaN fails too: 0 / 0 gives no price, and neither does a
  // quotient that overflows.
  if (!(netAmount >= 0 && quantity > 0 && quantity < Infinity && unitPrice < Infinity)) return undefined;
  return asPiecePrice(roundUnitPrice(unitPrice));
}
