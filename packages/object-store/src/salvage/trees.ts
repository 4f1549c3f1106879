import type { Pages } from './pages.ts';
import { childrenOf, INNER_PAGE, kindOf, LEAF_PAGE, recordsOf } from './records.ts';

export interface StoredTable {
  /** The page that leads to all others of the table. */
  readonly root: number;
  /** The statement that created the table. */
  readonly sql: string;
}

/** The types of the entries in the file's own schema table. An entry begins with its type. */
const SCHEMA_ENTRIES: ReadonlySet<unknown> = new Set(['table', 'index', 'view', 'trigger']);

/** The tables of the file by their names. Each page is asked: the one that leads to them may be lost. */
export function findTables(pages: Pages): ReadonlyMap<string, StoredTable> {
  const tables = new Map<string, StoredTable>();
  for (let page = 1; page <= pages.count; page++) {
    if (kindOf(pages.read(page), page) !== LEAF_PAGE) continue;
    for (const [type, name, , root, sql] of recordsOf(pages, page)) {
      if (!SCHEMA_ENTRIES.has(type)) break;
      if (type !== 'table' || typeof name !== 'string') continue;
      if (typeof root !== 'number' || typeof sql !== 'string') continue;
      // An old copy may lie on a page that is free now. It lacks the columns that were added since.
      if (sql.length >= (tables.get(name)?.sql.length ?? 0)) tables.set(name, { root, sql });
    }
  }
  return tables;
}

export interface Tree {
  readonly leaves: readonly number[];
  /** Pages are missing, and more leaves may be somewhere in the file. */
  readonly isTorn: boolean;
}

export function followTree(pages: Pages, root: number | undefined): Tree {
  const leaves: number[] = [];
  let isTorn = false;
  const seen = new Set<number>();
  const open = [root ?? 0];
  for (let page = open.pop(); page !== undefined; page = open.pop()) {
    const bytes = isPageOf(pages, page) && !seen.has(page) ? pages.read(page) : Buffer.alloc(0);
    seen.add(page);
    const kind = kindOf(bytes, page);
    if (kind === LEAF_PAGE) leaves.push(page);
    else if (kind === INNER_PAGE) open.push(...childrenOf(bytes, page).toReversed());
    else isTorn = true;
  }
  return { leaves, isTorn };
}

/** The leaves to which no way leads, without those that were given up: their rows live on elsewhere, or were deleted. */
export function findStrayLeaves(pages: Pages, known: ReadonlySet<number>): number[] {
  const free = findFreePages(pages);
  const stray: number[] = [];
  for (let page = 1; page <= pages.count; page++) {
    if (known.has(page) || free.has(page)) continue;
    if (kindOf(pages.read(page), page) === LEAF_PAGE) stray.push(page);
  }
  return stray;
}

/** Free pages are kept in lists, each of which names the next one. */
function findFreePages(pages: Pages): ReadonlySet<number> {
  const free = new Set<number>();
  let list = pages.read(1).readUInt32BE(32);
  while (isPageOf(pages, list) && !free.has(list)) {
    free.add(list);
    const bytes = pages.read(list);
    const count = Math.min(bytes.readUInt32BE(4), pages.pageBytes / 4 - 2);
    for (let entry = 0; entry < count; entry++) free.add(bytes.readUInt32BE(8 + 4 * entry));
    list = bytes.readUInt32BE(0);
  }
  return free;
}

function isPageOf(pages: Pages, page: number): boolean {
  return page >= 1 && page <= pages.count;
}
