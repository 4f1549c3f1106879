import { type Refusal, refuse } from '../errors/refusal.ts';
import type { OriginalPointsLine } from '../finance/points-returns.ts';
import { amountsEqual, safeAdd, toCents } from '../money/amount.ts';
import { addQuantities } from '../money/quantity.ts';
import {
  allocateSalesReportAmounts,
  type ReportExchange,
  type ReportLine,
  type ReportOrder,
} from '../reports/amount-allocation.ts';
import {
  indexOriginalSaleLines,
  type OriginalSaleLineIndex,
  refundableLineAmount,
  type SaleLineVersion,
  STORED_VALUE_METHOD,
} from '../retail/settlement.ts';
import { spreadSaleDiscount } from './return-prefill.ts';

export interface ReturnedItem {
  /** The id of any version of the original line. */
  readonly originalDetailId?: string | null | undefined;
  readonly skuBusinessId?: string | null | undefined;
}

export interface SkuLineVersion extends SaleLineVersion {
  readonly skuBusinessId: string;
}

/** A line of the original sale, less its share of the sale's discount. */
export type OriginalDiscountedLine = OriginalPointsLine;

type Method = string | null | undefined;

interface SaleLine extends ReportLine {
  readonly id: string;
}

interface ReturnLine extends ReportLine {
  readonly originalDetailId?: string | null | undefined;
}

/** The sale as it was made: the first version of its header, which agrees with the first versions of its lines. */
interface OriginalSale {
  readonly originalOrder: ReportOrder;
  readonly originalOpeningDetails: readonly SaleLine[];
}

export interface CumulativeReturnInput extends OriginalSale {
  readonly openingIdByEventId: ReadonlyMap<string, string>;
  readonly touchedOpeningIds: readonly string[];
  /** The exchanges in force against the sale, the one being recorded among them, with all their lines. */
  readonly activeExchanges: readonly ReportExchange[];
  readonly activeReturnDetails: readonly ReturnLine[];
  readonly activeOutDetails: readonly ReportLine[];
}

/** The customer's debts before the return. */
export interface ReturnDebt {
  /** The customer's whole debt to the shop. */
  readonly owed?: number | undefined;
  /** The unpaid part of the sale that the goods come from. When the sale is unknown, the whole debt counts instead. */
  readonly unpaidOfSale?: number | undefined;
}

interface RefundContext extends ReturnDebt {
  readonly retailEnabled: boolean;
  /** How the original sale was paid, when it was paid in full. */
  readonly originalOrderMethod?: Method;
  readonly paymentMethod?: Method;
  readonly netAmount: number;
}

const LINE_NOT_LINKED = '请关联原单商品行';
const SALE_UNPAID = '原单尚未付清，零售模式下不能退款，请作废原单后重新开单';
const CUSTOMER_OWES = '客户还有欠款，零售模式下没付清的商品不能退成储值，请在「销售记录」中找到原单办理退货';

/** Finds the original line of each returned item, in the order of the items. */
export function resolveLinkedReturnLineIds<Row extends SkuLineVersion>(input: {
  readonly returnItems: readonly ReturnedItem[];
  readonly originalDetailsHistory: readonly Row[];
}):
  | ({
      readonly ok: true;
      readonly resolvedOriginalDetailIds: readonly string[];
    } & OriginalSaleLineIndex<Row>)
  | Refusal {
  if (input.returnItems.length === 0) return refuse(LINE_NOT_LINKED);
  const index = indexOriginalSaleLines(input.originalDetailsHistory);
  const openingsBySku = Map.groupBy(index.openings, ({ skuBusinessId }) => skuBusinessId);

  const resolvedOriginalDetailIds: string[] = [];
  for (const { originalDetailId, skuBusinessId } of input.returnItems) {
    const ofSku = openingsBySku.get(skuBusinessId ?? '') ?? [];
    const linkedId = originalDetailId && index.openingIdByEventId.get(originalDetailId);
    const candidates = originalDetailId ? ofSku.filter(({ id }) => id === linkedId) : ofSku;
    if (candidates.length > 1) return refuse('原单存在多条同规格商品行，请指定原单明细');
    const [opening] = candidates;
    if (!opening) return refuse(LINE_NOT_LINKED);
    resolvedOriginalDetailIds.push(opening.id);
  }
  return { ok: true, ...index, resolvedOriginalDetailIds };
}

/** Refunds of sales made under retail settlement keep its rules after the mode is switched off. */
export function shouldEnforceRetailReturnRefundPolicy(
  input: RefundContext & { readonly retailEverEnabled: boolean },
): boolean {
  const { retailEnabled, retailEverEnabled, originalOrderMethod, paymentMethod, netAmount } = input;
  const isHistoricalRefund = retailEverEnabled && !!originalOrderMethod && netAmount < 0;
  const movesStoredValue =
    originalOrderMethod === STORED_VALUE_METHOD || paymentMethod === STORED_VALUE_METHOD;
  return retailEnabled || isHistoricalRefund || movesStoredValue;
}

