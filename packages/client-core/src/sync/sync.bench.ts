import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { measureEach, report } from '@marwinto/tools/bench';
import { type Filled, type Filling, fillInProcess, openManager } from './testing/first-sync.ts';
import { openLargeBusiness } from './testing/large-business.ts';

/** Till and server, over HTTP on this machine. */

const folder = mkdtempSync(join(tmpdir(), 'sync-bench-'));
const business = await openLargeBusiness({ skus: 100_000, movements: 1_000_000 });
const till = await business.signIn('till');

const file = join(folder, 'synced.db');
const bare = await fill({ file: join(folder, 'bare.db'), source: business.file });
const synced = await fill({ file, till });
report('synchronise 1,000,000 movements for the first time', timeOf(synced), {
  beside: { name: 'bare inserts and indexes', measured: timeOf(bare) },
  maxRatio: 1 / 0.6,
});
console.log(`      its process held ${Math.round(synced.megabytes)} MB, limit 600 MB`);
if (synced.megabytes > 600) process.exitCode = 1;

const manager = openManager(file, till.sync, till.tenantId);
report('synchronise when nothing is new', await measureEach(() => manager.sync()), { maxMs: 30 });
manager.database.storage.close();

business.close();
rmSync(folder, { recursive: true });

function fill(filling: Filling): Promise<Filled> {
  return fillInProcess(filling);
}

function timeOf({ milliseconds }: Filled) {
  return { median: milliseconds, fastest: milliseconds };
}
