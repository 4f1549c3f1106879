/*
 * Builds the ledger of one partner from two kinds of flows: those on the account and those of
 * money paid in advance. Both are read for the same partner and dates, mapped to one shape of
 * entry, sorted together, filtered and at last cut to the limit. The two mappers differ in how
 * they read the sign, the category and the title, and meet again in toEntry. Titles and labels
 * that depend on the kind of partner come mostly from WORDS, so a new reference type usually needs
 * an entry there as well.
 */
import type { Database } from '@marwinto/object-store';
import { isOpeningBalanceSource, OPENING_BALANCE_ADJUSTMENT } from '@marwinto/shared/finance';
import { normalizeTextContainsQuery } from '@marwinto/shared/text';
import { type PartnerType, REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import type { PartnerReportScope } from './partner-scope.ts';
import { type FlowRow, readArFlows, readWalletFlows } from './statement-rows.ts';

/**
 * Flows of money paid in advance are always 'wallet'; resolveArCategory chooses among the other
 * four.
 */
type PartnerLedgerCategory = 'business' | 'settlement' | 'refund' | 'adjustment' | 'wallet';

/** How a flow changed the debt, or what was paid in advance. */
interface LedgerChange {
  /**
   * Tells the effect, not the sign: a negative amount on a supplier's account is an 'increase' of
   * the debt.
   */
  readonly direction: 'increase' | 'decrease';
  /** The amount without its sign. */
  readonly displayAmount: number;
  readonly amountLabel: string;
  /**
   * More debt is 'danger' but more money in advance is 'success', so the tone can't be derived
   * from `direction` alone.
   */
  readonly amountTone: 'danger' | 'success';
}

export interface PartnerLedgerEntry extends LedgerChange {
  readonly id: string;
  readonly date: Date;
  readonly partnerType: PartnerType;
  /** The account, or what was paid in advance. */
  readonly source: 'ar' | 'wallet';
  readonly flowType: string;
  readonly category: PartnerLedgerCategory;
  readonly categoryLabel: string;
  readonly title: string;
  readonly description: string;
  readonly referenceType?: string | null;
  readonly referenceNo?: string | null;
  readonly remark?: string | null;
  /**
   * Keeps the sign as booked, which `displayAmount` drops.
   */
  readonly rawAmount: number;
  readonly searchText: string;
}

export interface PartnerLedgerFilters {
  /** `startDate` and `endDate` both belong to the period. */
  readonly startDate?: Date;
  readonly endDate?: Date;
  /**
   * An empty list lets everything pass, just as a missing one does.
   */
  readonly categories?: readonly PartnerLedgerCategory[];
  /**
   * Both bounds are inclusive and are compared with the amount without its sign.
   */
  readonly minAmount?: number;
  readonly maxAmount?: number;
  /**
   * Keeps the entries of the account, including those that lower the debt, and drops what was paid
   * in advance.
   */
  readonly debtOnly?: boolean;
}

interface PartnerLedgerInput {
  readonly partnerType: PartnerType;
  readonly arFlows: readonly FlowRow[];
  readonly walletFlows: readonly FlowRow[];
  readonly filters?: PartnerLedgerFilters;
  readonly searchText?: string;
  readonly limit?: number;
}

/**
 * The dates are left out here because they come in `filters`, which leaves one place to state the
 * period.
 */
export type LedgerRequest = Omit<PartnerReportScope, 'startDate' | 'endDate'> &
  Pick<PartnerLedgerInput, 'filters' | 'searchText' | 'limit'>;

interface PartnerWords {
  readonly categories: Readonly<Record<PartnerLedgerCategory, string>>;
  /** The flow that a sale or a purchase raises the debt with. */
  readonly debtFlow: string;
  /**
   * These sets and maps accept null and undefined, so that a flow without a reference type can be
   * looked up directly and simply isn't found.
   */
  readonly refunds: ReadonlySet<string | null | undefined>;
  readonly titles: ReadonlyMap<string | null | undefined, string>;
  readonly debtTitle: string;
  /**
   * A settlement that refers to the document itself, rather than to a separate payment, takes this
   * title.
   */
  readonly paidWithDocument: readonly [referenceType: string, title: string];
  readonly paid: string;
}

const {
  ADJUSTMENT,
  BALANCE_ADJUST,
  DEPOSIT,
  DEPOSIT_CANCELLATION,
  WITHDRAW,
  PURCHASE,
  PURCHASE_CANCELLATION,
  PURCHASE_RETURN,
  PURCHASE_RETURN_CANCELLATION,
  MANUAL_PAYMENT_CANCELLATION,
  SALES,
  SALES_RETURN,
  SALES_CANCELLATION,
  MANUAL_RECEIPT_CANCELLATION,
  AUTO_RECEIPT_CANCELLATION,
  SALES_EXCHANGE_IN,
  SALES_EXCHANGE_OUT,
  SALES_EXCHANGE_IN_CANCEL,
  SALES_EXCHANGE_OUT_CANCEL,
} = REFERENCE_TYPES;

/**
 * `titles` is consulted before `refunds` when a title is chosen. A reference type in both, as the
 * two for purchase returns, is filed as a refund but keeps its own title.
 */
const WORDS: Readonly<Record<PartnerType, PartnerWords>> = {
  supplier: {
    categories: { business: '进货', settlement: '付款', refund: '采退', adjustment: '调整', wallet: '预付' },
    debtFlow: 'payable',
    refunds: new Set([PURCHASE_RETURN, PURCHASE_RETURN_CANCELLATION]),
    titles: new Map([
      [PURCHASE_RETURN, '采购退货冲减'],
      [PURCHASE_RETURN_CANCELLATION, '采购退货作废'],
      [PURCHASE_CANCELLATION, '进货单作废'],
      [MANUAL_PAYMENT_CANCELLATION, '付款作废'],
    ]),
    debtTitle: '进货挂账',
    paidWithDocument: [PURCHASE, '订单付款'],
    paid: '付款',
  },
  customer: {
    categories: { business: '销售', settlement: '收款', refund: '退货', adjustment: '调整', wallet: '预收' },
    debtFlow: 'receivable',
    refunds: new Set([
      SALES_RETURN,
      SALES_EXCHANGE_IN,
      SALES_EXCHANGE_OUT,
      SALES_EXCHANGE_IN_CANCEL,
      SALES_EXCHANGE_OUT_CANCEL,
    ]),
    titles: new Map([
      [SALES_CANCELLATION, '销售单作废'],
      [MANUAL_RECEIPT_CANCELLATION, '收款作废'],
      [AUTO_RECEIPT_CANCELLATION, '收款作废'],
    ]),
    debtTitle: '销售挂账',
    paidWithDocument: [SALES, '订单收款'],
    paid: '收款',
  },
};

/**
 * Tested first for the category as well as the title, so these reference types win over whatever
 * the flow type says.
 */
const ADJUSTMENTS: ReadonlySet<string | null | undefined> = new Set([ADJUSTMENT, OPENING_BALANCE_ADJUSTMENT]);

/** The entries of one partner's account. */
export function getPartnerLedger(
  database: Database,
  { filters, searchText, limit, ...partner }: LedgerRequest,
): PartnerLedgerEntry[] {
  // The period goes to the readers and, through `filters`, also to the last filter, so both have
  // to treat the end date as included.
  const scope = { ...partner, startDate: filters?.startDate, endDate: filters?.endDate };
  return buildPartnerLedgerEntries({
    partnerType: partner.partnerType,
    arFlows: readArFlows(database, scope),
    walletFlows: readWalletFlows(database, scope),
    filters,
    searchText,
    limit,
  });
}

/** Sorts the newest first; at the same moment, the account before what was paid in advance. */
function buildPartnerLedgerEntries(input: PartnerLedgerInput): PartnerLedgerEntry[] {
  const { partnerType, arFlows, walletFlows, filters, searchText, limit } = input;
  // The sort is stable, so the order of the two spreads decides between entries of the same
  // moment. Flows that stem from the opening balance are left out of the account's part.
  const entries = [
    ...arFlows
      .filter((flow) => !isOpeningBalanceSource(flow))
      .map((flow) => mapArFlowToPartnerLedgerEntry(flow, partnerType)),
    ...walletFlows.map((flow) => mapWalletFlowToPartnerLedgerEntry(flow, partnerType)),
  ].sort((left, right) => right.date.getTime() - left.date.getTime());
  return applyPartnerLedgerFilters(entries, filters, searchText).slice(0, limit);
}

function mapArFlowToPartnerLedgerEntry(flow: FlowRow, partnerType: PartnerType): PartnerLedgerEntry {
  // The change has to be known first, because the title of a refund depends on its direction.
  const change = getDebtChangePresentation(partnerType, flow.amount);
  const title = resolveArTitle(partnerType, flow, change.direction);
  return toEntry(flow, partnerType, 'ar', resolveArCategory(partnerType, flow), title, change);
}

function mapWalletFlowToPartnerLedgerEntry(flow: FlowRow, partnerType: PartnerType): PartnerLedgerEntry {
  const change = getWalletChangePresentation(partnerType, flow);
  return toEntry(
    flow,
    partnerType,
    'wallet',
    'wallet',
    resolveWalletTitle(partnerType, flow, change),
    change,
  );
}

/** A customer's debt grows with positive amounts, the debt to a supplier with negative ones. */
function getDebtChangePresentation(partnerType: PartnerType, amount: number): LedgerChange {
  // A zero counts as an increase for both kinds of partner. For a supplier, -100 gives an increase
  // shown as 100, and 30 gives a decrease shown as 30.
  const raises = partnerType === 'customer' ? amount >= 0 : amount <= 0;
  return {
    direction: raises ? 'increase' : 'decrease',
    displayAmount: Math.abs(amount),
    amountLabel: raises ? '欠款增加' : '欠款减少',
    amountTone: raises ? 'danger' : 'success',
  };
}

function getWalletChangePresentation(
  partnerType: PartnerType,
  { flowType, amount }: Pick<FlowRow, 'flowType' | 'amount'>,
): LedgerChange {
  // The flow type decides, and the sign matters only for 'adjust'. An 'adjust' of -5 is a decrease
  // of 5, while a 'deposit' is an increase whatever its sign. Any other type is a decrease.
  const raises = ['deposit', 'refund_in'].includes(flowType) || (flowType === 'adjust' && amount >= 0);
  return {
    direction: raises ? 'increase' : 'decrease',
    displayAmount: Math.abs(amount),
    amountLabel: `${WORDS[partnerType].categories.wallet}${raises ? '增加' : '减少'}`,
    amountTone: raises ? 'success' : 'danger',
  };
}

type Reference = Pick<FlowRow, 'flowType' | 'referenceType'>;

function resolveArCategory(
  partnerType: PartnerType,
  { flowType, referenceType }: Reference,
): PartnerLedgerCategory {
  const { refunds, debtFlow } = WORDS[partnerType];
  if (ADJUSTMENTS.has(referenceType)) return 'adjustment';
  if (refunds.has(referenceType)) return 'refund';
  // The debt flow is looked at last, so a return booked with the same flow type has already been
  // filed as a refund.
  return flowType === debtFlow ? 'business' : 'settlement';
}

/**
 * Goes from the specific to the general: adjustments, then fixed titles, refunds, new debt, and
 * last the payments.
 */
function resolveArTitle(
  partnerType: PartnerType,
  { flowType, referenceType }: Reference,
  direction: LedgerChange['direction'],
): string {
  const { titles, refunds, debtFlow, debtTitle, paidWithDocument, paid } = WORDS[partnerType];
  if (ADJUSTMENTS.has(referenceType)) return '期初调整';
  const title = titles.get(referenceType);
  if (title) return title;
  // Reached only for customers, since both refund types of a supplier have fixed titles. An
  // exchange of 20 raises the debt and is titled '退换货补款'; one of -20 lowers it and is '销售退货'.
  if (refunds.has(referenceType)) return direction === 'increase' ? '退换货补款' : '销售退货';
  if (flowType === debtFlow) return debtTitle;
  return referenceType === paidWithDocument[0] ? paidWithDocument[1] : paid;
}

function resolveWalletTitle(
  partnerType: PartnerType,
  { referenceType }: Pick<FlowRow, 'referenceType'>,
  { amountLabel }: Pick<LedgerChange, 'amountLabel'>,
): string {
  const { wallet } = WORDS[partnerType].categories;
  switch (referenceType) {
    case ADJUSTMENT:
    case BALANCE_ADJUST:
      return '余额调整';
    case DEPOSIT:
      return `${wallet}款入账`;
    case DEPOSIT_CANCELLATION:
      return `${wallet}款作废`;
    case WITHDRAW:
      return `${wallet}款退回`;
    // For other references the label of the change serves as title, such as '预收增加' for a
    // customer's deposit.
    default:
      return amountLabel;
  }
}

function toEntry(
  flow: FlowRow,
  partnerType: PartnerType,
  source: PartnerLedgerEntry['source'],
  category: PartnerLedgerCategory,
  title: string,
  change: LedgerChange,
): PartnerLedgerEntry {
  const { id, occurredAt, flowType, amount, referenceType, referenceNo, remark } = flow;
  // Empty parts are dropped before joining, so title and number stand one space apart, and a
  // search for both together, such as '订单付款' and a bill number, can match.
  const description = [title, referenceNo, remark].filter(Boolean).join(' ');
  return {
    id,
    date: new Date(occurredAt),
    partnerType,
    source,
    flowType,
    category,
    categoryLabel: WORDS[partnerType].categories[category],
    title,
    description,
    referenceType,
    referenceNo,
    remark,
    rawAmount: amount,
    ...change,
    searchText: [description, referenceType, flowType].filter(Boolean).join(' ').toLowerCase(),
  };
}

/**
 * A condition that isn't given lets everything pass. The lower bound defaults to 0, which no entry
 * falls below as the amounts have no sign.
 */
function applyPartnerLedgerFilters(
  entries: readonly PartnerLedgerEntry[],
  { startDate, endDate, categories, minAmount, maxAmount, debtOnly }: PartnerLedgerFilters = {},
  searchText = '',
): PartnerLedgerEntry[] {
  // An empty query matches any entry, because `includes` is true for an empty string.
  const query = normalizeTextContainsQuery(searchText);
  return entries.filter(
    (entry) =>
      (!startDate || entry.date >= startDate) &&
      (!endDate || entry.date <= endDate) &&
      (!categories?.length || categories.includes(entry.category)) &&
      entry.displayAmount >= (minAmount ?? 0) &&
      entry.displayAmount <= (maxAmount ?? Number.POSITIVE_INFINITY) &&
      (!debtOnly || entry.source === 'ar') &&
      entry.searchText.includes(query),
  );
}
