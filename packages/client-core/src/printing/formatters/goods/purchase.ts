/*
 * Lays out the order placed with a supplier and the return of goods to one. Both name the
 * supplier, list the goods, print the totals and end with the remark. On dot-matrix pages the
 * totals go into the goods table as ready text, whereas thermal paper gets them as separate lines
 * below it. The amounts are printed as given, and nothing here checks that they add up.
 */
import {
  appendDmTradeTable,
  appendStandardLineItemTable,
  type DmTradeSection,
  formatTradeItemRow,
  type TradePrintItem,
} from '../../line-items/index.ts';
import { formatMoney } from '../../text-width.ts';
import { appendRemark, BaseFormatter } from '../base.ts';
import { type DocumentPrintOptions, isDotMatrix, type TicketDraft } from '../context.ts';

interface SupplierTradePrintOptions extends DocumentPrintOptions {
  readonly supplierName: string;
  readonly items: readonly TradePrintItem[];
  readonly total: number;
}

export interface PurchaseOrderPrintOptions extends SupplierTradePrintOptions {
  readonly subtotal: number;
  readonly discount: number;
  readonly paidAmount: number;
  /** The amount that the shop still owes the supplier. */
  readonly balanceDue?: number | undefined;
}

export interface PurchaseReturnPrintOptions extends SupplierTradePrintOptions {
  /** The order that the goods came with. */
  readonly originalBillNo?: string | undefined;
}

export class PurchaseOrderFormatter extends BaseFormatter<PurchaseOrderPrintOptions> {
  protected getTitle(): string {
    return '进货单';
  }

  protected appendBody(draft: TicketDraft<PurchaseOrderPrintOptions>): void {
    const { page, options, template } = draft;
    // A missing balance counts as 0, which leaves out the line for the debt.
    const { subtotal, discount, total, paidAmount, balanceDue = 0 } = options;
    appendSupplier(draft);
    if (isDotMatrix(draft)) {
      // The table takes its totals in the same call, so they have to be complete here. A subtotal
      // of 100, a discount of 10 and a total of 90 give three rows, the second with a minus in
      // front; a discount of 0 leaves two.
      appendDmItems(draft, [
        { label: '小计:', amount: formatMoney(subtotal) },
        ...(discount > 0 ? [{ label: '折扣:', amount: `-${formatMoney(discount)}` }] : []),
        { label: '合计:', amount: formatMoney(total), bold: true },
      ]);
    } else {
      appendThermalItems(draft);
      page.rule();
      page.amount('小计:', subtotal);
      if (discount > 0) page.deduction('折扣:', discount);
      page.rule('=');
      page.amount('合计:', total, { bold: true });
    }
    // Stands after the branch, because payment lines follow the goods on both kinds of paper. They
    // are shown unless the template says false.
    if (template.summary?.showPaymentDetail ?? true) {
      page.amount('已付:', paidAmount);
      // A settled or negative balance is left out, so the line appears just when money is owed.
      if (balanceDue > 0) page.amount('欠款:', balanceDue);
    }
    appendRemark(draft);
  }
}

export class PurchaseReturnFormatter extends BaseFormatter<PurchaseReturnPrintOptions> {
  protected getTitle(): string {
    return '采购退货单';
  }

  protected appendBody(draft: TicketDraft<PurchaseReturnPrintOptions>): void {
    const { page, options } = draft;
    const label = '退货合计:';
    appendSupplier(draft);
    // Sits between supplier and goods, and an empty number prints no line.
    if (options.originalBillNo) page.line(`原进货单: ${options.originalBillNo}`);
    if (isDotMatrix(draft)) {
      appendDmItems(draft, [{ label, amount: formatMoney(options.total), bold: true }]);
    } else {
      appendThermalItems(draft);
      page.rule('=');
      page.amount(label, options.total, { bold: true });
    }
    appendRemark(draft);
  }
}

/** The header of a dot-matrix page names the supplier. */
export function appendSupplier(draft: TicketDraft): void {
  // The name is read from the draft's partner, not from the supplierName of the options. Printing
  // it on dot-matrix pages too would name the supplier twice.
  if (!isDotMatrix(draft)) draft.page.line(`供应商: ${draft.partner.name}`);
}

function appendDmItems(
  draft: TicketDraft<SupplierTradePrintOptions>,
  totals: DmTradeSection['totals'],
): void {
  // Both column settings default to shown, even if the template has no section for line items.
  // Colour and size are settled while the rows are made, the unit price by the table.
  const { showColorSize = true, showUnitPrice = true } = draft.template.lineItems ?? {};
  const items = draft.options.items.map((item) => formatTradeItemRow(item, showColorSize, true));
  // The goods form a single section here, so it carries no title.
  appendDmTradeTable(draft.page, showUnitPrice, [{ items, totals }]);
}

function appendThermalItems({ page, options, template }: TicketDraft<SupplierTradePrintOptions>): void {
  const { showColorSize = true, showUnitPrice = true } = template.lineItems ?? {};
  // The last argument tells the row formatter that this isn't a dot-matrix page, so it must agree
  // with the table chosen below.
  const items = options.items.map((item) => formatTradeItemRow(item, showColorSize, false));
  appendStandardLineItemTable(page, items, { showUnitPrice });
}
