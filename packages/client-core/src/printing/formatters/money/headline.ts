import { formatMoney } from '../../text-width.ts';
import type { TicketPage } from '../../ticket-page.ts';

/** The amount that a document is about. The label says which way the money went, not a sign. */
export function appendHeadline(page: TicketPage, label: string, amount: number): void {
  page.rule();
  page.rule('=');
  page.twoColumns(`${amount < 0 ? '退款金额' : label}:`, formatMoney(Math.abs(amount)), { bold: true });
}
