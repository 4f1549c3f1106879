import { asCents, type Cents, centsToYuan, toCents } from '../money/amount.ts';
import { apportionByWeight } from '../money/apportion.ts';
import { isFiniteNumber } from '../money/decimal.ts';
import { sqlRoundHalfUpCents } from '../money/sql-amounts.ts';
import { isNonBlankText } from '../text/values.ts';

export interface ReportDocument {
  readonly tenantId: string;
  readonly billNo: string;
}

/** The header of a sales order or of a purchase order. */
export interface ReportOrder extends ReportDocument {
  readonly totalAmount: number;
  readonly discountAmount: number;
  readonly finalAmount: number;
}

export interface ReportExchange extends ReportDocument {
  readonly outTotalAmount: number;
  readonly returnTotalAmount: number;
  readonly discountAmount: number;
  /** Negative when the shop pays money back. */
  readonly netAmount: number;
}

export interface ReportSupplier {
  readonly supplierId: string;
  readonly supplierName: string;
}

/** Amount and quantity are positive on return lines too. */
export interface ReportLine extends ReportDocument {
  readonly lineBusinessId: string;
  readonly amount: number;
  readonly quantity?: number | null | undefined;
  readonly totalCost?: number | null | undefined;
  readonly unitCostSnapshot?: number | null | undefined;
  readonly packUnitName?: string | null | undefined;
  readonly packRatio?: number | null | undefined;
  readonly isPackPrice?: boolean | null | undefined;
}

export interface SalesReportSlices<Line extends ReportLine = ReportLine> {
  readonly orders: readonly ReportOrder[];
  readonly orderDetails: readonly Line[];
  readonly exchanges: readonly ReportExchange[];
  readonly outDetails: readonly Line[];
  readonly returnDetails: readonly Line[];
}

export interface PurchaseReportSlices<Line extends ReportLine = ReportLine> {
  readonly orders: readonly (ReportOrder & ReportSupplier)[];
  readonly orderDetails: readonly Line[];
  readonly returns: readonly (ReportDocument & ReportSupplier & { readonly totalAmount: number })[];
  readonly returnDetails: readonly Line[];
}

/** `grossAmount` and `netAmount` are negative on return lines; the discount share never is. */
export interface ReportAmountLine<Line extends ReportLine = ReportLine> {
  /** The very record that was passed in: callers key maps by it. */
  readonly source: Line;
  readonly grossAmount: number;
  readonly discountAmount: number;
  readonly netAmount: number;
}

interface ReportTotals {
  readonly netAmount: number;
  readonly discountAmount: number;
}

export interface SalesReportAmounts<Line extends ReportLine = ReportLine> extends ReportTotals {
  readonly orderDetails: readonly ReportAmountLine<Line>[];
  readonly outDetails: readonly ReportAmountLine<Line>[];
  readonly returnDetails: readonly ReportAmountLine<Line>[];
}

export interface PurchaseReportAmounts<Line extends ReportLine = ReportLine> extends ReportTotals {
  readonly orderDetails: readonly ReportAmountLine<Line>[];
  readonly returnDetails: readonly ReportAmountLine<Line>[];
}

export class ReportDataError extends Error {
  override readonly name = 'ReportDataError';
  readonly code = 'REPORT_DATA_INVALID';
  /** The document at fault, where the check knows it. */
  readonly billNo?: string;
  readonly userMessage?: string;

  constructor(message: string, billNo?: string) {
    super(message);
    if (!billNo) return;
    this.billNo = billNo;
    this.userMessage = `单据 ${billNo} 的合计与明细不一致，报表无法统计`;
  }
}

interface LineCents<Line> {
  readonly source: Line;
  readonly cents: Cents;
}

interface DocumentGroup<Header, Line> {
  readonly header: Header;
  readonly lines: LineCents<Line>[];
}

/** 1 for goods that go to the customer or come from the supplier, -1 for goods that are returned. */
type Direction = 1 | -1;

