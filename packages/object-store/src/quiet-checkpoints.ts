import type { DatabaseSync } from 'node:sqlite';

const QUIET_MS = 1000;
/** In pages. Below it, one that changes again soon would be copied twice. */
const LONG_LOG = 1000;
/** In pages, some 80 MB. Then the commit that makes the log so long copies it after all. */
const LONGEST_LOG = 20_000;

/**
 * Copies the log of changes into the file when nothing has been written for a moment. By itself SQLite does that inside
 * the commit that makes the log long: now and then a customer would wait for the disk several times as long.
 */
export class QuietCheckpoints {
  private readonly connection: DatabaseSync;
  private timer: NodeJS.Timeout | undefined;

  constructor(connection: DatabaseSync) {
    this.connection = connection;
    connection.exec(`pragma wal_autocheckpoint = ${LONGEST_LOG}`);
  }

  /** To be called after each commit. */
  postpone(): void {
    if (this.timer) this.timer.refresh();
    else this.timer = setTimeout(() => this.copyLongLog(), QUIET_MS).unref();
  }

  stop(): void {
    clearTimeout(this.timer);
  }

  private copyLongLog(): void {
    this.timer = undefined;
    if (this.connection.isTransaction) return;
    try {
      const [, pages, copied] = this.checkpoint('noop');
      if (pages - copied >= LONG_LOG) this.checkpoint('passive');
    } catch {
      // A failed checkpoint loses nothing: the log keeps the data, and the next quiet moment tries again.
    }
  }

  private checkpoint(mode: 'noop' | 'passive'): readonly [busy: number, pages: number, copied: number] {
    const result = this.connection.prepare(`pragma wal_checkpoint(${mode})`).get();
    return result as unknown as [number, number, number];
  }
}