/** Throws when the sale's totals disagree with its lines. */
export function computeOriginalSaleDiscountedLines(sale: OriginalSale): OriginalDiscountedLine[] {
  const lines = spreadSaleDiscount(sale.originalOrder, sale.originalOpeningDetails);
  return lines.map(({ source, netAmount }) => ({
    id: source.id,
    lineBusinessId: source.lineBusinessId,
    quantity: Number(source.quantity),
    netAmount,
  }));
}

/** The refund left after the goods have paid off the customer's debt. In retail mode debts stay as they are. */
export function refundAfterDebt(refund: RefundContext): number {
  const { retailEnabled, paymentMethod, netAmount, owed = 0 } = refund;
  if (retailEnabled || paymentMethod === STORED_VALUE_METHOD) return netAmount;
  return Math.min(0, safeAdd(netAmount, Math.max(0, owed)));
}

export function evaluateRetailReturnRefundMethod(
  input: RefundContext & { readonly paidAmount: number; readonly walkIn?: boolean | undefined },
): { readonly ok: true } | Refusal {
  const { originalOrderMethod, netAmount, unpaidOfSale, owed = 0 } = input;
  if (toCents(netAmount) >= 0) return { ok: true };
  if (!originalOrderMethod && input.walkIn) return refuse('散户退款需要可核实的原单');
  if (!originalOrderMethod && !input.retailEnabled) return refuse('关闭零售后需要可核实原支付方式');
  // Unpaid goods must not be refunded as stored value, because it can be spent like money.
  if (!originalOrderMethod && (unpaidOfSale ?? owed) > 0) {
    return refuse(unpaidOfSale === undefined ? CUSTOMER_OWES : SALE_UNPAID);
  }
  if (!amountsEqual(input.paidAmount, refundAfterDebt(input))) return refuse('原路退款须全额结清');
  const refundMethod = originalOrderMethod || STORED_VALUE_METHOD;
  return input.paymentMethod === refundMethod ? { ok: true } : refuse('退款方式与原单不一致');
}

/** Requires the refunds of each touched line to equal the returned share of its net amount, to the cent. */
export function evaluateCumulativeReturnRefundAllowance(
  input: CumulativeReturnInput,
): { readonly ok: true; readonly originalDiscountedLines: readonly OriginalDiscountedLine[] } | Refusal {
  const originalDiscountedLines = computeOriginalSaleDiscountedLines(input);
  const lineById = new Map(originalDiscountedLines.map((line) => [line.id, line]));
  const returns = returnsByOpening(input);

  for (const openingId of input.touchedOpeningIds) {
    const line = lineById.get(openingId);
    if (!line) return refuse(LINE_NOT_LINKED);
    const { quantity, refundedCents } = returns.get(openingId) ?? NOTHING_RETURNED;
    const allowance = refundAllowance(line, quantity);
    if (allowance === undefined) return refuse('退货数量超出原单可退范围');
    if (refundedCents !== toCents(allowance)) return refuse('退款金额须与原商品累计折后可退金额一致');
  }
  return { ok: true, originalDiscountedLines };
}

const NOTHING_RETURNED = { quantity: 0, refundedCents: 0 };

/** The returned quantity and the refunded money of each original line. */
function returnsByOpening(input: CumulativeReturnInput): Map<string, typeof NOTHING_RETURNED> {
  const { returnDetails } = allocateSalesReportAmounts<ReturnLine>({
    orders: [],
    orderDetails: [],
    exchanges: input.activeExchanges,
    outDetails: input.activeOutDetails,
    returnDetails: input.activeReturnDetails,
  });
  const returns = new Map<string, typeof NOTHING_RETURNED>();
  for (const { source, netAmount } of returnDetails) {
    const openingId = source.originalDetailId && input.openingIdByEventId.get(source.originalDetailId);
    if (!openingId) continue;
    const before = returns.get(openingId) ?? NOTHING_RETURNED;
    returns.set(openingId, {
      quantity: addQuantities(before.quantity, Number(source.quantity)),
      refundedCents: before.refundedCents - toCents(netAmount),
    });
  }
  return returns;
}

function refundAllowance(line: OriginalDiscountedLine, returnedQuantity: number): number | undefined {
  try {
    return refundableLineAmount(line.netAmount, line.quantity, returnedQuantity, 0);
  } catch {
    // A line that can't be priced, for whatever reason, has nothing to refund.
    return undefined;
  }
}

export function evaluateRetailReturnRefundPolicy(
  input: CumulativeReturnInput &
    RefundContext & { readonly retailEverEnabled: boolean; readonly paidAmount: number },
):
  | {
      readonly ok: true;
      readonly enforceRefundPolicy: boolean;
      readonly originalDiscountedLines: readonly OriginalDiscountedLine[];
    }
  | (Refusal & { readonly enforceRefundPolicy: true }) {
  if (!shouldEnforceRetailReturnRefundPolicy(input)) {
    const originalDiscountedLines = computeOriginalSaleDiscountedLines(input);
    return { ok: true, enforceRefundPolicy: false, originalDiscountedLines };
  }
  const method = evaluateRetailReturnRefundMethod({ ...input, walkIn: false });
  const verdict = method.ok ? evaluateCumulativeReturnRefundAllowance(input) : method;
  return { ...verdict, enforceRefundPolicy: true };
}
