import type { Model } from '@marwinto/object-store';
import {
  type DbMutationPlan,
  emptyDbMutationPlan,
  pushSyncStatusRestore,
  readRawSyncStatus,
} from '../../../sync/index.ts';
import type { UnsyncedOrderAggregate } from '../aggregate/index.ts';

/** Takes the void of a sale back, and makes the versions before it the latest again. Null when the row is no void. */
export function rejectedSalesCancelEventPlan(
  { headerRecords, detailRecords }: Pick<UnsyncedOrderAggregate, 'headerRecords' | 'detailRecords'>,
  recordId: string,
): DbMutationPlan | null {
  const header = headerRecords.find(({ id }) => id === recordId);
  if (!header || !isCancelled(header)) return null;
  const lines = detailRecords.filter((line) => isCancelled(line) && line.raw.order_id === recordId);
  const replaced = new Set([header, ...lines].map(({ raw }) => raw.prev_event_id).filter(Boolean));
  const plan = emptyDbMutationPlan();
  plan.destroyRecords.push(header, ...lines);
  for (const record of [...headerRecords, ...detailRecords]) {
    if (!replaced.has(record.raw.event_id)) continue;
    if (readRawSyncStatus(record) === 'updated') {
      // Marked as changed, the version would keep its place when a pull brings the void of another device.
      pushSyncStatusRestore(plan, record, true);
    } else {
      plan.invisibleFieldUpdates ??= [];
      plan.invisibleFieldUpdates.push({ record, assignments: { isLatest: true } });
    }
  }
  return plan;
}

function isCancelled({ raw }: Model): boolean {
  return raw.event_type === 'cancelled';
}
