import type { SyncTransport as SyncRoad } from '@marwinto/client-core/sync';
import type { Database } from '@marwinto/object-store';
import type { SyncTransport } from './messages.ts';

const KEY = 'sync.server-time';

/**
 * What the server's clock said at the last synchronisation. The place where the next pull begins doesn't tell: it never goes
 * back, so it stays ahead for as long as that clock has once been.
 */
export class ServerTime {
  private latest: number | undefined;

  /** The same road to the server, on which this one learns the time. */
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
