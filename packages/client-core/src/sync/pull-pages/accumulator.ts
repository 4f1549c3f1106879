/*
 * Folds the pages of a pull into one map per table, from row id to the latest change, and splits
 * that into created, updated and deleted lists on request. A later page overrides an earlier one,
 * so pages must be added in the order they arrived.
 */
import type { SyncChangeSet, SyncRecord } from '@marwinto/shared/sync';
import type { PulledChanges } from '../helpers/index.ts';

type LastWord =
  { readonly bucket: 'created' | 'updated'; readonly record: SyncRecord } | { readonly bucket: 'deleted' };

/** Gathers the pages of one pull. The last change of a row counts, and it stands in one list only. */
export class PullChangesAccumulator {
  private readonly tables = new Map<string, Map<string, LastWord>>();
  private count = 0;

  /** The number of rows with a change. */
  get size(): number {
    return this.count;
  }

  add(page: SyncChangeSet): void {
    for (const [table, { created, updated, deleted }] of Object.entries(page)) {
      const rows = this.tables.get(table) ?? new Map<string, LastWord>();
      this.tables.set(table, rows);
      // The table's old size goes off and its new one comes on, so a repeated row counts once:
      // with a and b held, a page with a and c gives -2 + 3.
      this.count -= rows.size;
      for (const record of created) setLast(rows, record.id, { bucket: 'created', record });
      for (const record of updated) setLast(rows, record.id, { bucket: 'updated', record });
      for (const id of deleted) setLast(rows, id, { bucket: 'deleted' });
      this.count += rows.size;
    }
  }

  toChanges(): PulledChanges {
    return Object.fromEntries(Array.from(this.tables, ([table, rows]) => [table, listsOf(rows)]));
  }
}

function setLast(rows: Map<string, LastWord>, id: unknown, word: LastWord): void {
  if (typeof id !== 'string' || !id) return;
  // Setting an existing key would keep its old place; deleting it first puts the row at the end,
  // so the lists follow the order of last changes.
  rows.delete(id);
  rows.set(id, word);
}

function listsOf(rows: ReadonlyMap<string, LastWord>): PulledChanges[string] {
  const lists: PulledChanges[string] = { created: [], updated: [], deleted: [] };
  for (const [id, word] of rows) {
    if (word.bucket === 'deleted') lists.deleted.push(id);
    else lists[word.bucket].push(word.record);
  }
  return lists;
}
