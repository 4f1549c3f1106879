import type { Randomness } from './randomness.ts';
import type { RowStore, ServerDatabase } from './store/index.ts';

/** The device that changes rows. The others of the tenant are told that there is something to pull. */
export interface Writer {
  readonly tenantId: string;
  readonly userId: string;
  readonly deviceId?: string | undefined;
}

export type ChangeListener = (tenantId: string, writer: Writer | undefined) => void;

/** The database, clock and randomness that all modules of the server share. */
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

  /** Runs the work in one transaction, then tells the listeners which tenants' rows have changed. */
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
