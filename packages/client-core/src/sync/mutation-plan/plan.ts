import type { AnyCollection, AnyRow, Model } from '@marwinto/object-store';

/** A row to be created just as it is given, with its id and status. */
export interface RestoredRow {
  readonly collection: AnyCollection;
  readonly raw: Readonly<Partial<AnyRow>>;
}

export interface RecordAssignments {
  readonly record: Model;
  /** By the names of the model's properties or of its columns. */
  readonly assignments: Readonly<Record<string, unknown>>;
}

export interface SyncStatusRestore {
  readonly record: Model;
  /** What `is_latest` becomes; it stays as it is without. */
  readonly isLatest?: boolean | undefined;
}

/** A plan that is still being made. */
export interface DbMutationPlanDraft {
  /** Removed without a trace for the server. */
  destroyRecords: Model[];
  /** Created after all destructions, so that a row may come in the place of one with its id. */
  restoreRaws: RestoredRow[];
  /** Count as changes of this device, unless the same row is also restored. */
  fieldUpdates?: RecordAssignments[];
  /** Leave no trace: nothing waits to be pushed because of them. */
  invisibleFieldUpdates?: RecordAssignments[];
  /** Rows that end as synchronised, with nothing to push. */
  syncStatusRestores?: SyncStatusRestore[];
}

/** What one step of convergence does to the rows of the database. */
export type DbMutationPlan = {
  readonly [List in keyof DbMutationPlanDraft]: Readonly<DbMutationPlanDraft[List]>;
};

export function emptyDbMutationPlan(): DbMutationPlanDraft {
  return { destroyRecords: [], restoreRaws: [] };
}

/** Each row is destroyed once, and optional lists without entries are left out. */
export function mergeDbMutationPlans(...plans: readonly DbMutationPlan[]): DbMutationPlanDraft {
  const fieldUpdates = plans.flatMap((plan) => plan.fieldUpdates ?? []);
  const invisibleFieldUpdates = plans.flatMap((plan) => plan.invisibleFieldUpdates ?? []);
  const syncStatusRestores = plans.flatMap((plan) => plan.syncStatusRestores ?? []);
  return {
    destroyRecords: [...new Set(plans.flatMap(({ destroyRecords }) => destroyRecords))],
    restoreRaws: plans.flatMap(({ restoreRaws }) => restoreRaws),
    ...(fieldUpdates.length > 0 && { fieldUpdates }),
    ...(invisibleFieldUpdates.length > 0 && { invisibleFieldUpdates }),
    ...(syncStatusRestores.length > 0 && { syncStatusRestores }),
  };
}

export function rollbackPlanHasWork(plan: DbMutationPlan): boolean {
  return Object.values(plan).some((list) => list !== undefined && list.length > 0);
}
