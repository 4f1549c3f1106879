/*
 * Prints the voucher for money paid to a supplier: the supplier, the related document, the amount
 * as headline, then the remark. The sign of the amount only picks the wording, since the headline
 * prints its absolute value.
 */
import { appendRemark, BaseFormatter } from '../base.ts';
import type { DocumentPrintOptions, TicketDraft } from '../context.ts';
import { appendSupplier } from '../goods/purchase.ts';
import { appendHeadline } from './headline.ts';

export interface PaymentPrintOptions extends DocumentPrintOptions {
  readonly supplierName: string;
  /** Negative when the supplier pays back. */
  readonly amount: number;
  readonly relatedBillNo?: string | undefined;
}

export class PaymentFormatter extends BaseFormatter<PaymentPrintOptions> {
  protected getTitle({ options }: TicketDraft<PaymentPrintOptions>): string {
    return options.amount < 0 ? '退款单' : '付款单';
  }

  protected appendBody(draft: TicketDraft<PaymentPrintOptions>): void {
    const { page, options } = draft;
    appendSupplier(draft);
    // An empty number is skipped like a missing one, so no bare label is printed.
    if (options.relatedBillNo) page.line(`关联单号: ${options.relatedBillNo}`);
    appendHeadline(page, '付款金额', options.amount);
    appendRemark(draft);
  }
}