export function allocateSalesReportAmounts<Line extends ReportLine = ReportLine>(
  slices: SalesReportSlices<Line>,
): SalesReportAmounts<Line> {
  const orderDetails = allocateOrders(slices.orders, slices.orderDetails);
  const outGroups = groupByDocument(slices.exchanges, slices.outDetails);
  const returnGroups = groupByDocument(slices.exchanges, slices.returnDetails);

  const outDetails: ReportAmountLine<Line>[] = [];
  const returnDetails: ReportAmountLine<Line>[] = [];
  for (const [key, { header, lines: outLines }] of outGroups) {
    const returnLines = returnGroups.get(key)?.lines ?? [];
    blaming(header, () => {
      const { outShare, returnShare } = checkExchange(header, outLines, returnLines);
      outDetails.push(...spreadDiscount(outLines, outShare, 1));
      returnDetails.push(...spreadDiscount(returnLines, returnShare, -1));
    });
  }
  return { orderDetails, outDetails, returnDetails, ...totalsOf(orderDetails, outDetails, returnDetails) };
}

export function allocatePurchaseReportAmounts<Line extends ReportLine = ReportLine>(
  slices: PurchaseReportSlices<Line>,
): PurchaseReportAmounts<Line> {
  const orderDetails = allocateOrders(slices.orders, slices.orderDetails);
  const returnDetails: ReportAmountLine<Line>[] = [];
  for (const { header, lines } of groupByDocument(slices.returns, slices.returnDetails).values()) {
    blaming(header, () => {
      const total = moneyCents(header.totalAmount, 'totalAmount');
      assertMatches(total, grossOf(lines), 'purchase return totalAmount');
      returnDetails.push(...spreadDiscount(lines, asCents(0), -1));
    });
  }
  return { orderDetails, returnDetails, ...totalsOf(orderDetails, returnDetails) };
}

function allocateOrders<Line extends ReportLine>(
  orders: readonly ReportOrder[],
  details: readonly Line[],
): ReportAmountLine<Line>[] {
  return Array.from(groupByDocument(orders, details).values(), ({ header, lines }) =>
    blaming(header, () => spreadDiscount(lines, checkOrder(header, lines), 1)),
  ).flat();
}

/** Answers the discount. */
function checkOrder(header: ReportOrder, lines: readonly LineCents<unknown>[]): Cents {
  const total = moneyCents(header.totalAmount, 'totalAmount');
  const discount = moneyCents(header.discountAmount, 'discountAmount');
  assertMatches(total, grossOf(lines), 'totalAmount');
  const final = moneyCents(header.finalAmount, 'finalAmount');
  assertMatches(final, addCents(total, -discount), 'finalAmount');
  if (discount > positiveGrossOf(lines)) {
    throw new ReportDataError('Order discount exceeds positive line amounts');
  }
  return discount;
}

/** Adds the bill number to errors of the check, so that the user can find the document. */
function blaming<Result>({ billNo }: ReportDocument, check: () => Result): Result {
  try {
    return check();
  } catch (error) {
    throw error instanceof ReportDataError ? new ReportDataError(error.message, billNo) : error;
  }
}

/** The goods handed out carry the discount as far as they are worth it, the returned goods the rest. */
function checkExchange<Line extends ReportLine>(
  header: ReportExchange,
  outLines: readonly LineCents<Line>[],
  returnLines: readonly LineCents<Line>[],
): { readonly outShare: Cents; readonly returnShare: Cents } {
  const outGross = grossOf(outLines);
  const returnGross = grossOf(returnLines);
  assertMatches(moneyCents(header.outTotalAmount, 'outTotalAmount'), outGross, 'outTotalAmount');
  assertMatches(moneyCents(header.returnTotalAmount, 'returnTotalAmount'), returnGross, 'returnTotalAmount');
  const discount = moneyCents(header.discountAmount, 'discountAmount');
  if (discount < 0) throw new ReportDataError('Negative exchange discount');
  const net = addCents(addCents(outGross, -returnGross), -discount);
  assertMatches(moneyCents(header.netAmount, 'netAmount'), net, 'netAmount');
  const outShare = outShareOf(discount, outGross);
  return { outShare, returnShare: asCents(discount - outShare) };
}

