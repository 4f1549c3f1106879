import type { Database } from '@marwinto/object-store';
import type { DocumentListAnchor } from './document-sql.ts';

const REMEMBERED_PAGES = 50;

const endsByDatabase = new WeakMap<Database, Map<string, DocumentListAnchor>>();

/**
 * The ends of the pages of a list that were read last. The page after one of them starts there: it needs no way through
 * all documents before it, and repeats none when another has come in since.
 */
export function pageEndsOf(database: Database, query: object) {
  const ends = endsByDatabase.get(database) ?? new Map<string, DocumentListAnchor>();
  endsByDatabase.set(database, ends);
  const list = JSON.stringify(query);
  const keyOf = (nextOffset: number) => `${nextOffset} ${list}`;
  return {
    find: (offset: number) => ends.get(keyOf(offset)),
    remember: (nextOffset: number, end: DocumentListAnchor): void => {
      const key = keyOf(nextOffset);
      ends.delete(key);
      ends.set(key, end);
      const [oldest] = ends.keys();
      if (ends.size > REMEMBERED_PAGES && oldest !== undefined) ends.delete(oldest);
    },
  };
}
