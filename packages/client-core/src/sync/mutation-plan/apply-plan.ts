import type { Database, Model } from '@marwinto/object-store';
import { assignPlanField, markAsSynced, writeModelRawFieldInvisibly } from './fields.ts';
import { commitPreparedMutationBatch } from './mutation-run.ts';
import type { DbMutationPlan } from './plan.ts';

/** Stores the whole plan in one batch. Only inside `runSyncMutationWrite`. */
export function applyDbMutationPlanWithConflictRecording(database: Database, plan: DbMutationPlan): void {
  commitPreparedMutationBatch(database, [
    ...plan.destroyRecords.map((record) => record.prepareDestroyPermanently()),
    ...prepareDbMutationPlanUpdateOps(plan),
    ...plan.restoreRaws.map(({ collection, raw }) => collection.prepareCreateFromRaw(raw)),
  ]);
}

/** All changes of a plan to one row. */
interface RecordChange {
  readonly visible: Map<string, unknown>;
  readonly invisible: Map<string, unknown>;
  isRestored: boolean;
  isLatest: boolean | undefined;
}

/** One update for each row, however many entries name it; the later one wins. Rows that the plan destroys have none. */
export function prepareDbMutationPlanUpdateOps(plan: DbMutationPlan): Model[] {
  const destroyed = new Set(plan.destroyRecords);
  return [...changesByRecord(plan)]
    .filter(([record]) => !destroyed.has(record))
    .map(([record, change]) => record.prepareUpdate((row) => apply(row, change)));
}

function changesByRecord(plan: DbMutationPlan): ReadonlyMap<Model, RecordChange> {
  const changes = new Map<Model, RecordChange>();
  const changeOf = (record: Model): RecordChange => {
    const known = changes.get(record);
    if (known) return known;
    const change = { visible: new Map(), invisible: new Map(), isRestored: false, isLatest: undefined };
    changes.set(record, change);
    return change;
  };
  for (const { record, assignments } of plan.fieldUpdates ?? []) {
    for (const [field, value] of Object.entries(assignments)) changeOf(record).visible.set(field, value);
  }
  for (const { record, assignments } of plan.invisibleFieldUpdates ?? []) {
    for (const [field, value] of Object.entries(assignments)) changeOf(record).invisible.set(field, value);
  }
  for (const { record, isLatest } of plan.syncStatusRestores ?? []) {
    Object.assign(changeOf(record), { isRestored: true, isLatest });
  }
  return changes;
}

function apply(row: Model, { visible, invisible, isRestored, isLatest }: RecordChange): void {
  for (const [field, value] of invisible) writeModelRawFieldInvisibly(row, field, value);
  for (const [field, value] of visible) assignPlanField(row, field, value);
  if (isLatest !== undefined) assignPlanField(row, 'isLatest', isLatest);
  if (isRestored) markAsSynced(row);
}
