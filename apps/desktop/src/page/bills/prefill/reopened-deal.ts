import type { DocumentPrefill } from '@marwinto/shared/bridge';

/** What a bill keeps of the voided one whose place it takes. */
export interface ReopenedDeal {
  /** Money that came later stays to the partner's credit until the new bill has it. */
  readonly paid: number;
  /** Empty for today. */
  readonly businessDay: string;
  readonly replaces: string;
}

/** Booked as it is, it leaves balances, cash and reports as they were. */
export function reopenedDealOf(
  { billNo, paidAmount, businessDay }: DocumentPrefill,
  today: string,
): ReopenedDeal {
  return { paid: paidAmount, businessDay: businessDay === today ? '' : businessDay, replaces: billNo };
}
