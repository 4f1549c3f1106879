/*
 * Renders the ticket of an opening sale both as print commands and as text. The sale is read back
 * from the current rows and checked first, then turned into formatter options, a template and a
 * context, from which the formatter makes the commands. The text is derived from those same
 * commands, so the two forms have the same content.
 */
import type { Database } from '@marwinto/object-store';
import type { TicketPrintContext } from '@marwinto/shared/bridge';
import type { PrintTemplateContent } from '@marwinto/shared/server-api';
import type { PaperSize } from '@marwinto/shared/vocabulary';
import { ValidationError } from '../database/index.ts';
import { isCancelledRow } from '../reads/index.ts';
import { confirmedRetailMode } from '../tenant-settings/index.ts';
import type { PrintCommand } from './commands.ts';
import { buildFormatterContext, paperSizeOf, resolveLineWidth } from './desktop-context.ts';
import { SalesOrderFormatter } from './formatters/index.ts';
import { renderPrintCommandsToText } from './plain-text.ts';
import { type OpeningSale, readOpeningSale, salesOrderDetailPrintPrepare } from './prepare/sales-order.ts';
import { loadSyncedPrintTemplateContent } from './prepare/templates.ts';

export interface RenderedTicket {
  readonly commands: readonly PrintCommand[];
  /** The ticket as text. */
  readonly ticket: string;
}

/** The ticket of a sale as it was made, from its current rows. */
export function renderOpeningSaleTicket(
  database: Database,
  current: OpeningSale,
  printContext: TicketPrintContext = {},
): RenderedTicket {
  const { tenant_id: tenantId, shop_id: shopId } = current.order;
  const sale = readOpeningSale(database, current);
  // The order and all its details must belong to the shop of the current order. A sale without
  // details is refused too, before anything is formatted.
  const isOfShop = [sale.order, ...sale.details].every((row) => row.shop_id === shopId);
  if (!isOfShop || sale.details.length === 0) throw new ValidationError('无法核对原单开单明细');

  // Taken from the current order, not from the sale as it was made, so a later cancellation shows
  // on the ticket.
  const isVoided = isCancelledRow(current.order);
  const options = salesOrderDetailPrintPrepare(database, sale, {
    retailMode: printContext.retailMode ?? confirmedRetailMode(tenantId),
    isVoided,
    specAxisLabels: printContext.specAxisLabels,
  });
  const template = loadSyncedPrintTemplateContent(
    database,
    tenantId,
    'sales_orders',
    defaultSaleTemplate(paperSizeOf(printContext.paperWidthMm), printContext),
  );
  // The payment code must be set after the spread, or the one from the print context would come
  // back on a voided sale.
  const context = {
    ...buildFormatterContext(printContext),
    paymentQrPayload: isVoided ? undefined : printContext.paymentQrPayload,
  };
  const commands = new SalesOrderFormatter().format(context, options, template);
  // The text needs the width that belongs to this template and device, or its columns and centring
  // would not match the commands.
  const lineWidth = resolveLineWidth(template, printContext.deviceKind);
  return { commands, ticket: renderPrintCommandsToText(commands, lineWidth) };
}

/**
 * The operator is shown whenever a name is given, even an empty one, while a footer contact of
 * blanks counts as none and hides the company info.
 */
function defaultSaleTemplate(
  paperSize: PaperSize,
  { operatorName, salesReceiptFooterContact }: TicketPrintContext,
): PrintTemplateContent {
  return {
    paperSize,
    header: {
      showShopName: true,
      showCustomerInfo: true,
      showSalesperson: false,
      showOperator: operatorName !== undefined,
    },
    summary: { showPaymentDetail: true, showPreviousDebt: true, showDebt: true },
    footer: {
      showPrintTime: true,
      showPrinter: true,
      showCompanyInfo: !!salesReceiptFooterContact?.trim(),
      showGreeting: false,
      showSignatureLine: false,
    },
  };
}
