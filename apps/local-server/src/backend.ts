import type { Randomness } from './randomness.ts';
import type { RowStore, ServerDatabase } from './store/index.ts';

/** Who changes something: everybody else hears of it. */
export interface Writer {
  readonly tenantId: string;
  readonly userId: string;
  readonly deviceId?: string | undefined;
}

export type ChangeListener = (tenantId: string, writer: Writer | undefined) => void;

/** What everything in the server works with. */
export class Backend {
  readonly database: ServerDatabase;
  readonly rows: RowStore;
  readonly random: Randomness;
  readonly now: () => number;
  private readonly listeners = new Set<ChangeListener>();

  constructor(parts: Pick<Backend, 'database' | 'rows' | 'random' | 'now'>) {
    this.database = parts.database;
    this.rows = parts.rows;
    this.random = parts.random;
    this.now = parts.now;
  }

  /** One transaction. After it, those who listen are told whose rows have changed. */
  write<Result>(writer: Writer | undefined, work: () => Result): Result {
    const { result, changed } = this.rows.transaction(work);
    for (const tenantId of changed) {
      for (const listener of this.listeners) listener(tenantId, writer);
    }
    return result;
  }

  onChange(listener: ChangeListener): void {
    this.listeners.add(listener);
  }
}
