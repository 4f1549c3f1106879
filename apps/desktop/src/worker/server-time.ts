import type { SyncTransport as SyncRoad } from '@marwinto/client-core/sync';
import type { Database } from '@marwinto/object-store';
import type { SyncTransport } from './messages.ts';

const KEY = 'sync.server-time';

/**
 * Keeps the time of the server's clock at the last synchronisation. The place where the next pull begins doesn't tell
 * it, because that never goes back, even if the clock was once ahead.
 */
export class ServerTime {
  private latest: number | undefined;

  /** Passes all requests on, and learns the server's time from each pull. */
  listenOn(transport: SyncTransport): SyncRoad {
    return {
      push: (...request) => transport.push(...request),
      conflictArchive: (...request) => transport.conflictArchive(...request),
      pull: async (...request) => {
        const page = await transport.pull(...request);
        this.latest = page.serverTime ?? page.timestamp;
        return page;
      },
    };
  }

  async keep(database: Database): Promise<void> {
    const { latest } = this;
    if (latest === undefined) return;
    await database.write(() => database.storage.setLocal(KEY, String(latest)), 'sync-server-time');
  }

  read({ storage }: Database): number | undefined {
    const text = storage.getLocal(KEY);
    return text === null ? undefined : Number(text);
  }
}
