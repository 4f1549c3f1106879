/*
 * Decides whether an exchange linked to a sale may take goods back, and returns a verdict instead
 * of throwing. The sale as a whole is judged first, then the return lines of this exchange, and
 * last the quantities, summed over all active exchanges. The first refusal ends the check, so a
 * caller sees one reason even when several apply. Nothing is looked up here, so the totals are
 * only as complete as the return lines that the caller passes in.
 */
import {
  type CancellableDocument,
  isDocumentTerminalCancelled,
  SALES_VOID_CONFLICT_REASONS,
  type SalesVoidConflictReason,
} from '../documents/cancellation.ts';
import { SYNC_ERROR_CODES } from '../errors/sync-codes.ts';
import { plainDecimalText } from '../money/decimal-text.ts';
import { QUANTITY_DECIMAL_PLACES, quantityFromTicks, toQuantityTicks } from '../money/quantity.ts';

type Text = string | null | undefined;

export interface LinkedExchange {
  readonly billNo: string;
  readonly shopId: string;
  readonly customerId?: Text;
  readonly originalOrderId?: Text;
}

export interface OriginalSale extends CancellableDocument {
  readonly id: string;
  readonly billNo: string;
  readonly shopId: string;
  readonly customerId?: Text;
}

export interface OriginalSaleLine {
  readonly id: string;
  readonly skuBusinessId: string;
  /** In base units. */
  readonly quantity?: number | null | undefined;
}

export interface ActiveReturnLine {
  /** The exchange that holds the line. */
  readonly exchangeBillNo: string;
  /** The sold line that is returned, when the return names one. */
  readonly originalDetailId?: Text;
  /**
   * Compared with the bill number of the sale only when originalDetailId is set as well; null or
   * undefined skips the comparison.
   */
  readonly originalDetailBillNo?: Text;
  readonly skuBusinessId: string;
  readonly quantity?: number | null | undefined;
}

export interface LinkedSalesReturnFacts {
  readonly exchange: LinkedExchange;
  readonly originalOrder?: OriginalSale | null | undefined;
  readonly originalDetails: readonly OriginalSaleLine[];
  /** The return lines of all active exchanges of the sale, including the exchange being judged. */
  readonly allActiveReturnDetails: readonly ActiveReturnLine[];
}

export type LinkedSalesReturnVerdict =
  | { readonly ok: true }
  | {
      readonly ok: false;
      readonly code: typeof SYNC_ERROR_CODES.CAUSALITY_CONFLICT;
      readonly reason: SalesVoidConflictReason;
      readonly message: string;
      /**
       * Set only when the customers differ, the one refusal here that points at a field of the
       * exchange.
       */
      readonly field?: 'customerId';
    };

/** Whether an exchange may take goods back from the sale that it is linked to. */
export function evaluateLinkedSalesReturnInvariant({
  exchange,
  originalOrder: sale,
  originalDetails,
  allActiveReturnDetails,
}: LinkedSalesReturnFacts): LinkedSalesReturnVerdict {
  if (!sale) return refuse('unusableSale', '原销售单不可用，不能办理关联退换货');
  // Comes before the shop comparison, so a voided sale of another shop is reported as voided.
  if (isDocumentTerminalCancelled(sale)) {
    return refuse('unusableSale', `原销售单 ${sale.billNo} 已作废，不能办理关联退换货`);
  }
  if (sale.shopId !== exchange.shopId) {
    return refuse('unusableSale', `原销售单 ${sale.billNo} 门店与当前退换货单不一致`);
  }
  // Null, undefined and an empty string all count as no customer. Two documents without a customer
  // therefore match, while a sale without one and an exchange for c1 do not.
  if ((exchange.customerId ?? '') !== (sale.customerId ?? '')) {
    const message = '该退换货单关联原销售单，客户必须与原单一致';
    return { ...refuse('exchangeCustomerMismatch', message), field: 'customerId' };
  }

  const linesById = new Map(originalDetails.map((line) => [line.id, line]));
  // A Map keeps the last of several lines with the same SKU, so a return that names no sold line
  // is counted against that one.
  const linesBySku = new Map(originalDetails.map((line) => [line.skuBusinessId, line]));
  // Both maps hold the same line objects, so a sold line is one key in touched and returnedTicks
  // however it was found. An id that is not found gives undefined; there is no second try by SKU.
  const soldLineOf = ({ originalDetailId, skuBusinessId }: ActiveReturnLine) =>
    originalDetailId ? linesById.get(originalDetailId) : linesBySku.get(skuBusinessId);

  const touched = new Set<OriginalSaleLine>();
  // Only lines of the exchange being judged are validated here, so a bad line of an earlier
  // exchange does not block this one.
  for (const line of allActiveReturnDetails) {
    if (line.exchangeBillNo !== exchange.billNo) continue;
    const soldLine = soldLineOf(line);
    if (line.originalDetailId) {
      if (line.originalDetailBillNo != null && line.originalDetailBillNo !== sale.billNo) {
        return refuse('exchangeOriginalDetailInvalid', '退货明细关联的原销售明细不属于该原销售单');
      }
      // This also refuses an unknown id, because soldLine is then undefined and its SKU cannot
      // equal that of the line.
      if (soldLine?.skuBusinessId !== line.skuBusinessId) {
        return refuse('exchangeOriginalDetailInvalid', '退货明细关联的原销售明细无效或商品不匹配');
      }
    }
    // A line that names no sold line and whose SKU the sale did not sell ends up here without a
    // match. It is neither refused nor counted.
    if (soldLine) touched.add(soldLine);
  }

  const returnedTicks = new Map<OriginalSaleLine, number>();
  // This pass takes the lines of all exchanges, since they share what was sold. Ticks are added
  // instead of quantities, so that float errors cannot push a sum such as 0.1 + 0.2 over the
  // limit.
  for (const line of allActiveReturnDetails) {
    const soldLine = soldLineOf(line);
    if (!soldLine) continue;
    returnedTicks.set(soldLine, (returnedTicks.get(soldLine) ?? 0) + toQuantityTicks(line.quantity ?? 0));
  }
  // A sold line that earlier exchanges returned too often blocks this exchange only if it returns that line as well.
  for (const soldLine of touched) {
    const returned = returnedTicks.get(soldLine) ?? 0;
    // Returning exactly what was sold is allowed: with 3 sold, 2 + 1 passes and 2 + 1.5 is
    // refused. A missing sold quantity counts as 0.
    if (returned <= toQuantityTicks(soldLine.quantity ?? 0)) continue;
    const sold = plainDecimalText(soldLine.quantity ?? 0, QUANTITY_DECIMAL_PLACES);
    const total = plainDecimalText(quantityFromTicks(returned), QUANTITY_DECIMAL_PLACES);
    return refuse(
      'exchangeReturnQtyExceeded',
      `退货数量超过原销售单可退数量（原售 ${sold}，累计退货 ${total}）`,
    );
  }
  return { ok: true };
}

/**
 * The const assertion keeps ok as the literal false, which lets the result fit the refusing half
 * of the verdict type.
 */
function refuse(reason: keyof typeof SALES_VOID_CONFLICT_REASONS, message: string) {
  return {
    ok: false,
    code: SYNC_ERROR_CODES.CAUSALITY_CONFLICT,
    reason: SALES_VOID_CONFLICT_REASONS[reason],
    message,
  } as const;
}
