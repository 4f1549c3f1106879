import type { AnyCollection, AnyRow, Model } from '@marwinto/object-store';

/** A row to be created just as it is given, with its id and status. */
export interface RestoredRow {
  readonly collection: AnyCollection;
  readonly raw: Readonly<Partial<AnyRow>>;
}

export interface RecordAssignments {
  readonly record: Model;
  /** The new values by the names of the model's properties or of its columns. */
  readonly assignments: Readonly<Record<string, unknown>>;
}

export interface SyncStatusRestore {
  readonly record: Model;
  /** The new value of `is_latest`, which stays as it is when this is absent. */
  readonly isLatest?: boolean | undefined;
}

/** A plan that is still being made. */
export interface DbMutationPlanDraft {
  /** Rows that are removed without telling the server. */
  destroyRecords: Model[];
  /** Rows that are created after all destructions, so that one may replace a row with its id. */
  restoreRaws: RestoredRow[];
  /** Changes that are pushed as this device's own, unless the same row is also restored. */
  fieldUpdates?: RecordAssignments[];
  /** Changes that leave nothing to push. */
  invisibleFieldUpdates?: RecordAssignments[];
  /** Rows that end as synchronised, with nothing to push. */
  syncStatusRestores?: SyncStatusRestore[];
}

/** The changes that one step of convergence makes to the rows of the database. */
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
