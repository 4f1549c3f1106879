import { subtractQuantities } from '../../money/quantity.ts';
import {
  allocatePurchaseReportAmounts,
  allocateSalesReportAmounts,
  type PurchaseReportSlices,
  type ReportLine,
  type SalesReportSlices,
} from '../amount-allocation.ts';
import { sumAmounts, sumQuantities } from './sums.ts';

/** The goods traded with one partner. */
export interface PartnerGoodsSummary {
  readonly discountAmount: number;
  /** The goods sold to the customer or bought from the supplier, before discounts. */
  readonly primaryAmount: number;
  readonly primaryQuantity: number;
  readonly returnAmount: number;
  readonly returnQuantity: number;
  readonly netAmount: number;
  readonly netQuantity: number;
}

export function computeCustomerGoodsSummaryFromSalesSlices(slices: SalesReportSlices): PartnerGoodsSummary {
  const { discountAmount, netAmount } = allocateSalesReportAmounts(slices);
  const primary = [...slices.orderDetails, ...slices.outDetails];
  return { ...sumGoods(primary, slices.returnDetails), discountAmount, netAmount };
}

export function computeSupplierGoodsSummaryFromPurchaseSlices(
  slices: PurchaseReportSlices,
): PartnerGoodsSummary {
  const { discountAmount, netAmount } = allocatePurchaseReportAmounts(slices);
  return { ...sumGoods(slices.orderDetails, slices.returnDetails), discountAmount, netAmount };
}

function sumGoods(primary: readonly ReportLine[], returned: readonly ReportLine[]) {
  const quantityOf = (lines: readonly ReportLine[]) => sumQuantities(lines, ({ quantity }) => quantity);
  const amountOf = (lines: readonly ReportLine[]) => sumAmounts(lines, ({ amount }) => amount);
  const [primaryQuantity, returnQuantity] = [quantityOf(primary), quantityOf(returned)];
  return {
    primaryAmount: amountOf(primary),
    primaryQuantity,
    returnAmount: amountOf(returned),
    returnQuantity,
    netQuantity: subtractQuantities(primaryQuantity, returnQuantity),
  };
}
