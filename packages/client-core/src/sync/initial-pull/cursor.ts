import type { Database } from '@marwinto/object-store';
import { isRecord } from '@marwinto/shared/text';

export const INITIAL_PULL_CURSOR_KEY = 'sync.initial-pull-cursor';

/** The place where an interrupted first pull goes on. */
export interface InitialPullCursor {
  readonly cursor: string;
  /** The schema version of the tables that the earlier pages were written to. */
  readonly schemaVersion: number;
}

export function readInitialPullCursor(database: Database): InitialPullCursor | undefined {
  const text = database.storage.getLocal(INITIAL_PULL_CURSOR_KEY);
  if (text === null) return undefined;
  const stored = parseCursor(text);
  if (!stored) clearInitialPullCursor(database);
  return stored;
}

function parseCursor(text: string): InitialPullCursor | undefined {
  try {
    const stored: unknown = JSON.parse(text);
    if (!isRecord(stored)) return undefined;
    const { cursor, schemaVersion } = stored;
    if (typeof cursor !== 'string' || !cursor || typeof schemaVersion !== 'number') return undefined;
    return { cursor, schemaVersion };
  } catch {
    // Without a place to go on from, the pull starts at page one.
    return undefined;
  }
}

export function writeInitialPullCursor({ storage }: Database, cursor: InitialPullCursor): void {
  storage.setLocal(INITIAL_PULL_CURSOR_KEY, JSON.stringify(cursor));
}

export function clearInitialPullCursor({ storage }: Database): void {
  storage.removeLocal(INITIAL_PULL_CURSOR_KEY);
}
