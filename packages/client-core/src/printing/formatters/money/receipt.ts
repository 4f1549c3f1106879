/*
 * Prints the receipt for money taken from or returned to a customer. The body takes one of two
 * paths: a receipt with an embedded source restates the figures of that document, while an
 * independent one lists the documents it settles and shows the amount as its headline. Both can
 * state the customer's balance before and after, through one helper that skips an undefined
 * balance. Top-up rows and the remark follow either path.
 */
import {
  type EmbeddedReceiptSource,
  resolveSignedArDebtPrint,
  SIGNED_AR_BALANCE_LABELS,
  type SignedArBalanceLabels,
} from '@marwinto/shared/finance';
import { STORED_VALUE_TOP_UP, topUpReceiptLabel } from '@marwinto/shared/retail';
import { formatPaymentMethodLabel } from '@marwinto/shared/vocabulary';
import { formatDate, hasSignedDebtSnapshot, wrapFooterText } from '../../text-width.ts';
import { appendRemark, BaseFormatter } from '../base.ts';
import { type DocumentPrintOptions, isDotMatrix, type TicketDraft } from '../context.ts';
import { headerShowsCustomer } from '../header.ts';
import { appendHeadline } from './headline.ts';

export interface ReceiptPrintOptions extends DocumentPrintOptions {
  readonly receiptKind?: string | undefined;
  readonly paymentMethod?: string | undefined;
  /** Negative for a refund. */
  readonly amount: number;
  /** The documents that the receipt settles. */
  readonly relatedBillNos?: readonly string[] | undefined;
  readonly legacySignedDebt?: boolean | undefined;
  readonly storedValueAfter?: number | undefined;
  readonly previousDebt?: number | undefined;
  readonly totalDebt?: number | undefined;
  /** The document that the money was taken with. */
  readonly embeddedSource?: EmbeddedReceiptSource | undefined;
}

type Draft = TicketDraft<ReceiptPrintOptions>;

const BEFORE_SALE_LABELS = { debt: '开单前欠款', storedValue: '开单前余额' };
const AFTER_RECEIPT_LABELS = { debt: '收款后累计欠款', storedValue: '收款后累计余额' };

export class ReceiptFormatter extends BaseFormatter<ReceiptPrintOptions> {
  protected getTitle({ options }: Draft): string {
    // The order of the tests decides: a top-up label wins over an embedded source, and a source
    // wins over the sign, so an embedded refund keeps the title 随单收款凭据.
    const topUp = topUpReceiptLabel(options.receiptKind, options.amount);
    if (topUp) return `${topUp}单`;
    if (options.embeddedSource) return '随单收款凭据';
    return options.amount < 0 ? '退款单' : '收款单';
  }

  protected appendBody(draft: Draft): void {
    const { page, options, partner } = draft;
    if (!isDotMatrix(draft) && !headerShowsCustomer(draft)) page.line(`客户: ${partner.name}`);
    if (options.embeddedSource) appendEmbeddedReceipt(draft, options.embeddedSource);
    else appendIndependentReceipt(draft);
    if (isTopUp(options)) appendTopUp(draft);
    appendRemark(draft);
  }
}

function isTopUp({ receiptKind }: ReceiptPrintOptions): boolean {
  return receiptKind === STORED_VALUE_TOP_UP;
}

function appendTopUp({ page, options }: Draft): void {
  const { paymentMethod, storedValueAfter } = options;
  if (paymentMethod) page.twoColumns('收款方式', formatPaymentMethodLabel(paymentMethod));
  // Compared with undefined so that a balance of 0 is still printed.
  if (storedValueAfter !== undefined) page.amount('本店储值余额:', storedValueAfter);
}

/** Prints the payment with the amounts of its document, as that was made. */
function appendEmbeddedReceipt(draft: Draft, source: EmbeddedReceiptSource): void {
  const { page, options } = draft;
  const isSale = source.documentType === 'sales_order';
  if (source.billNo) page.line(`来源${isSale ? '销售单' : '销售退换货单'}: ${source.billNo}`);
  if (source.opening) page.line(`开单日期: ${formatDate(source.opening.billDate)}`);
  page.rule();
  // A voided receipt keeps the source number, the date and the amount taken, but drops the opening
  // figures and both balances.
  const opening = options.isVoided ? undefined : source.opening;
  if (opening) {
    appendBalance(draft, options.previousDebt, BEFORE_SALE_LABELS);
    page.amount(isSale ? '本单应收:' : '退换差额:', opening.amount);
  }
  page.amount('随单实收:', options.amount, { bold: true });
  if (!opening) return;
  // A balance of -20 prints as 20, labelled as change on a sale with a positive amount and as a
  // surplus otherwise. A balance of 0 takes the label 本单尚欠 and prints as zero.
  const overpaidLabel = isSale && opening.amount > 0 ? '本单找零:' : '本单结余:';
  page.amount(opening.balance < 0 ? overpaidLabel : '本单尚欠:', Math.abs(opening.balance));
  appendBalance(draft, options.totalDebt, AFTER_RECEIPT_LABELS, true);
}

function appendIndependentReceipt(draft: Draft): void {
  const { page, options } = draft;
  const { amount, previousDebt, totalDebt } = options;
  appendRelatedBillNos(draft);
  appendHeadline(page, '收款金额', amount);
  // Top-ups, refunds and receipts without both balances end at the headline. The undefined checks
  // also narrow the types for the call below.
  if (isTopUp(options) || amount < 0 || previousDebt === undefined || totalDebt === undefined) return;
  if (!hasSignedDebtSnapshot(previousDebt, amount, totalDebt)) return;
  page.rule();
  appendBalance(draft, previousDebt, SIGNED_AR_BALANCE_LABELS.previous);
  page.amount('本次收款:', amount);
  appendBalance(draft, totalDebt, SIGNED_AR_BALANCE_LABELS.cumulative, true);
}

function appendBalance(
  { page, options }: Draft,
  balance: number | undefined,
  labels: SignedArBalanceLabels,
  bold = false,
): void {
  if (balance === undefined) return;
  const { label, displayAmount } = resolveSignedArDebtPrint(balance, labels, options);
  page.amount(`${label}:`, displayAmount, bold ? { bold } : {});
}

function appendRelatedBillNos({ page, options }: Draft): void {
  const billNos = options.relatedBillNos ?? [];
  if (billNos.length === 0) return;
  // The count appears from the fourth number on: four documents give 关联单号(4), three give the plain
  // heading.
  const heading = billNos.length > 3 ? `关联单号(${billNos.length}):` : '关联单号:';
  const list = billNos.join(', ');
  if (page.fitsOneLine(heading, list)) {
    page.line(`${heading} ${list}`);
    return;
  }
  page.line(heading);
  // A list too long to share a line with its heading starts below it and wraps at the full line
  // width.
  for (const line of wrapFooterText(list, page.lineWidth)) page.line(line);
}
