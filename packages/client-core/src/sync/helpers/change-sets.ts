import type { SyncChangeSet, SyncRecord } from '@marwinto/shared/sync';

/** A pulled change of one table in column names. The steps before it is applied may still alter it. */
export interface PulledTableChanges {
  created: SyncRecord[];
  updated: SyncRecord[];
  deleted: string[];
}
export type PulledChanges = Record<string, PulledTableChanges>;

/** Ids by table that must stay as they are after a push. */
export type RejectedIds = Readonly<Record<string, readonly string[]>>;

export interface ChangeCounts {
  readonly total: number;
  /** The counts of those tables that have changes. */
  readonly details: Readonly<
    Record<string, { readonly created: number; readonly updated: number; readonly deleted: number }>
  >;
}

export function countChanges(changes: SyncChangeSet): ChangeCounts {
  const details = Object.fromEntries(
    Object.entries(changes)
      .map(([table, { created, updated, deleted }]) => {
        return [
          table,
          { created: created.length, updated: updated.length, deleted: deleted.length },
        ] as const;
      })
      .filter(([, counts]) => totalOf(counts) > 0),
  );
  return { total: Object.values(details).reduce((sum, counts) => sum + totalOf(counts), 0), details };
}

function totalOf(counts: ChangeCounts['details'][string]): number {
  return counts.created + counts.updated + counts.deleted;
}

export function ensureTableChanges(changes: PulledChanges, table: string): PulledTableChanges {
  changes[table] ??= { created: [], updated: [], deleted: [] };
  return changes[table];
}

export function pushDeleted(changes: PulledTableChanges, ids: readonly string[]): void {
  changes.deleted = [...new Set([...changes.deleted, ...ids])];
}

/** Each table's ids once, in the order in which they come. Tables without any are left out. */
export function mergeRejectedIds(...maps: readonly (RejectedIds | undefined)[]): RejectedIds {
  const merged: Record<string, string[]> = {};
  for (const [table, ids] of maps.flatMap((map) => Object.entries(map ?? {}))) {
    if (ids.length > 0) merged[table] = [...new Set([...(merged[table] ?? []), ...ids])];
  }
  return merged;
}

/** The tenants whose rows come or change, in order of appearance. */
export function collectAffectedTenantIds(changes: SyncChangeSet): string[] {
  const tenantIds = new Set<string>();
  for (const [table, { created, updated }] of Object.entries(changes)) {
    const column = table === 'tenants' ? 'id' : 'tenant_id';
    for (const list of [created, updated]) {
      for (const { [column]: id } of list) if (typeof id === 'string' && id) tenantIds.add(id);
    }
  }
  return [...tenantIds];
}
