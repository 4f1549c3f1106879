/*
 * Opens a ticket with the shop name, the title, the document number and date, and the people
 * involved. Dot-matrix pages put name and title on one line, thermal paper on two. Each medium
 * then has its own function for the details, which measures the texts and shares lines where they
 * fit. The body of a sales exchange relies on headerShowsCustomer as well, so that test and the
 * layout must agree.
 */
import { centerText, formatDate, getDisplayWidth, wrapTextToLineWidth } from '../text-width.ts';
import { isDotMatrix, type TicketDraft } from './context.ts';
import { wrapDeletedPartnerText } from './partner-name.ts';

/**
 * The keys are the values of partner.role, which is used to look up the label.
 */
const PARTNER_LABELS = { customer: '客户', supplier: '供应商' } as const;

export function appendHeader(draft: TicketDraft, documentTitle: string): void {
  const { page, context, options, template } = draft;
  const { header } = template;
  // The mark for a voided document is part of the title, so it also counts when the letterhead is
  // measured.
  const title = options.isVoided ? `${documentTitle}（已作废）` : documentTitle;
  const showsShopName = header?.showShopName ?? true;
  if (isDotMatrix(draft)) appendLetterhead(draft, showsShopName, title);
  else {
    if (showsShopName && context.shopName) appendEnlarged(draft, context.shopName);
    page.line(title, { align: 'center' });
  }
  for (const line of header?.customLines ?? []) page.line(line, { align: 'center' });
  if (!isDotMatrix(draft)) {
    page.feed();
    page.rule();
  }

  // Both functions take the same arguments, so the texts are built once and just the layout
  // differs.
  const appendInfo = isDotMatrix(draft) ? appendDotMatrixDocumentInfo : appendDocumentInfo;
  appendInfo(draft, `单号: ${options.billNo}`, `日期: ${formatDate(options.billDate)}`);
  // Staff lines need an explicit setting and a known name, whereas the shop name above is shown by
  // default.
  if (header?.showSalesperson && context.salesperson) page.line(`业务员: ${context.salesperson}`);
  if (header?.showOperator && context.operatorName) page.line(`经办人: ${context.operatorName}`);
}

/** Whether the header names the customer, so that the body needn't. */
export function headerShowsCustomer({ template, partner }: TicketDraft): boolean {
  const namesCustomer = partner.role === 'customer' && partner.name !== '';
  return namesCustomer && template.header?.showCustomerInfo === true;
}

function appendEnlarged({ page }: TicketDraft, shopName: string): void {
  const magnification = pickShopNameMagnification(shopName, page.lineWidth);
  page.line(shopName, { align: 'center', bold: true, width: magnification, height: magnification });
}

/** Dot-matrix printers don't centre enlarged text, so blanks do. */
function appendLetterhead({ page, context }: TicketDraft, showsShopName: boolean, title: string): void {
  // With an empty shop name the blank between the two parts would lead the line, so it is trimmed.
  const letterhead = showsShopName ? `${context.shopName} ${title}`.trimStart() : title;
  const magnification = showsShopName ? pickShopNameMagnification(letterhead, page.lineWidth) : 1;
  // The gap counts columns of normal size. On a line of 100, a letterhead of 20 doubles to 40 and
  // gets 30 blanks; one of 60 stays single and gets 20.
  const gap = Math.floor((page.lineWidth - getDisplayWidth(letterhead) * magnification) / 2);
  // Sent as a separate command, so the blanks aren't enlarged with the text. The check also
  // matters for a letterhead wider than the line, since repeat throws on a negative count.
  if (gap > 0) page.commands.push({ type: 'text', content: ' '.repeat(gap) });
  page.line(letterhead, {
    align: 'left',
    bold: showsShopName,
    width: magnification,
    height: magnification,
  });
  page.feed();
}

/** Doubles the size of the shop's name when it still fits on one line. */
function pickShopNameMagnification(text: string, lineWidth: number): number {
  // The limit is inclusive: on a line of 48, a text of 24 columns is doubled and one of 25 isn't.
  return getDisplayWidth(text) * 2 <= lineWidth ? 2 : 1;
}

function appendDocumentInfo(draft: TicketDraft, billNoText: string, dateText: string): void {
  if (!headerShowsCustomer(draft)) {
    appendBillNoAndDate(draft, billNoText, dateText);
    return;
  }
  const { page, partner } = draft;
  const customerText = `客户: ${partner.name}`;
  page.line(billNoText);
  // The fit also sets the default for the phone: left out when customer and date share a line,
  // shown when the customer stands alone.
  if (page.fitsOneLine(customerText, dateText)) {
    page.twoColumns(customerText, dateText, { bold: true });
    appendPhone(draft, false);
    return;
  }
  page.line(dateText);
  page.line(customerText, { bold: true });
  appendPhone(draft, true);
}

function appendBillNoAndDate({ page }: TicketDraft, billNoText: string, dateText: string): void {
  if (page.fitsOneLine(billNoText, dateText)) {
    page.twoColumns(billNoText, dateText);
    return;
  }
  page.line(billNoText);
  page.line(dateText);
}

/** The partner is named whenever it is known; the template only decides about the phone. */
function appendDotMatrixDocumentInfo(draft: TicketDraft, billNoText: string, dateText: string): void {
  const { page, partner, template } = draft;
  // Breaks and tabs become a blank, because the name is measured and centred as a single line.
  const name = partner.name.replace(/[\r\n\t]+/g, ' ').trim();
  const partnerText = name && `${PARTNER_LABELS[partner.role]}: ${name}`;
  const showsPhone = partner.role === 'customer' && template.header?.showCustomerInfo === true;
  const middle = page.lineWidth - getDisplayWidth(billNoText) - getDisplayWidth(dateText);
  // The 2 keeps a blank on either side. On a line of 100, a number of 20 and a date of 22 leave
  // 58, so the partner may take up to 56.
  if (partnerText && getDisplayWidth(partnerText) + 2 <= middle) {
    page.line(billNoText + centerText(partnerText, middle) + dateText, { bold: true });
    if (showsPhone) appendPhone(draft, false);
    return;
  }
  appendBillNoAndDate(draft, billNoText, dateText);
  if (!partnerText) return;
  // The mark of a deleted partner moves to its own line first; wrapping a long name beforehand
  // could cut through it.
  const lines = wrapTextToLineWidth(wrapDeletedPartnerText(partnerText, page.lineWidth), page.lineWidth);
  page.line(lines.join('\n'), { bold: true });
  if (showsPhone && !page.fitsOneLine(partnerText, dateText)) appendPhone(draft, true);
}

function appendPhone({ page, context, partner }: TicketDraft, byDefault: boolean): void {
  // The caller's default counts just while the context has no setting; an explicit true or false
  // wins.
  if ((context.showCustomerPhone ?? byDefault) && partner.phone) page.line(`联系方式: ${partner.phone}`);
}