function outShareOf(discount: Cents, outGross: Cents): Cents {
  return asCents(Math.min(discount, Math.max(0, outGross)));
}

/** The price of the outgoing goods less their share of the discount. The header must have been checked before. */
export function exchangeOutNetAmount({
  outTotalAmount,
  discountAmount,
}: Pick<ReportExchange, 'outTotalAmount' | 'discountAmount'>): number {
  const outGross = toCents(outTotalAmount);
  return centsToYuan(asCents(outGross - outShareOf(toCents(discountAmount), outGross)));
}

/** Only lines with a positive amount carry a discount. */
function spreadDiscount<Line extends ReportLine>(
  lines: readonly LineCents<Line>[],
  discount: Cents,
  direction: Direction,
): ReportAmountLine<Line>[] {
  if (discount < 0) throw new ReportDataError('Negative report discount');
  if (discount === 0) return lines.map((line) => amountLine(line, 0, direction));
  if (positiveGrossOf(lines) === 0) {
    throw new ReportDataError('Nonzero discount has no positive allocation basis');
  }
  const weighted = lines.map(({ source, cents }) => ({
    lineBusinessId: source.lineBusinessId,
    weight: Math.max(0, cents),
  }));
  const shares = apportionByWeight(discount, weighted);
  return lines.map((line, index) => amountLine(line, shares[index] ?? 0, direction));
}

function amountLine<Line extends ReportLine>(
  { source, cents }: LineCents<Line>,
  share: number,
  direction: Direction,
): ReportAmountLine<Line> {
  const gross = asCents(direction * cents);
  return {
    source,
    grossAmount: centsToYuan(gross),
    discountAmount: centsToYuan(asCents(share)),
    netAmount: centsToYuan(addCents(gross, -share)),
  };
}

/** By document, in the order of the headers. */
function groupByDocument<Header extends ReportDocument, Line extends ReportLine>(
  headers: readonly Header[],
  lines: readonly Line[],
): Map<string, DocumentGroup<Header, Line>> {
  if (!Array.isArray(headers) || !Array.isArray(lines)) {
    throw new ReportDataError('Report requires complete header/detail slices');
  }
  const groups = new Map<string, DocumentGroup<Header, Line> & { readonly lineIds: Set<string> }>();
  for (const header of headers) {
    const key = documentKey(header);
    if (groups.has(key)) throw new ReportDataError('Duplicate latest report header', header.billNo);
    groups.set(key, { header, lines: [], lineIds: new Set() });
  }
  let group: ReturnType<(typeof groups)['get']>;
  for (const source of lines) {
    // The lines of a document mostly follow each other.
    if (!group || !isOfDocument(source, group.header)) group = groups.get(documentKey(source));
    const { billNo, lineBusinessId } = source;
    if (!isNonBlankText(lineBusinessId)) {
      throw new ReportDataError('Missing report line business identity', billNo);
    }
    if (!group) throw new ReportDataError('Report detail has no scoped header');
    if (group.lineIds.has(lineBusinessId))
      throw new ReportDataError('Duplicate latest report detail', billNo);
    group.lineIds.add(lineBusinessId);
    group.lines.push({ source, cents: moneyCents(source.amount, 'detail.amount') });
  }
  return groups;
}

function isOfDocument(line: ReportDocument, { tenantId, billNo }: ReportDocument): boolean {
  return line.billNo === billNo && line.tenantId === tenantId;
}

function documentKey({ tenantId, billNo }: ReportDocument): string {
  if (!isNonBlankText(tenantId) || !isNonBlankText(billNo)) {
    throw new ReportDataError('Missing report document identity');
  }
  // The length keeps apart pairs that read the same when joined.
  return `${tenantId.length}:${tenantId}${billNo}`;
}

