/*
 * Builds the items of a partner's statement and adds them up for a period. Building only picks the
 * customer or the supplier side; summing takes finished items of either. The same sums run twice,
 * once over all items and once per event type, so totals and breakdown follow the same rules. The
 * direction of an impact decides its sign, and increases and decreases are then summed apart and
 * both given as positive numbers.
 */
import type { CustomerAssetPeriod } from '../finance/customer-assets.ts';
import { safeAdd } from '../money/amount.ts';
import { buildCustomerPartnerStatementItems, type CustomerStatementInput } from './customer-items.ts';
import type { PartnerStatementItem, StatementAmountImpact, StatementEventType } from './item.ts';
import { getEventTypeLabel } from './labels.ts';
import { buildSupplierPartnerStatementItems, type SupplierStatementInput } from './supplier-items.ts';

/**
 * The partnerType selects which records must be present, and checking it narrows the input for the
 * builder.
 */
export type PartnerStatementBuildParams =
  | ({ readonly partnerType: 'customer' } & CustomerStatementInput)
  | ({ readonly partnerType: 'supplier' } & SupplierStatementInput);

/** The events of one kind. */
export interface StatementEventTypeBreakdown {
  readonly eventType: StatementEventType;
  readonly label: string;
  /**
   * For receipts and payments, this or the decrease is 0, because they are netted before the
   * split.
   */
  readonly accountIncrease: number;
  readonly accountDecrease: number;
  readonly moneyIn: number;
  readonly moneyOut: number;
  readonly count: number;
}

export interface StatementTotals {
  readonly periodAccountIncrease: number;
  readonly periodAccountDecrease: number;
  readonly periodMoneyIn: number;
  readonly periodMoneyOut: number;
  readonly eventTypeBreakdown: readonly StatementEventTypeBreakdown[];
}

export interface PartnerStatementSummary extends StatementTotals {
  /** Positive: the customer owes the shop, or the shop the supplier. */
  readonly openingBalance: number;
  readonly closingBalance: number;
  /** The newest first. */
  readonly periodItems: readonly PartnerStatementItem[];
  /** Present for customers who have stored value. */
  readonly storedValueSummary?: CustomerAssetPeriod;
}

type Sums = Omit<StatementEventTypeBreakdown, 'eventType' | 'label' | 'count'>;

/** Kinds with a higher rank are listed first. */
const DISPLAY_RANK: Readonly<Record<StatementEventType, number>> = {
  sales_order: 3,
  purchase_order: 3,
  receipt: 2,
  payment: 2,
  prepayment: 2,
  sales_exchange: 1,
  purchase_return: 1,
  balance_adjustment: 0,
};

export function buildPartnerStatementItems(params: PartnerStatementBuildParams): PartnerStatementItem[] {
  return params.partnerType === 'customer'
    ? buildCustomerPartnerStatementItems(params)
    : buildSupplierPartnerStatementItems(params);
}

export function summarizePartnerStatementItems(items: readonly PartnerStatementItem[]): StatementTotals {
  const totals = sumItems(items);
  // Groups arise in the order in which their kinds first occur. The sort below is stable, so kinds
  // of equal rank, such as receipt and prepayment, keep that order.
  const byType = Map.groupBy(items, ({ eventType }) => eventType);
  // The label depends on the partner, taken from the first item, so the items must all belong to
  // one partner type. A group always has an item; the empty label only satisfies the type.
  const eventTypeBreakdown = Array.from(byType, ([eventType, ofType]) => ({
    eventType,
    label: ofType[0] ? getEventTypeLabel(ofType[0].partnerType, eventType) : '',
    ...sumItems(ofType),
    count: ofType.length,
  }));
  return {
    periodAccountIncrease: totals.accountIncrease,
    periodAccountDecrease: totals.accountDecrease,
    periodMoneyIn: totals.moneyIn,
    periodMoneyOut: totals.moneyOut,
    eventTypeBreakdown: eventTypeBreakdown.sort(
      (left, right) => DISPLAY_RANK[right.eventType] - DISPLAY_RANK[left.eventType],
    ),
  };
}

/** Money that was taken back lowers what was paid; documents count in full on both sides. */
function sumItems(items: readonly PartnerStatementItem[]): Sums {
  const documents = items.filter((item) => !isSettlement(item));
  // Netted to one number before the split by sign: payments of 100 and -30 give -70, a decrease of
  // 70 and no increase.
  const settled = sum(items.filter(isSettlement).map(({ accountImpact }) => signedAmount(accountImpact)));
  // A document counts twice, with its own amount and with the money that went with it. A sale of
  // 100 with 30 paid gives 100 and -30, so increase 100 and decrease 30, not a net 70.
  const account = [
    settled,
    ...documents.map(({ accountImpact }) => signedAmount(accountImpact)),
    ...documents.map(accountChangeByMoney),
  ];
  // Money is never netted, not even for receipts and payments, so a refund shows as a flow of its
  // own.
  const money = items.map(({ moneyImpact }) => signedAmount(moneyImpact));
  return {
    accountIncrease: sum(account.filter((amount) => amount > 0)),
    accountDecrease: Math.abs(sum(account.filter((amount) => amount < 0))),
    moneyIn: sum(money.filter((amount) => amount > 0)),
    moneyOut: Math.abs(sum(money.filter((amount) => amount < 0))),
  };
}

/**
 * Prepayments aren't included, so they count in full like documents.
 */
function isSettlement({ eventType }: PartnerStatementItem): boolean {
  return eventType === 'receipt' || eventType === 'payment';
}

/** Money that goes with a document lowers the debt of its payer, for customers as for the shop. */
function accountChangeByMoney({ partnerType, moneyImpact }: PartnerStatementItem): number {
  const received = signedAmount(moneyImpact);
  // A customer's 30 received becomes -30. For a supplier, 300 paid out is already -300 and keeps
  // its sign.
  return partnerType === 'customer' ? -received : received;
}

export function signedAmount(impact: StatementAmountImpact | undefined): number {
  if (!impact) return 0;
  // Expects an amount without a sign; a negative one would turn the direction round.
  return impact.direction === 'increase' ? impact.amount : -impact.amount;
}

/** A statement of many years has more items than a call takes arguments. */
function sum(amounts: readonly number[]): number {
  return amounts.reduce((total, amount) => safeAdd(total, amount), 0);
}
