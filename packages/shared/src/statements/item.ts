import { formatCurrencyCompact } from '../money/display.ts';
import type { PartnerType } from '../vocabulary/codes.ts';
import { getSettlementStatusLabel, getStatementTitle } from './labels.ts';

export type StatementEventType =
  | 'sales_order'
  | 'sales_exchange'
  | 'receipt'
  | 'prepayment'
  | 'balance_adjustment'
  | 'purchase_order'
  | 'purchase_return'
  | 'payment';

export type StatementSettlementStatus = 'unsettled' | 'partial' | 'settled' | 'not_involved';

/** The effect of an event on the partner's account or on the shop's money. The amount has no sign. */
export interface StatementAmountImpact {
  readonly label: string;
  readonly amount: number;
  /** The account: what is owed grows or shrinks. Money: it comes into the shop or leaves it. */
  readonly direction: 'increase' | 'decrease';
  readonly tone: 'danger' | 'success' | 'neutral';
}

export interface StatementGoodsImpact {
  readonly label: string;
  readonly direction: 'in' | 'out' | 'both';
  readonly quantity?: number;
  /** Stands in place of the bare quantity where that would hide the unit. */
  readonly weighedQuantityText?: string;
  /** Only exchanges have this field and those below. */
  readonly returnQuantity?: number;
  readonly outQuantity?: number;
  readonly weighedReturnQuantityText?: string;
  readonly weighedOutQuantityText?: string;
  readonly returnAmount?: number;
  readonly outAmount?: number;
}

export interface StatementLinkedDocument {
  readonly billNo: string;
  readonly label: string;
  readonly amount?: number;
}

/** One event on a partner's account, as it is shown. */
export interface PartnerStatementItem {
  readonly id: string;
  readonly eventType: StatementEventType;
  readonly eventKind: 'business' | 'settlement';
  readonly eventDate: Date;
  readonly partnerType: PartnerType;
  readonly eventNo: string;
  readonly title: string;
  readonly badgeLabel: string;
  readonly description: string;
  readonly settlementStatus: StatementSettlementStatus;
  readonly settlementStatusLabel: string;
  readonly accountImpact?: StatementAmountImpact;
  readonly moneyImpact?: StatementAmountImpact;
  readonly goodsImpact?: StatementGoodsImpact;
  /** Positive: more is owed, whoever owes it. */
  readonly arDelta: number;
  /** The part that neither money nor returned goods paid, but the customer's stored value. */
  readonly balanceSettled?: number;
  readonly storedValueDelta?: number;
  readonly receiptKind?: string;
  readonly linkedDocuments: readonly StatementLinkedDocument[];
  readonly referenceType?: string;
  readonly referenceNo?: string;
  readonly remark?: string;
  readonly searchText: string;
  /** The amount that stands for the whole item. */
  readonly dominantAmount: number;
}

type Derived = 'title' | 'settlementStatusLabel' | 'linkedDocuments' | 'searchText' | 'dominantAmount';

interface ItemFields extends Omit<PartnerStatementItem, Derived> {
  readonly title?: string;
  readonly linkedDocuments?: readonly StatementLinkedDocument[];
  readonly searchParts: readonly (string | null | undefined)[];
}

/** Completes an item by what follows from its other fields. */
export function createStatementItem({ searchParts, ...fields }: ItemFields): PartnerStatementItem {
  return {
    ...fields,
    title: fields.title ?? getStatementTitle(fields.eventType, fields.eventNo),
    linkedDocuments: fields.linkedDocuments ?? [],
    settlementStatusLabel: getSettlementStatusLabel(fields.settlementStatus),
    searchText: buildSearchText(searchParts),
    dominantAmount: getDominantAmount(fields),
  };
}

export function buildSearchText(parts: readonly (string | null | undefined)[]): string {
  return parts.filter(Boolean).join(' ').toLowerCase();
}

export function getDominantAmount({
  accountImpact,
  moneyImpact,
  storedValueDelta = 0,
  balanceSettled = 0,
}: Pick<
  PartnerStatementItem,
  'accountImpact' | 'moneyImpact' | 'storedValueDelta' | 'balanceSettled'
>): number {
  return Math.max(
    accountImpact?.amount ?? 0,
    moneyImpact?.amount ?? 0,
    Math.abs(storedValueDelta),
    Math.abs(balanceSettled),
  );
}

export function accountImpact(
  amount: number,
  increases: boolean,
  label = increases ? '账增加' : '账减少',
): StatementAmountImpact {
  return {
    label,
    amount: Math.abs(amount),
    direction: increases ? 'increase' : 'decrease',
    tone: increases ? 'danger' : 'success',
  };
}

export function moneyImpact(
  amount: number,
  comesIn: boolean,
  tone: StatementAmountImpact['tone'] = 'success',
): StatementAmountImpact {
  return {
    label: comesIn ? '钱收入' : '钱支出',
    amount: Math.abs(amount),
    direction: comesIn ? 'increase' : 'decrease',
    tone,
  };
}

export function buildSignedAccountImpact(amount: number): StatementAmountImpact | undefined {
  return amount === 0 ? undefined : accountImpact(amount, amount > 0);
}

export function buildSignedMoneyImpact(amount: number): StatementAmountImpact | undefined {
  return amount === 0 ? undefined : moneyImpact(amount, amount > 0);
}

/** "待收 ¥12.5": without the sign of the amount. */
export function labelledAmount(label: string, amount: number): string {
  return `${label} ${formatCurrencyCompact(Math.abs(amount))}`;
}
