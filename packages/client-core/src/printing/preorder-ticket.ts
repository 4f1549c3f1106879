/*
 * Turns a preorder into the title, print commands and plain text of its ticket by way of the sales
 * order formatter. The preorder is first mapped to sales order options marked as a preorder, then
 * formatted, and the resulting commands are rendered to text. No database is read: names, prices
 * and amounts come from the preorder itself.
 */
import type { PreorderDetail, TicketPrintContext } from '@marwinto/shared/bridge';
import { safeSubtract } from '@marwinto/shared/money';
import type { CustomerOrderRequestLine } from '@marwinto/shared/server-api';
import { paperSizeOf, resolveLineWidth, resolvePrintContextForDevice } from './desktop-context.ts';
import { SalesOrderFormatter, type SalesOrderPrintOptions } from './formatters/index.ts';
import type { RenderedTicket } from './opening-sale-ticket.ts';
import { renderPrintCommandsToText } from './plain-text.ts';
import { buildProductPrimaryDisplay, buildSkuSpecText } from './prepare/frame.ts';

const DEFAULT_SPEC_TOKENS = /均色|均码|不分色|不分码|默认规格/g;
const SPEC_SEPARATORS = /[/\s、,，·]+/g;

/** The server keeps preorders, so their tickets are made from its answer. */
export function renderPreorderTicket(
  preorder: PreorderDetail,
  { shopName, operatorName, paperWidthMm, deviceKind }: TicketPrintContext,
): RenderedTicket & { readonly title: string } {
  // The same template goes to the formatter and to the line width calculation, so that the layout
  // and the text agree on the paper size.
  const template = { paperSize: paperSizeOf(paperWidthMm) };
  const context = {
    shopName: shopName ?? '',
    printerName: '',
    printTime: new Date(),
    operatorName,
    ...resolvePrintContextForDevice(deviceKind),
  };
  const commands = new SalesOrderFormatter().format(context, buildPreorderPrintOptions(preorder), template);
  const ticket = renderPrintCommandsToText(commands, resolveLineWidth(template, deviceKind));
  return { title: '预订单', commands, ticket };
}

export function buildPreorderPrintOptions({
  requestId,
  submittedAt,
  settlement,
  detail,
}: PreorderDetail): SalesOrderPrintOptions {
  const subtotal = detail.summary.totalAmount;
  // A preorder without a settlement counts as having no discount and nothing paid. The total is
  // clamped, so 200 less 20 gives 180, while 200 less 300 gives 0.
  const discount = settlement?.discount ?? 0;
  return {
    documentKind: 'preorder',
    billNo: formatPreorderPrintNo(requestId),
    billDate: submittedAt,
    customerName: detail.customerName,
    items: detail.items.map((line) => ({
      code: buildProductPrimaryDisplay(line),
      productBusinessId: line.productBusinessId,
      colorSize: resolvePreorderSpecText(line) ?? '',
      quantity: line.quantity,
      unitPrice: line.unitPrice,
      amount: line.amount,
      isPackPrice: line.isPackPrice,
      packRatio: line.packRatio,
      packUnitName: line.packUnitName,
      baseUnitName: line.baseUnitName,
      showBaseUnitPriceSuffix: line.showBaseUnitPriceSuffix,
    })),
    subtotal,
    discount,
    total: Math.max(0, safeSubtract(subtotal, discount)),
    paidAmount: settlement?.paidAmount ?? 0,
    remark: detail.remark,
  };
}

/** A number that is short enough to be read out at the counter. */
function formatPreorderPrintNo(requestId: string): string {
  // Takes the last eight characters, so an id ending in 0000000000ab becomes YD-000000AB. Two ids
  // with the same ending share a printed number.
  return `YD-${requestId.slice(-8).toUpperCase()}`;
}

/** The label stands in for missing names, unless it only says that there is no choice. */
function resolvePreorderSpecText(
  line: Pick<CustomerOrderRequestLine, 'colorName' | 'sizeName' | 'specLabel'>,
): string | undefined {
  const label = line.specLabel.trim();
  // Strips the default words and the separators just to test whether anything is left. "默认规格/加长"
  // leaves "加长", so the label has a meaning; "默认规格" leaves nothing.
  const meaning = label.replace(DEFAULT_SPEC_TOKENS, '').replace(SPEC_SEPARATORS, '');
  // Colour and size names win over the label. When the label is used it is printed whole, default
  // words included, not in its stripped form.
  return buildSkuSpecText(line) || (meaning && label) || undefined;
}
