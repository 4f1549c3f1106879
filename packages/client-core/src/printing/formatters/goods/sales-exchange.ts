/*
 * Lays out a sales exchange: goods that come back, goods that go out, and the money between the
 * two. The body appends goods, settlement, debts, stored value, points and remark in that order,
 * each step reading the same draft. Signs of returned goods are fixed before the layouts split, so
 * both kinds of paper show the same figures. Optional figures that are missing leave out their
 * lines, and the shared finance helpers supply part of the wording.
 */
import {
  describeSalesExchangeCurrentBalancePrint,
  describeSalesExchangeDebtSnapshotPrint,
  describeSalesExchangeSettlementRows,
  resolveSignedArDebtPrint,
  SIGNED_AR_BALANCE_LABELS,
} from '@marwinto/shared/finance';
import { safeSubtract } from '@marwinto/shared/money';
import {
  appendDmTradeTable,
  appendStandardLineItemTable,
  formatTradeItemRow,
  type LineItemRow,
  type TradePrintItem,
} from '../../line-items/index.ts';
import { formatMoney, hasSignedDebtSnapshot } from '../../text-width.ts';
import { appendRemark, BaseFormatter } from '../base.ts';
import { type DocumentPrintOptions, isDotMatrix, type TicketDraft } from '../context.ts';
import { headerShowsCustomer } from '../header.ts';

export interface SalesExchangePrintOptions extends DocumentPrintOptions {
  readonly originalBillNo?: string | undefined;
  readonly returnItems: readonly TradePrintItem[];
  readonly outItems: readonly TradePrintItem[];
  /**
   * Expected as a positive amount: the settlement subtracts it from outTotal. The minus shown on
   * paper is added later, for display alone.
   */
  readonly returnTotal: number;
  readonly outTotal: number;
  /** The amount that the customer pays; negative when the shop refunds it. */
  readonly difference: number;
  readonly paymentMethod?: string | undefined;
  readonly additionalPayment?: number | undefined;
  readonly refundAmount?: number | undefined;
  readonly showStoredValue?: boolean | undefined;
  readonly legacySignedDebt?: boolean | undefined;
  readonly previousDebt?: number | undefined;
  /** The amount that the exchange by itself left open. */
  readonly currentBalance?: number | undefined;
  readonly totalDebt?: number | undefined;
  readonly storedValueAfter?: number | undefined;
  readonly pointsRefunded?: number | undefined;
  readonly pointsClawedBack?: number | undefined;
  readonly pointsEarned?: number | undefined;
  readonly pointsAfter?: number | undefined;
}

type Draft = TicketDraft<SalesExchangePrintOptions>;

interface Section {
  readonly title: string;
  readonly items: readonly LineItemRow[];
  readonly totalLabel: string;
  readonly total: number;
}

export class SalesExchangeFormatter extends BaseFormatter<SalesExchangePrintOptions> {
  protected getTitle(): string {
    return '销售退换货单';
  }

  protected appendBody(draft: Draft): void {
    const { page, options, partner } = draft;
    // A dot-matrix header names a known partner by itself, and a thermal one does so just when the
    // template asks. This line fills the gap, so the name appears once.
    if (!isDotMatrix(draft) && partner.name && !headerShowsCustomer(draft)) {
      page.line(`客户: ${partner.name}`);
    }
    if (options.originalBillNo) page.line(`原销售单: ${options.originalBillNo}`);
    appendGoods(draft);
    appendSettlement(draft);
    appendDebts(draft);
    // Compared with undefined, so that a balance of 0 is still printed.
    if (options.storedValueAfter !== undefined) page.amount('本店储值余额:', options.storedValueAfter);
    appendPoints(draft);
    appendRemark(draft);
  }
}

function appendGoods(draft: Draft): void {
  const { page, template } = draft;
  const { showUnitPrice = true } = template.lineItems ?? {};
  const sections = goodsSections(draft);
  if (isDotMatrix(draft)) {
    const dmSections = sections.map(({ title, items, totalLabel, total }) => ({
      title,
      items,
      totals: [{ label: totalLabel, amount: formatMoney(total), bold: true }],
    }));
    appendDmTradeTable(page, showUnitPrice, dmSections);
    return;
  }
  // Thermal paper repeats heading, table, rule and total for each section; the double rule after
  // the loop sets the goods apart from the settlement.
  for (const { title, items, totalLabel, total } of sections) {
    page.line(title, { bold: true });
    appendStandardLineItemTable(page, items, { showUnitPrice });
    page.rule();
    page.amount(totalLabel, total);
  }
  page.rule('=');
}

