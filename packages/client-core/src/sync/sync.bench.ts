/*
 * Measures a first synchronisation of a large business, a synchronisation without news, and the
 * time until one till sees the sale of another. The two parts run one after the other, so that
 * neither disturbs the timing of the other. Their database files share a temporary folder, which
 * is removed at the end even when a part fails.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { changesOf, created, Desk } from '@marwinto/local-server/testing';
import { measureEach, report } from '@marwinto/tools/bench';
import { SyncHintWsClient } from './hint-socket.ts';
import { createCoalescingSyncScheduler } from './scheduler.ts';
import { type Filled, fillInProcess, openManager } from './testing/first-sync.ts';
import { openLargeBusiness } from './testing/large-business.ts';
import { writeLocally } from './testing/write-locally.ts';

/** Till and server, over HTTP on this machine. */

const folder = mkdtempSync(join(tmpdir(), 'sync-bench-'));
try {
  await measureLargeShop();
  await measureTwoTills();
} finally {
  rmSync(folder, { recursive: true });
}

async function measureLargeShop(): Promise<void> {
  const business = await openLargeBusiness({ skus: 100_000, movements: 1_000_000 });
  const till = await business.signIn('till');
  const file = join(folder, 'synced.db');
  // Fills a file from the business file without a till, as the measure for the real
  // synchronisation that follows.
  const bare = await fillInProcess({ file: join(folder, 'bare.db'), source: business.file });
  const synced = await fillInProcess({ file, till });
  // The ratio 1 / 0.6 allows about 1.67 times the bare time: 10 seconds where the bare inserts
  // take 6.
  report('synchronise 1,000,000 movements for the first time', timeOf(synced), {
    beside: { name: 'bare inserts and indexes', measured: timeOf(bare) },
    maxRatio: 1 / 0.6,
  });
  console.log(`      its process held ${Math.round(synced.megabytes)} MB, limit 600 MB`);
  // Sets the exit code instead of throwing, so the remaining measurements still run.
  if (synced.megabytes > 600) process.exitCode = 1;

  // Opens the file that was just filled, so these rounds find everything already there.
  const manager = openManager(file, till.sync, till.tenantId);
  report('synchronise when nothing is new', await measureEach(() => manager.sync()), { maxMs: 30 });
  manager.database.storage.close();
  business.close();
}

/**
 * The filling is done once, so its one time serves as both median and fastest.
 */
function timeOf({ milliseconds }: Filled) {
  return { median: milliseconds, fastest: milliseconds };
}

async function measureTwoTills(): Promise<void> {
  const business = await openLargeBusiness({ skus: 10_000, movements: 100_000 });
  const [till, other] = [await business.signIn('one'), await business.signIn('other')];
  const seller = openManager(join(folder, 'seller.db'), till.sync, till.tenantId);
  const viewer = openManager(join(folder, 'viewer.db'), other.sync, other.tenantId);
  // Brings both tills up to date first, so that the rounds below measure a sale and not the first
  // filling.
  await Promise.all([seller.sync(), viewer.sync()]);

  const desk = new Desk(till);
  const customer = desk.customer('王芳', '13900000001');
  const { goods, changes } = desk.product('NEW');
  await writeLocally(seller.database, created({ customers: [customer] }), changes);
  await seller.sync();

  // Does nothing until a round puts its own `resolve` here; pulls before that have nobody waiting.
  let seen = () => {};
  viewer.registerHandler('viewer', { onDidPullChanges: ({ changes }) => changes?.sales_orders && seen() });
  const { schedule, drain } = createCoalescingSyncScheduler({
    canRun: () => true,
    runSync: () => viewer.sync(),
  });
  const line = new SyncHintWsClient({
    baseUrl: other.address,
    getAuth: () => other,
    onSyncHint: schedule,
  });
  line.start();
  // Waits for the login of the socket, since the viewer synchronises only on a hint from here on.
  // Each turn lets the event loop handle the connection.
  while (!line.isAuthenticated()) await new Promise(setImmediate);

  const sellAndSee = async () => {
    const { promise, resolve } = Promise.withResolvers<void>();
    // Set before the sale is written, so that the pull can't arrive before somebody waits for it.
    seen = resolve;
    await writeLocally(seller.database, changesOf(desk.sell(customer, goods)));
    await seller.sync();
    await promise;
  };
  report('see the sale of another till', await measureEach(sellAndSee, { rounds: 10, warmUp: 1 }), {
    maxMs: 1000,
  });
  // The line stops first so that no hint starts a new run, and the last run ends before its
  // database is closed.
  line.stop();
  await drain();
  seller.database.storage.close();
  viewer.database.storage.close();
  business.close();
}
