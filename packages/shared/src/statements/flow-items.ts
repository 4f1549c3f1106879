/*
 * Turns wallet and account rows into statement items. Deleted rows are dropped, and account rows
 * must also be adjustments and not the source of an opening balance. Both builders take identity,
 * date and references from one helper, work out direction from the sign of the amount and the type
 * of partner, and let createStatementItem derive the rest. Impacts carry amounts without a sign,
 * so the sign survives only in the direction and in arDelta.
 */
import { type DateValue, toDate } from '../calendar/business-day.ts';
import { isOpeningBalanceSource, OPENING_BALANCE_ADJUSTMENT } from '../finance/opening-balance.ts';
import { safeSubtract } from '../money/amount.ts';
import { type PartnerType, REFERENCE_TYPES } from '../vocabulary/codes.ts';
import {
  accountImpact,
  createStatementItem,
  labelledAmount,
  moneyImpact,
  type PartnerStatementItem,
} from './item.ts';

/** A row of a partner's account, or of what a partner has paid in advance. */
export interface StatementFlowRow {
  readonly id: string;
  readonly flowType: string;
  readonly amount: number;
  readonly referenceType?: string | null;
  readonly referenceNo?: string | null;
  readonly remark?: string | null;
  readonly occurredAt?: DateValue;
  readonly createdAt?: DateValue;
  readonly isDeleted?: boolean;
}

export interface StatementFlows {
  readonly walletFlows: readonly StatementFlowRow[];
  readonly arFlows: readonly StatementFlowRow[];
}

/**
 * The element type admits null and undefined so that a row's optional referenceType can be looked
 * up directly; neither is in the set, so such a row fails this test.
 */
const ADJUSTMENT_TYPES: ReadonlySet<string | null | undefined> = new Set([
  REFERENCE_TYPES.ADJUSTMENT,
  REFERENCE_TYPES.BALANCE_ADJUST,
]);

/** Account flows appear only when adjusted by hand: the documents and payments already show the others. */
export function buildFlowItems(
  { walletFlows, arFlows }: StatementFlows,
  partnerType: PartnerType,
): PartnerStatementItem[] {
  // Wallet items come before account items, whatever their dates; nothing is sorted here.
  return [
    ...walletFlows
      .filter(({ isDeleted }) => !isDeleted)
      .map((flow) => buildWalletStatement(flow, partnerType)),
    ...arFlows
      .filter((flow) => !flow.isDeleted && !isOpeningBalanceSource(flow) && isAdjustmentArFlow(flow))
      .map((flow) => buildArAdjustmentStatement(flow, partnerType)),
  ];
}

export function isAdjustmentArFlow({ referenceType, flowType }: StatementFlowRow): boolean {
  return (
    ADJUSTMENT_TYPES.has(referenceType) ||
    referenceType === OPENING_BALANCE_ADJUSTMENT ||
    flowType === 'adjust'
  );
}

/** Older rows have no time of business. */
export function resolveFlowEventDate({ occurredAt, createdAt }: StatementFlowRow): Date {
  // A row with neither time falls to the epoch, which puts it at the end of a newest-first list
  // instead of failing.
  return toDate(occurredAt) ?? toDate(createdAt) ?? new Date(0);
}

export function buildWalletStatement(flow: StatementFlowRow, partnerType: PartnerType): PartnerStatementItem {
  const { id, amount, flowType, referenceType, referenceNo, remark } = flow;
  const isCustomer = partnerType === 'customer';
  const wallet = isCustomer ? '预收' : '预付';
  const isCancellation = referenceType === REFERENCE_TYPES.DEPOSIT_CANCELLATION;
  // Cancellation wins over adjustment: a cancelled deposit whose flowType is 'adjust' still
  // becomes a 'prepayment' item.
  const isAdjustment = !isCancellation && (ADJUSTMENT_TYPES.has(referenceType) || flowType === 'adjust');
  // The sign reads in opposite ways for the two partners. A customer's 50 comes into the shop,
  // while a supplier's 50 leaves it and a supplier's -50 comes back. Zero counts as coming in for
  // a customer and as leaving for a supplier.
  const comesIn = isCustomer ? amount >= 0 : amount < 0;
  const fallback = isCancellation ? '储值作废' : isAdjustment ? '余额调整' : '预收预付';
  // An amount of 100 gives a money impact of 100 and an arDelta of -100; a withdrawal of -100
  // gives the same impact amount, but an arDelta of 100.
  return createStatementItem({
    ...describeFlow(flow, 'wallet', partnerType),
    eventType: isAdjustment ? 'balance_adjustment' : 'prepayment',
    eventKind: 'settlement',
    eventNo: referenceNo || id,
    badgeLabel: isCancellation ? `${wallet}作废` : isAdjustment ? '调整' : wallet,
    description: remark || fallback,
    settlementStatus: 'not_involved',
    moneyImpact: moneyImpact(amount, comesIn, isAdjustment ? 'neutral' : 'success'),
    // Money paid in advance lowers what its payer owes, for customers as for the shop.
    arDelta: safeSubtract(0, amount),
    searchParts: [referenceNo, remark, wallet, isAdjustment ? '调整' : undefined],
  });
}

