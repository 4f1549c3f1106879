import type { SyncConflict } from '@marwinto/shared/sync';

/** Names a conflict: the same one has the same key in every report of it. */
export function buildConflictKey(conflict: SyncConflict): string {
  const { type, table } = conflict;
  if (type !== 'unique_constraint_merge') return JSON.stringify([type, table, conflict.recordId]);
  return JSON.stringify([type, table, conflict.localId, conflict.serverId ?? conflict.serverRecord.id]);
}
