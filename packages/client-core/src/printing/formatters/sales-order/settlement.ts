/*
 * Prints the money part of a sales ticket: discounts, payment, settlement rows, balances and
 * points. Each function appends its rows to the page of the draft and prints nothing when its data
 * is missing or switched off. The debt summary shows one thing at most: the stored value, the
 * balances before and after the sale, or the debt of this sale alone. Settlement rows depend on
 * the same snapshot check, so a change to it affects both sections.
 */
import {
  describeSalesOrderDebtSnapshotPrint,
  describeSalesOrderSettlementRows,
  resolveSignedArDebtPrint,
  SIGNED_AR_BALANCE_LABELS,
  splitSaleDiscountAmounts,
} from '@marwinto/shared/finance';
import { retailSettlementAmounts } from '@marwinto/shared/retail';
import { hasSignedDebtSnapshot } from '../../text-width.ts';
import type { SalesOrderDraft } from './options.ts';

const STORED_VALUE_LABEL = '本店储值余额:';
const OWN_DEBT_LABELS = { debt: '欠款', storedValue: '本店储值余额' };

export function appendDiscounts({ page, options }: SalesOrderDraft): void {
  const { discount, pointsDiscountAmount } = options;
  // The discount includes the part paid by points, so the two are separated first: 7 with 2 from
  // points prints as 5 and 2.
  const { manualDiscount, pointsDiscount } = splitSaleDiscountAmounts(discount, pointsDiscountAmount);
  if (manualDiscount > 0) page.deduction('优惠:', manualDiscount);
  // Either a whole point or a points deduction is enough for the row; the count is named only when
  // it is at least 1.
  const points = Math.trunc(options.pointsUsed ?? 0);
  if (points <= 0 && pointsDiscount <= 0) return;
  page.deduction(points > 0 ? `积分抵扣 (${points}分):` : '积分抵扣:', pointsDiscount);
}

/** Prints the money that was taken at the counter. Stored value has rows of its own. */
export function appendPaidAmount({ page, options, template }: SalesOrderDraft): void {
  const { paymentMethod, total, paidAmount, documentKind, changeDue = 0 } = options;
  // Only an explicit false hides the payment, so a template without this setting still shows it.
  if (template.summary?.showPaymentDetail === false || paymentMethod === 'balance') return;
  const { externalAmount } = retailSettlementAmounts(total, paidAmount, paymentMethod);
  page.amount(documentKind === 'preorder' ? '预计实收:' : '实收:', externalAmount);
  if (changeDue > 0) page.amount('找零:', changeDue);
}

export function appendSettlementRows(draft: SalesOrderDraft): void {
  const { page, options } = draft;
  // Tells the helper whether the debt snapshot is due to print the balance.
  const rows = describeSalesOrderSettlementRows({
    ...options,
    snapshotShowsBalance: showsDebts(draft) && hasDebtSnapshot(draft),
  });
  for (const row of rows) {
    if (row.kind === 'method') page.twoColumns(row.label, row.value);
    else page.amount(row.label, row.amount);
  }
}

export function appendDebtSummary(draft: SalesOrderDraft, { ruleBefore = false } = {}): void {
  const { page, options } = draft;
  // Stored value takes precedence over every debt row and ignores the debt switch. A value of 0 is
  // printed too.
  if (options.storedValueAfter !== undefined) {
    if (ruleBefore) page.rule();
    page.amount(STORED_VALUE_LABEL, options.storedValueAfter, { bold: true });
    return;
  }
  if (!showsDebts(draft)) return;
  if (!hasDebtSnapshot(draft)) {
    appendOwnDebt(draft);
    return;
  }
  if (ruleBefore) page.rule();
  appendDebtSnapshot(draft);
}

function showsDebts({ context }: SalesOrderDraft): boolean {
  // Shared tickets show debts whatever the switch says; elsewhere only an explicit false hides
  // them.
  return context.medium === 'share' || context.showCumulativeDebt !== false;
}

function hasDebtSnapshot({ options, template }: SalesOrderDraft): boolean {
  const { previousDebt, totalDebt, paidAmount } = options;
  // Here a missing setting hides the snapshot, unlike the payment detail. A debt of 0 is a known
  // balance and passes.
  if (!template.summary?.showPreviousDebt || previousDebt === undefined || totalDebt === undefined) {
    return false;
  }
  return hasSignedDebtSnapshot(previousDebt, paidAmount, totalDebt);
}

/** The balance before the sale, what was paid, and the balance after it. */
function appendDebtSnapshot({ page, options }: SalesOrderDraft): void {
  // The snapshot check has already ruled out undefined, so the default only satisfies the types.
  const { previousDebt, totalDebt = 0 } = options;
  const previous = resolveSignedArDebtPrint(previousDebt, SIGNED_AR_BALANCE_LABELS.previous, options);
  const snapshot = describeSalesOrderDebtSnapshotPrint({ ...options, totalDebt });
  page.amount(`${previous.label}:`, previous.displayAmount);
  page.amount(snapshot.paidLabel, snapshot.paidAmount);
  page.amount(snapshot.totalLabel, snapshot.totalAmount, { bold: true });
}

function appendOwnDebt({ page, options, template }: SalesOrderDraft): void {
  const { showDebt, showPreviousDebt } = template.summary ?? {};
  // With previous debts switched on, the sale's own debt stays hidden even when there is no
  // snapshot. A debt of 0 prints nothing.
  if (!showDebt || showPreviousDebt || !options.debtAmount) return;
  const { label, displayAmount } = resolveSignedArDebtPrint(options.debtAmount, OWN_DEBT_LABELS, options);
  page.amount(`${label}:`, displayAmount, { bold: true });
}

export function appendPointsRows({ page, options }: SalesOrderDraft): void {
  // Points are cut to whole numbers: 12.7 prints as 12, and 0.9 counts as none. A remaining
  // balance of 0 still gets its row.
  const earned = Math.trunc(options.pointsEarned ?? 0);
  const { pointsAfter } = options;
  if (earned <= 0 && pointsAfter === undefined) return;
  page.rule();
  if (earned > 0) page.twoColumns('本单获得积分:', `${earned} 分`);
  if (pointsAfter === undefined) return;
  page.twoColumns('可用积分:', `${Math.trunc(pointsAfter)} 分`, { bold: true });
}
