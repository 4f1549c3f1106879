import {
  buildModifyEventData,
  type DocumentVersionState,
  resolveOrderPaymentStatus,
} from '@marwinto/shared/documents';
import { clampAllocationAmount } from '@marwinto/shared/finance';
import { safeAdd, safeSubtract } from '@marwinto/shared/money';
import type { AllocationRow } from '../linked/index.ts';

/** The amounts that limit what can still be put on a document from its sources. */
export interface SettlementState {
  readonly total: number;
  /** The amount that is settled in all ways. */
  readonly settled: number;
  /** The paid amount of the latest version itself, which allocations without a version don't change. */
  readonly paid: number;
  /** The part of the paid amount that came from each source, by its bill number. */
  readonly contributions: ReadonlyMap<string, number>;
  /** The amount that each source has left, by its bill number. */
  readonly capacities: ReadonlyMap<string, number>;
  /** The sources that were cancelled since. */
  readonly cancelledSources: ReadonlySet<string>;
}

/** One allocation put on a new version of its document. */
export interface RebasedAllocation<Version> {
  readonly row: AllocationRow;
  /** Negative when money is taken back. */
  readonly amount: number;
  readonly version: Version;
  /** The source was cancelled: the money that it had given is taken back by a row of its own. */
  readonly isRevoked: boolean;
}

interface RebasePlan<Version> {
  readonly rebased: readonly RebasedAllocation<Version>[];
  /** Allocations of which nothing is left. The money stays with its receipt or payment. */
  readonly dropped: readonly AllocationRow[];
}

/** Repeats allocations on a document as it is now, one version for each, as far as it and their sources allow. */
export function planRebaseOnHead<State extends DocumentVersionState>(
  head: State,
  rows: readonly AllocationRow[],
  state: SettlementState,
) {
  const { total, cancelledSources } = state;
  const contributions = new Map(state.contributions);
  const capacities = new Map(state.capacities);
  let { paid, settled } = state;
  const nextVersion = (previous: State, row: AllocationRow) =>
    buildModifyEventData(previous, {
      paidAmount: paid,
      status: resolveOrderPaymentStatus(total, paid),
      ...(row.operated_by && { operatedBy: row.operated_by }),
    });
  type Version = ReturnType<typeof nextVersion>;
  const rebased: RebasedAllocation<Version>[] = [];
  const dropped: AllocationRow[] = [];
  for (const row of rows) {
    const source = row.source_bill_no;
    const contribution = contributions.get(source) ?? 0;
    const isRevoked = row.amount > 0 && cancelledSources.has(source);
    const amount =
      row.amount > 0 && !isRevoked
        ? clampAllocationAmount(Math.min(row.amount, capacities.get(source) ?? 0), settled, total)
            .clampedAmount
        : -Math.max(0, Math.min(contribution, paid));
    if (amount === 0) {
      dropped.push(row);
      continue;
    }
    contributions.set(source, safeAdd(contribution, amount));
    if (amount > 0) capacities.set(source, safeSubtract(capacities.get(source) ?? 0, amount));
    paid = safeAdd(paid, amount);
    settled = safeAdd(settled, amount);
    const previous = (rebased.at(-1)?.version ?? head) as State;
    rebased.push({ row, amount, version: nextVersion(previous, row), isRevoked });
  }
  return { rebased, dropped } satisfies RebasePlan<Version>;
}
