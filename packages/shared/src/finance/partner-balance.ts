import { safeSubtract, toCents } from '../money/amount.ts';
import { centsToUnit, sqlRoundHalfUpCents } from '../money/sql-amounts.ts';
import type { PartnerType } from '../vocabulary/codes.ts';
import { openCents } from './arithmetic.ts';

/** The fields of a flow that its partner's balance depends on. */
export interface BalanceFlow {
  readonly amount: number;
  readonly isDeleted?: boolean | null | undefined;
}

export interface CustomerSettlementTotals {
  readonly totalReceivable: number;
  readonly totalReceived: number;
  /** Positive: the customer owes the shop. */
  readonly balance: number;
}

export interface SupplierSettlementTotals {
  readonly totalPayable: number;
  readonly totalPaid: number;
  /** Positive: the shop owes the supplier. */
  readonly balance: number;
}

export interface PartnerStatementBalances {
  readonly openingBalance: number;
  readonly closingBalance: number;
  readonly periodAccountIncrease: number;
  readonly periodAccountDecrease: number;
}

export function calculateBalanceFromFlows(flows: readonly BalanceFlow[]): number {
  const { raised, lowered } = sumBySign(flows);
  return safeSubtract(raised, lowered);
}

export function calculateSupplierBalanceFromTotals(totalPayable: number, totalPaid: number): number {
  return safeSubtract(totalPayable, totalPaid);
}

export function calculateCustomerSettlementFromArFlows(
  flows: readonly BalanceFlow[],
): CustomerSettlementTotals {
  const { raised: totalReceivable, lowered: totalReceived } = sumBySign(flows);
  return { totalReceivable, totalReceived, balance: safeSubtract(totalReceivable, totalReceived) };
}

/** A supplier's flows are signed the other way round: what the shop owes is negative. */
export function calculateSupplierSettlementFromArFlows(
  flows: readonly BalanceFlow[],
): SupplierSettlementTotals {
  const { raised: totalPaid, lowered: totalPayable } = sumBySign(flows);
  return {
    totalPayable,
    totalPaid,
    balance: calculateSupplierBalanceFromTotals(totalPayable, totalPaid),
  };
}

function sumBySign(flows: readonly BalanceFlow[]): { readonly raised: number; readonly lowered: number } {
  let raised = 0;
  let lowered = 0;
  for (const { amount, isDeleted } of flows) {
    if (isDeleted) continue;
    const cents = toCents(amount);
    if (cents > 0) raised += cents;
    else lowered -= cents;
  }
  return { raised: centsToUnit(raised), lowered: centsToUnit(lowered) };
}

export function calculatePartnerNetBalanceFromArFlows(
  flows: readonly BalanceFlow[],
  partnerType: PartnerType,
): number {
  return calculatePartnerMovement(flows, partnerType).balance;
}

/** The caller chooses the three sets of flows; that they fit together is not checked. */
export function summarizePartnerStatementBalances(
  partnerType: PartnerType,
  flows: {
    readonly openingFlows: readonly BalanceFlow[];
    readonly periodFlows: readonly BalanceFlow[];
    readonly closingFlows: readonly BalanceFlow[];
  },
): PartnerStatementBalances {
  const period = calculatePartnerMovement(flows.periodFlows, partnerType);
  return {
    openingBalance: calculatePartnerNetBalanceFromArFlows(flows.openingFlows, partnerType),
    closingBalance: calculatePartnerNetBalanceFromArFlows(flows.closingFlows, partnerType),
    periodAccountIncrease: period.increase,
    periodAccountDecrease: period.decrease,
  };
}

/** How far the flows raised and lowered what is owed, and the balance that they leave. */
export function calculatePartnerMovement(
  flows: readonly BalanceFlow[],
  partnerType: PartnerType,
): { readonly increase: number; readonly decrease: number; readonly balance: number } {
  if (partnerType === 'supplier') {
    const { totalPayable, totalPaid, balance } = calculateSupplierSettlementFromArFlows(flows);
    return { increase: totalPayable, decrease: totalPaid, balance };
  }
  const { totalReceivable, totalReceived, balance } = calculateCustomerSettlementFromArFlows(flows);
  return { increase: totalReceivable, decrease: totalReceived, balance };
}

/** What the partners owe together. One partner's prepayment doesn't reduce another's debt. */
export function sumPositivePartnerBalances(balances: readonly number[]): number {
  const owed = balances.reduce((sum, balance) => sum + openCents(balance), 0);
  return centsToUnit(owed);
}

/**
 * Sums stored amounts in the database as the functions above sum them in memory; `partnerArBalanceFromCents` makes
 * the balance of it. `amountColumn` goes into the query as it stands: only ever a fixed name. Choosing and grouping
 * the rows is the caller's part.
 */
export function buildPartnerArBalanceCentsSql(
  amountColumn: string,
  dialect: 'sqlite' | 'postgres' = 'sqlite',
): string {
  return `SUM(${sqlRoundHalfUpCents(amountColumn, dialect)})`;
}

export function partnerArBalanceFromCents(summedCents: number, partnerType: PartnerType): number {
  return centsToUnit(partnerType === 'supplier' ? -summedCents : summedCents);
}