function moneyCents(value: unknown, field: string): Cents {
  const cents = isFiniteNumber(value) ? toCents(value) : Number.NaN;
  if (!Number.isSafeInteger(cents)) throw new ReportDataError(`Invalid report money: ${field}`);
  return asCents(cents);
}

function addCents(left: number, right: number): Cents {
  const sum = left + right;
  if (!Number.isSafeInteger(sum)) throw new ReportDataError('Report money exceeds safe integer cents');
  return asCents(sum);
}

function grossOf(lines: readonly LineCents<unknown>[]): Cents {
  return lines.reduce((sum, { cents }) => addCents(sum, cents), asCents(0));
}

function positiveGrossOf(lines: readonly LineCents<unknown>[]): Cents {
  return lines.reduce((sum, { cents }) => addCents(sum, Math.max(0, cents)), asCents(0));
}

function assertMatches(stated: Cents, expected: Cents, field: string): void {
  if (stated !== expected) throw new ReportDataError(`Report header/details mismatch: ${field}`);
}

function totalsOf(...families: readonly (readonly ReportAmountLine[])[]): ReportTotals {
  let net = asCents(0);
  let discount = asCents(0);
  for (const line of families.flat()) {
    net = addCents(net, toCents(line.netAmount));
    discount = addCents(discount, toCents(line.discountAmount));
  }
  return { netAmount: centsToYuan(net), discountAmount: centsToYuan(discount) };
}

/**
 * The header checks as SQL conditions, true for a document that fails them. In the query `h` is the header row; `d`
 * (order lines), `o` (out lines) and `r` (return lines) are the left-joined sums of its lines: `gross`,
 * `positiveGross` and `invalid`.
 */
export function reportSqlDocumentValidation(): {
  readonly orderInvalid: string;
  readonly exchangeInvalid: string;
} {
  const total = headerCents('total_amount');
  const discount = headerCents('discount_amount');
  const outTotal = headerCents('out_total_amount');
  const returnTotal = headerCents('return_total_amount');
  return {
    orderInvalid: anyOf(
      ...['total_amount', 'final_amount', 'discount_amount'].map((column) => `h.${column} IS NULL`),
      'h.discount_amount < 0',
      `${lineSum('d', 'invalid')} > 0`,
      `${total} <> ${lineSum('d', 'gross')}`,
      `${headerCents('final_amount')} <> ${total} - ${discount}`,
      `${discount} > ${lineSum('d', 'positiveGross')}`,
    ),
    exchangeInvalid: anyOf(
      ...['out_total_amount', 'return_total_amount', 'net_amount', 'discount_amount'].map(
        (column) => `h.${column} IS NULL`,
      ),
      'h.discount_amount < 0',
      `${lineSum('o', 'invalid')} > 0`,
      `${lineSum('r', 'invalid')} > 0`,
      `${outTotal} <> ${lineSum('o', 'gross')}`,
      `${returnTotal} <> ${lineSum('r', 'gross')}`,
      `${headerCents('net_amount')} <> ${outTotal} - ${returnTotal} - ${discount}`,
      `(${discount} > MAX(0, ${lineSum('o', 'gross')}) AND ${lineSum('r', 'positiveGross')} = 0)`,
    ),
  };
}

/** The revenue of one document in cents. */
export function reportSqlHeaderNetCents(kind: 'order' | 'exchange'): string {
  return headerCents(kind === 'order' ? 'final_amount' : 'net_amount');
}

function headerCents(column: string): string {
  return sqlRoundHalfUpCents(`h.${column}`);
}

function lineSum(group: string, column: string): string {
  return `COALESCE(${group}.${column}, 0)`;
}

function anyOf(...conditions: readonly string[]): string {
  return `(${conditions.join(' OR ')})`;
}
