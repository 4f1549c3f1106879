import { type DateValue, toDate } from '../calendar/business-day.ts';
import { safeAdd, safeSubtract } from '../money/amount.ts';
import type { PartnerType } from '../vocabulary/codes.ts';
import { toFiniteNumber } from './arithmetic.ts';
import { type FlowReference, isOpeningBalanceSource } from './opening-balance.ts';
import { calculatePartnerMovement } from './partner-balance.ts';

export { toFiniteNumber as toDebtSnapshotNumber };

/** A flow as far as statements read it. */
export interface PartnerFlow extends FlowReference {
  readonly amount?: number | string | null | undefined;
  readonly occurredAt?: DateValue;
  readonly isDeleted?: boolean | null | undefined;
}

/**
 * Which of a partner's flows count: the opening balance alone, what moved in a period, or everything up to a moment.
 * An opening balance counts whatever its date, and is never a movement.
 */
export type PartnerFlowSelection =
  | { readonly kind: 'initial' }
  | ({ readonly kind: 'period' } & PartnerPeriodWindow)
  | ({ readonly kind: 'balance' } & PartnerBalanceCutoff);

export interface PartnerPeriodWindow {
  readonly start?: Date | undefined;
  readonly end?: Date | undefined;
}

interface PartnerBalanceCutoff {
  /** Leaves out this instant itself. */
  readonly before?: Date | undefined;
  /** Takes in this instant itself. */
  readonly through?: Date | undefined;
}

export interface RestatedBalanceOptions extends PartnerBalanceCutoff {
  readonly openingOnly?: boolean | undefined;
}

/** Positive balances: the customer owes the shop, or the shop owes the supplier. */
export interface PartnerPeriod {
  readonly initialBalance: number;
  readonly openingBalance: number;
  readonly periodAccountIncrease: number;
  readonly periodAccountDecrease: number;
  readonly closingBalance: number;
}

/** A number is an instant even where `toDate` takes it for no date, as the database does too. */
export function toDebtSnapshotDate(value: DateValue): Date | undefined {
  return toDate(typeof value === 'number' ? new Date(value) : value);
}

export function assertPartnerFlowSelection(selection: PartnerFlowSelection): void {
  for (const bound of boundsOf(selection)) {
    if (bound && Number.isNaN(bound.getTime())) throw new Error('Invalid business date');
  }
  if (selection.kind !== 'period') return;
  const { start, end } = selection;
  if (start && end && start > end) throw new Error('Business period starts after its end');
}

function boundsOf(selection: PartnerFlowSelection): readonly (Date | undefined)[] {
  if (selection.kind === 'initial') return [];
  return selection.kind === 'period'
    ? [selection.start, selection.end]
    : [selection.before, selection.through];
}

export function selectPartnerFlowRows<Flow extends PartnerFlow>(
  flows: readonly Flow[],
  selection: PartnerFlowSelection,
): Flow[] {
  assertPartnerFlowSelection(selection);
  return flows.filter((flow) => {
    if (flow.isDeleted) return false;
    if (isOpeningBalanceSource(flow)) return selection.kind !== 'period';
    if (selection.kind === 'initial') return false;
    const occurredAt = toDebtSnapshotDate(flow.occurredAt);
    return occurredAt !== undefined && isWithin(occurredAt, selection);
  });
}

function isWithin(instant: Date, selection: Exclude<PartnerFlowSelection, { kind: 'initial' }>): boolean {
  if (selection.kind === 'period') {
    const { start, end } = selection;
    return (!start || instant >= start) && (!end || instant <= end);
  }
  const { before, through } = selection;
  return (!before || instant < before) && (!through || instant <= through);
}

export function calculatePartnerPeriod(
  flows: readonly PartnerFlow[],
  partnerType: PartnerType,
  { start, end }: PartnerPeriodWindow,
): PartnerPeriod {
  const period = movementOf(selectPartnerFlowRows(flows, { kind: 'period', start, end }), partnerType);
  const initialBalance = calculateRestatedPartnerBalance(flows, partnerType, { openingOnly: true });
  const openingBalance = start
    ? calculateRestatedPartnerBalance(flows, partnerType, { before: start })
    : initialBalance;
  return Object.freeze({
    initialBalance,
    openingBalance,
    periodAccountIncrease: period.increase,
    periodAccountDecrease: period.decrease,
    closingBalance: safeSubtract(safeAdd(openingBalance, period.increase), period.decrease),
  });
}

export function selectRestatedBalanceFlows<Flow extends PartnerFlow>(
  flows: readonly Flow[],
  { openingOnly, before, through }: RestatedBalanceOptions = {},
): Flow[] {
  return selectPartnerFlowRows(
    flows,
    openingOnly ? { kind: 'initial' } : { kind: 'balance', before, through },
  );
}

/** The balance as the flows known today make it, up to the given moment. */
export function calculateRestatedPartnerBalance(
  flows: readonly PartnerFlow[],
  partnerType: PartnerType,
  options?: RestatedBalanceOptions,
): number {
  return movementOf(selectRestatedBalanceFlows(flows, options), partnerType).balance;
}

function movementOf(flows: readonly PartnerFlow[], partnerType: PartnerType) {
  const amounts = flows.map(({ amount }) => ({ amount: toFiniteNumber(amount) }));
  return calculatePartnerMovement(amounts, partnerType);
}
