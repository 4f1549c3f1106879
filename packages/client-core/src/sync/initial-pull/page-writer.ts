import { applyRemoteChanges, type Database } from '@marwinto/object-store';
import { APPEND_ONLY_TABLES, ensureTableChanges, type PulledChanges } from '../helpers/index.ts';
import { reportRefusedRecords, throwIfCancelled } from '../pull-pages/index.ts';

export const SYNC_PULL_APPLY_CHUNK_RECORDS = 999;

/** In the order of the page, each with at most so many records. */
export function splitPullChangesIntoChunks(
  changes: PulledChanges,
  maxRecords = SYNC_PULL_APPLY_CHUNK_RECORDS,
): PulledChanges[] {
  const limit = Math.max(1, Math.floor(maxRecords));
  const chunks: PulledChanges[] = [];
  let room = 0;
  for (const [table, lists] of Object.entries(changes)) {
    for (const bucket of ['created', 'updated', 'deleted'] as const) {
      for (let start = 0; start < lists[bucket].length; ) {
        if (room === 0) {
          chunks.push({});
          room = limit;
        }
        const entries = lists[bucket].slice(start, start + room);
        const chunk = ensureTableChanges(chunks.at(-1) ?? {}, table);
        Object.assign(chunk, { [bucket]: entries });
        start += entries.length;
        room -= entries.length;
      }
    }
  }
  return chunks;
}

/** Writes a page in slices, between which others have their turn. */
export async function applyInitialPullPage(
  database: Database,
  changes: PulledChanges,
  resetCount: number,
  signal?: AbortSignal,
): Promise<void> {
  for (const chunk of splitPullChangesIntoChunks(changes)) {
    throwIfCancelled(signal);
    await database.write(() => {
      throwIfCancelled(signal);
      database.assertNotResetSince(resetCount);
      reportRefusedRecords(applyRemoteChanges(database, chunk, { appendOnlyTables: APPEND_ONLY_TABLES }));
    }, 'sync-initial-paged-apply');
  }
}