export function buildArAdjustmentStatement(
  flow: StatementFlowRow,
  partnerType: PartnerType,
): PartnerStatementItem {
  const { id, amount, referenceType, referenceNo, remark } = flow;
  const isCorrection = referenceType === OPENING_BALANCE_ADJUSTMENT;
  // An opening row is known by its number or by its remark, so changing the text of such remarks
  // changes how rows are classed. A correction is ruled out first, because its remark may hold the
  // same word.
  const isOpening = !isCorrection && (referenceNo === 'OPEN' || !!remark?.includes('期初'));
  // Supplier rows carry the opposite sign: -300 raises what is owed and ends as an arDelta of 300,
  // just as 300 does for a customer. Zero counts as raising for both.
  const raises = partnerType === 'customer' ? amount >= 0 : amount <= 0;
  const opening = isOpening ? describeOpening(partnerType, raises) : undefined;
  // Opening rows and corrections show no number, and both bring their own title below. The
  // referenceNo still goes into the search text.
  const eventNo = isOpening || isCorrection ? '' : referenceNo || id;
  // When no accountLabel is given, undefined lets accountImpact choose its default label by
  // direction.
  const impact = accountImpact(amount, raises, opening?.accountLabel);
  // A customer's opening row of -80 gets the title 期初预收, a description of 80 without its sign, an
  // arDelta of -80 and the status 'unsettled', since opening rows never count as settled here. The
  // remark set below replaces the one from describeFlow, even when it is undefined.
  return createStatementItem({
    ...describeFlow(flow, 'ar', partnerType),
    eventType: 'balance_adjustment',
    eventKind: 'business',
    eventNo,
    title: isCorrection ? '期初调整' : opening?.title,
    badgeLabel: isOpening ? '期初' : '调整',
    description: isCorrection
      ? '期初调整'
      : opening
        ? labelledAmount(opening.owed, amount)
        : (remark ?? '余额调整'),
    settlementStatus: isOpening || raises ? 'unsettled' : 'settled',
    accountImpact: impact,
    arDelta: raises ? impact.amount : -impact.amount,
    remark: isCorrection && remark === '期初调整' ? undefined : (remark ?? undefined),
    searchParts: [
      eventNo,
      referenceNo,
      remark,
      opening?.title ?? '余额调整',
      partnerType === 'customer' ? '应收' : '应付',
    ],
  });
}

/**
 * The source prefix keeps a wallet row and an account row with the same id apart in one list.
 * Nulls become undefined to fit the optional fields of an item.
 */
function describeFlow(flow: StatementFlowRow, source: 'wallet' | 'ar', partnerType: PartnerType) {
  return {
    id: `${source}:${flow.id}`,
    eventDate: resolveFlowEventDate(flow),
    partnerType,
    referenceType: flow.referenceType ?? undefined,
    referenceNo: flow.referenceNo ?? undefined,
    remark: flow.remark ?? undefined,
  };
}

/**
 * A balance that does not raise the debt is shown as money held in advance, so only that case
 * replaces the account label.
 */
function describeOpening(partnerType: PartnerType, raises: boolean) {
  const isCustomer = partnerType === 'customer';
  if (raises) return { title: '期初欠款', owed: isCustomer ? '待收' : '待付' };
  const prepaid = isCustomer ? '预收' : '预付';
  return { title: `期初${prepaid}`, owed: prepaid, accountLabel: prepaid };
}