function goodsSections(draft: Draft): Section[] {
  const { options, template } = draft;
  const { showColorSize = true } = template.lineItems ?? {};
  // Both sections use this one function, so their rows follow the same settings and the same
  // paper.
  const rowOf = (item: TradePrintItem) => formatTradeItemRow(item, showColorSize, isDotMatrix(draft));
  const returned: Section = {
    title: '退回商品',
    items: options.returnItems.map((item) => asReturned(rowOf(item))),
    totalLabel: '退货合计:',
    total: asReturnDisplayValue(options.returnTotal),
  };
  const out: Section = {
    title: '换出商品',
    items: options.outItems.map(rowOf),
    totalLabel: '换货合计:',
    total: options.outTotal,
  };
  // A section without goods goes with its title and total, so a ticket with returns alone has no
  // empty part for goods going out.
  return [returned, out].filter(({ items }) => items.length > 0);
}

/**
 * Works on a copy and turns just quantity and amount negative. The other fields, a unit price
 * among them, stay as they were.
 */
function asReturned(row: LineItemRow): LineItemRow {
  return {
    ...row,
    quantity: asReturnDisplayValue(row.quantity),
    amount: asReturnDisplayValue(row.amount),
  };
}

/** Returned goods are shown as negative, because they count against the goods that go out. */
function asReturnDisplayValue(value: number): number {
  // Takes either sign: 5 and -5 both give -5. Zero is returned apart, because negating it would
  // make -0.
  return value === 0 ? 0 : -Math.abs(value);
}

function appendSettlement({ page, options }: Draft): void {
  const { difference, returnTotal, outTotal, additionalPayment, refundAmount } = options;
  // Whatever the difference doesn't explain is a discount. Goods out for 300, returns of 100 and a
  // payment of 180 leave 300 - 100 - 180 = 20. It holds for refunds too: 100 - 300 + 210 = 10 when
  // the shop pays back 210.
  const discount = safeSubtract(safeSubtract(outTotal, returnTotal), difference);
  if (discount > 0) page.deduction('优惠:', discount);
  // The label carries the sign, so a difference of -50 prints as a refund of 50.
  page.amount(difference < 0 ? '应退差额:' : '应收差额:', Math.abs(difference), { bold: true });
  // Zero and a missing amount are treated alike here: no line.
  if (additionalPayment) page.amount('实收:', additionalPayment);
  if (refundAmount) page.amount('实退:', refundAmount);
  for (const row of describeSalesExchangeSettlementRows(options)) {
    // Rows of kind 'method' hold text, the others a number that page.amount formats.
    if (row.kind === 'method') page.twoColumns(row.label, row.value);
    else page.amount(row.label, row.amount);
  }
}

/** The balance before the exchange, its own, and the one after it. */
function appendDebts({ page, context, options }: Draft): void {
  const { previousDebt, currentBalance = 0, totalDebt } = options;
  // Just an explicit false hides the debts. The two balances are compared with undefined, because
  // 0 is a valid balance.
  if (context.showCumulativeDebt === false || previousDebt === undefined || totalDebt === undefined) return;
  if (!hasSignedDebtSnapshot(previousDebt, currentBalance, totalDebt)) return;
  const previous = resolveSignedArDebtPrint(previousDebt, SIGNED_AR_BALANCE_LABELS.previous, options);
  // The spread alone would pass on a missing currentBalance; naming it again hands over the 0 set
  // above.
  const snapshot = describeSalesExchangeDebtSnapshotPrint({ ...options, currentBalance, totalDebt });
  // Comes after the checks, so a ticket without debts has no stray rule.
  page.rule();
  page.amount(`${previous.label}:`, previous.displayAmount);
  if (snapshot.showCurrentBalance) {
    const current = describeSalesExchangeCurrentBalancePrint(currentBalance, options);
    page.amount(`${current.label}:`, current.displayAmount);
  }
  page.amount(snapshot.totalLabel, snapshot.totalAmount, { bold: true });
}

function appendPoints({ page, options }: Draft): void {
  const { pointsRefunded, pointsClawedBack, pointsEarned, pointsAfter } = options;
  if (pointsRefunded) page.twoColumns('返还抵扣:', `${pointsRefunded} 分`);
  if (pointsClawedBack) page.twoColumns('扣回赠送:', `-${pointsClawedBack} 分`);
  if (pointsEarned) page.twoColumns('换购获赠:', `${pointsEarned} 分`);
  // Unlike the movements above, a balance of 0 is printed. Fractions are cut off, not rounded:
  // 12.9 shows as 12.
  if (pointsAfter !== undefined) page.twoColumns('可用积分:', `${Math.trunc(pointsAfter)} 分`);
}
