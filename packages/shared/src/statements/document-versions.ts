import type { DateValue } from '../calendar/business-day.ts';
import { isDocumentTerminalCancelled } from '../documents/cancellation.ts';
import type { StatementSettlementStatus } from './item.ts';
import { labelledAmount } from './item.ts';

/** A version of a document's header. */
export interface StatementDocumentVersion {
  readonly billNo: string;
  readonly eventType: string;
  readonly sequence: number;
  readonly isLatest: boolean;
  readonly status?: string | null;
  readonly cancelledAt?: DateValue;
  readonly billDate: Date;
  readonly remark?: string | null;
}

/** The version that made the document, or the earliest known, and the latest. */
export interface StatementDocumentSnapshot<Version extends StatementDocumentVersion> {
  readonly created: Version;
  readonly current: Version;
}

/** One snapshot for each bill, in the order in which the bills first appear. */
export function buildSnapshots<Version extends StatementDocumentVersion>(
  versions: readonly Version[],
): StatementDocumentSnapshot<Version>[] {
  return Array.from(Map.groupBy(versions, ({ billNo }) => billNo).values(), (ofBill) => ({
    created:
      ofBill.find(({ eventType }) => eventType === 'created') ??
      ofBill.reduce((first, version) => (version.sequence < first.sequence ? version : first)),
    current:
      ofBill.find(({ isLatest }) => isLatest) ??
      ofBill.reduce((last, version) => (version.sequence > last.sequence ? version : last)),
  }));
}

/** Whether the document still counts. */
export function isEffective({ current }: StatementDocumentSnapshot<StatementDocumentVersion>): boolean {
  return !isDocumentTerminalCancelled(current);
}

/** The cancelled bills that are known, and those among the documents themselves. */
export function mergeCancelledLinkedBillNos(
  known: Iterable<string> | undefined,
  snapshots: readonly StatementDocumentSnapshot<StatementDocumentVersion>[],
): Set<string> {
  const cancelled = snapshots.filter((snapshot) => !isEffective(snapshot));
  return new Set([...(known ?? []), ...cancelled.map(({ created }) => created.billNo)]);
}

/** Compares what is open now with what the document first came to. */
export function resolveCreatedVsCurrentStatus(unpaid: number, total: number): StatementSettlementStatus {
  if (unpaid === 0) return 'settled';
  return Math.abs(unpaid) < Math.abs(total) ? 'partial' : 'unsettled';
}

export function resolveSettlementDescription(unpaid: number): string {
  if (unpaid === 0) return '已结清';
  return labelledAmount(unpaid > 0 ? '待收' : '应退', unpaid);
}
