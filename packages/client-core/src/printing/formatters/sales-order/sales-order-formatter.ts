/*
 * Lays out the ticket of a sale or preorder. The medium, the audience and the paper size choose
 * between a retail and a wholesale body; points and the remark follow both. The bodies fix the
 * order of the sections, while the settlement helpers decide for themselves whether they have
 * anything to print. All steps append to the one page in the draft, so the order of the calls is
 * the order on paper.
 */
import type { PrintTemplateContent } from '@marwinto/shared/server-api';
import { isWholesalePaperSize } from '@marwinto/shared/vocabulary';
import type { PrintCommand } from '../../commands.ts';
import { BaseFormatter } from '../base.ts';
import { type FormatterContext, isDotMatrix } from '../context.ts';
import { headerShowsCustomer } from '../header.ts';
import { appendSalesOrderItemTable } from './item-table.ts';
import type { SalesOrderDraft, SalesOrderPrintOptions } from './options.ts';
import {
  appendDebtSummary,
  appendDiscounts,
  appendPaidAmount,
  appendPointsRows,
  appendSettlementRows,
} from './settlement.ts';

/** A sale or a preorder: a retail ticket, or a wholesale order with its totals under the columns. */
export class SalesOrderFormatter extends BaseFormatter<SalesOrderPrintOptions> {
  /** Customers have no use for the operator's name. */
  override format(
    context: FormatterContext,
    options: SalesOrderPrintOptions,
    template?: Partial<PrintTemplateContent>,
  ): PrintCommand[] {
    // The name is blanked in a copy, so the caller's context stays as it was.
    return super.format({ ...context, operatorName: undefined }, options, template);
  }

  protected getTitle(draft: SalesOrderDraft): string {
    if (isPreorder(draft)) return '预订单';
    return isWholesale(draft) ? '销售单' : '销售小票';
  }

  protected appendBody(draft: SalesOrderDraft): void {
    if (isWholesale(draft)) appendWholesaleBody(draft);
    else appendRetailBody(draft);
    appendPointsRows(draft);
    appendSalesRemark(draft);
  }
}

function isPreorder({ options }: SalesOrderDraft): boolean {
  return options.documentKind === 'preorder';
}

/**
 * A shared ticket is always wholesale. Otherwise a known audience beats the paper size, which
 * decides only when no audience is given.
 */
function isWholesale({ context, template }: SalesOrderDraft): boolean {
  if (context.medium === 'share') return true;
  if (context.audience) return context.audience === 'wholesale';
  return isWholesalePaperSize(template.paperSize);
}

function appendRetailBody(draft: SalesOrderDraft): void {
  const { page, options } = draft;
  appendCustomerLines(draft);
  // The returned function is not used here, because the retail total gets its own line below the
  // discounts.
  appendSalesOrderItemTable(draft, options.total);
  page.rule();
  page.amount('小计:', options.subtotal);
  appendDiscounts(draft);
  page.rule('=');
  page.amount('合计:', options.total, { bold: true });
  appendPaidAmount(draft);
  appendSettlementRows(draft);
  appendDebtSummary(draft, { ruleBefore: true });
}

function appendWholesaleBody(draft: SalesOrderDraft): void {
  const { page, context, options } = draft;
  const { subtotal, total, pointsUsed = 0, pointsDiscountAmount = 0 } = options;
  // A subtotal is shown for preorders and when points were used. Points are truncated first, so
  // 0.5 points alone do not count.
  const showsSubtotal = isPreorder(draft) || Math.trunc(pointsUsed) > 0 || pointsDiscountAmount > 0;
  // A preorder has no template by which its header would name the customer.
  if (context.medium === 'share' || isPreorder(draft)) appendCustomerLines(draft);
  // With a subtotal of 357 and a total of 350 after points, the row under the columns shows 357
  // and the deductions lead down to 350. Without a subtotal that row shows the total itself, and
  // no discount rows follow.
  const appendTotal = appendSalesOrderItemTable(draft, showsSubtotal ? subtotal : total, {
    ruleBetweenItems: true,
  });
  page.rule();
  appendTotal(showsSubtotal ? '小计:' : '合计:');
  if (showsSubtotal) {
    appendDiscounts(draft);
    page.amount('合计:', total, { bold: true });
  }
  if (isPreorder(draft)) page.amount('预计实收:', options.paidAmount);
  // If no settlement or debt rows come next, this rule and the one before the points show up as a
  // single line, as the wholesale test expects.
  page.rule();
  appendSettlementRows(draft);
  appendDebtSummary(draft);
}

function appendCustomerLines(draft: SalesOrderDraft): void {
  const { page, partner, options, context } = draft;
  // An empty name drops the phone as well, since both lines sit behind this one check.
  if (isDotMatrix(draft) || !partner.name || headerShowsCustomer(draft)) return;
  page.line(`客户: ${partner.name}`);
  if (options.customerPhone && context.showCustomerPhone !== false) {
    page.line(`联系方式: ${options.customerPhone}`);
  }
}

/** A preorder always has room for a remark, so that it can be written by hand. */
function appendSalesRemark(draft: SalesOrderDraft): void {
  const { page, options } = draft;
  const remark = options.remark?.trim() ?? '';
  // A blank remark counts as none, which ends the ticket here unless it is a preorder.
  if (isDotMatrix(draft) || (!remark && !isPreorder(draft))) return;
  page.rule();
  page.line(`备注: ${remark}`);
}
