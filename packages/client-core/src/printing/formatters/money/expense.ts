/*
 * Lays out an expense as a small table with one row, its optional description and a total. As
 * there is a single amount, the row and the total print the same text.
 */
import { formatMoney } from '../../text-width.ts';
import { appendRemark, BaseFormatter } from '../base.ts';
import type { DocumentPrintOptions, TicketDraft } from '../context.ts';

export interface ExpensePrintOptions extends DocumentPrintOptions {
  readonly category: string;
  readonly amount: number;
  readonly description?: string | undefined;
}

export class ExpenseFormatter extends BaseFormatter<ExpensePrintOptions> {
  protected getTitle(): string {
    return '费用单';
  }

  protected appendBody(draft: TicketDraft<ExpensePrintOptions>): void {
    const { page, options } = draft;
    // The sign is dropped, so an expense stored as -50 prints like one stored as 50.
    const amount = formatMoney(Math.abs(options.amount));
    page.rule();
    page.twoColumns('类别', '金额', { bold: true });
    page.rule();
    page.twoColumns(options.category, amount);
    // Indented to show that it belongs to the category above.
    if (options.description) page.line(`  ${options.description}`);
    page.rule('=');
    page.twoColumns('费用合计:', amount, { bold: true });
    appendRemark(draft);
  }
}
