/*
 * Closes a ticket, from the rule under the body to the cut. Free text, print details, company
 * text, greeting and contact come first on every medium; then the ending splits. Dot-matrix pages
 * get a row of signature blanks, while the rest get QR codes, the brand text and a feed. The
 * helpers append to the page of the same draft, so the order of the calls is the order on paper,
 * and the cut has to stay last.
 */
import { formatSalesReceiptFooterPhoneLine, parseSalesReceiptFooterContact } from '@marwinto/shared/finance';
import { PAPER_LINE_WIDTH } from '@marwinto/shared/vocabulary';
import type { PrintAlign } from '../commands.ts';
import { centerText, formatDate, wrapTextToLineWidth } from '../text-width.ts';
import { isDotMatrix, type TicketDraft } from './context.ts';

export const SALES_RECEIPT_WECHAT_QR_LABEL = '添加店主微信';
export const SALES_RECEIPT_PAYMENT_QR_LABEL = '店主收款二维码';
export const BRAND_FOOTER_TEXT =
  '特别提醒：应用市场搜索下载「岚铺」智能管店助手可以一秒识图入库，一句话开单，随时随地看新款。';
const SIGNATURE_BLANK = '_'.repeat(12);

export function appendFooter(draft: TicketDraft): void {
  const { page, context, template } = draft;
  const { footer } = template;
  page.rule();
  for (const line of footer?.customLines ?? []) appendFooterText(draft, line, 'center');
  appendPrintInfo(draft);
  if (footer?.showCompanyInfo && context.companyInfo) {
    appendFooterText(draft, context.companyInfo, 'center');
  }
  if (footer?.showGreeting && context.greeting) appendFooterText(draft, context.greeting, 'center');
  // A number made of blanks alone counts as missing, so it leaves no empty contact block.
  const contact = context.contactPhone?.trim();
  if (contact) appendContact(draft, contact);

  if (isDotMatrix(draft)) {
    page.feed();
    page.twoColumns(`制单:${SIGNATURE_BLANK}`, `客户签收:${SIGNATURE_BLANK}`, { solidUnderscores: true });
  } else {
    appendQrCodes(draft);
    appendWrapped(draft, BRAND_FOOTER_TEXT);
    page.feed(3);
  }
  page.commands.push({ type: 'cut' });
}

function appendPrintInfo(draft: TicketDraft): void {
  const { page, context, template } = draft;
  // The defaults cover a template without a footer as well as one that leaves the flags out, so
  // hiding either detail takes an explicit false.
  const { showPrintTime = true, showPrinter = true } = template.footer ?? {};
  const printer = showPrinter && context.printerName ? `打印人: ${context.printerName}` : '';
  const time = showPrintTime ? `打印时间: ${formatDate(context.printTime)}` : '';
  // Both texts share a row if the paper is wider than 58mm. With one of them switched off or
  // unknown, the other falls through to a line of its own.
  if (time && printer && page.lineWidth > PAPER_LINE_WIDTH['58mm']) {
    page.twoColumns(time, printer);
    return;
  }
  if (time) appendFooterText(draft, time);
  if (printer) appendFooterText(draft, printer);
}

function appendFooterText({ page, context }: TicketDraft, text: string, align?: PrintAlign): void {
  // A false condition spreads to nothing, so the option is absent instead of being passed as
  // undefined.
  page.line(text, { ...(context.medium === 'share' && { fullWidth: true }), ...(align && { align }) });
}

function appendWrapped(draft: TicketDraft, text: string): void {
  for (const line of wrapTextToLineWidth(text, draft.page.lineWidth)) appendFooterText(draft, line, 'left');
}

function appendContact(draft: TicketDraft, text: string): void {
  const { address, phone } = parseSalesReceiptFooterContact(text);
  const phoneLine = formatSalesReceiptFooterPhoneLine(phone);
  if (isDotMatrix(draft)) {
    // The filter drops an empty address or phone, so the join leaves no stray blank at either end.
    appendWrapped(draft, [address, phoneLine].filter(Boolean).join(' '));
    return;
  }
  appendWrapped(draft, address);
  if (phoneLine) appendFooterText(draft, phoneLine, 'left');
}

function appendQrCodes(draft: TicketDraft): void {
  const { page, context, template } = draft;
  const size = template.paperSize === '58mm' ? 4 : 5;
  const wechat = context.wechatQrPayload?.trim() ?? '';
  const payment = context.paymentQrPayload?.trim() ?? '';
  const leftLabel = SALES_RECEIPT_WECHAT_QR_LABEL;
  const rightLabel = SALES_RECEIPT_PAYMENT_QR_LABEL;
  // Two codes on narrow paper come out too small for an old phone.
  if (wechat && payment && page.lineWidth > PAPER_LINE_WIDTH['58mm']) {
    // The right label gets what the left one leaves, so an odd width isn't lost: 47 columns split
    // into 23 and 24.
    const half = Math.floor(page.lineWidth / 2);
    const labels = centerText(leftLabel, half) + centerText(rightLabel, page.lineWidth - half);
    // Left alignment, because the blanks within the string already centre both labels.
    appendFooterText(draft, labels, 'left');
    page.commands.push({
      type: 'qrcode-row',
      left: wechat,
      right: payment,
      size,
      leftLabel,
      rightLabel,
    });
    return;
  }
  // Also reached on wide paper when one of the two codes is missing. An empty payload is skipped
  // together with its label.
  for (const [label, data] of [
    [leftLabel, wechat],
    [rightLabel, payment],
  ] as const) {
    if (!data) continue;
    appendFooterText(draft, label, 'center');
    page.commands.push({ type: 'qrcode', data, size });
  }
}
