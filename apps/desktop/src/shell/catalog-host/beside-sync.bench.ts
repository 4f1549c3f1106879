import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { openLargeBusiness } from '@marwinto/client-core/sync/testing';
import { changesOf, created, Desk } from '@marwinto/local-server/testing';
import type { SyncPullRequest } from '@marwinto/shared/sync';
import { type Measured, report, summarise } from '@marwinto/tools/bench';
import { createCatalogReader } from './catalog-reader.ts';
import { runIn, serveCustomers, type Times } from './testing/customers.ts';

/** Times a cashier while the till synchronises, and the same work alone: in the worker's process, over HTTP. */

const PAUSE_MS = 30;

const home = mkdtempSync(join(tmpdir(), 'beside-sync-'));
const business = await openLargeBusiness({ skus: 10_000, movements: 100_000 });
const till = await business.signIn('till');
const other = await business.signIn('other');
const readCatalog = createCatalogReader({ program: join(import.meta.dirname, '../../worker/main.ts') });
const { tenantId, userId, shopId } = till;
const scope = { online: true, tenantId, userId, shopId, permissions: ['*'] };
const run = runIn(readCatalog, home, scope, {
  pull: (request, signal) => till.sync.pull(request as SyncPullRequest, signal),
  push: (request, signal) => till.sync.push(request as never, signal),
});
const synchronise = () => run('sync');

const desk = new Desk(other);
const customer = desk.customer('王芳', '13900000001');
const { goods, changes } = desk.product('BESIDE');
await other.push(created({ customers: [customer] }));
await other.push(changes);
await synchronise();

const counter = { run, customerId: String(customer.id), goods: { ...goods, barcode: goods.code } };
const serveBeside = (work: Promise<unknown>) => serveCustomers(counter, work);
await serveBeside(sleep(1000));
const alone = await serveBeside(sleep(6000));
await sellElsewhere(1000);
compare('a pull of 1,000 sales', await serveBeside(synchronise()));
await sellElsewhere(4000);
compare('a pull of 4,000 sales', await serveBeside(synchronise()));
compare('pushes', await serveBeside(pushOften()));

await readCatalog.close();
business.close();
rmSync(home, { recursive: true });

async function sellElsewhere(sales: number): Promise<void> {
  for (let sold = 0; sold < sales; sold += 500) {
    await other.push(changesOf(...Array.from({ length: 500 }, () => desk.sell(customer, goods))));
  }
}

/** Synchronises again and again. Each run takes along what has been sold since the last one. */
async function pushOften(): Promise<void> {
  for (let round = 0; round < 40; round++) {
    await synchronise();
    await sleep(PAUSE_MS);
  }
}

function compare(work: string, times: Times): void {
  for (const duty of ['search', 'sale', 'ticket'] as const) {
    report(`a ${duty} beside ${work}`, summarise(times[duty]), {
      beside: { name: 'alone', measured: summarise(alone[duty]) },
    });
    report('  the slowest of twenty', slowOf(times[duty]), {
      beside: { name: 'alone', measured: slowOf(alone[duty]) },
      maxMs: 250,
    });
  }
}

function slowOf(times: readonly number[]): Measured {
  const sorted = times.toSorted((a, b) => a - b);
  return {
    median: sorted[Math.floor(0.95 * (sorted.length - 1))] ?? Number.NaN,
    fastest: sorted[0] ?? Number.NaN,
  };
}
