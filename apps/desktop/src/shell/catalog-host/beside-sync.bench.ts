import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { CatalogAction, CatalogView } from '@marwinto/shared/bridge';
import type { SyncPullRequest } from '@marwinto/shared/sync';
import { type Measured, report, summarise } from '@marwinto/tools/bench';
import { openLargeBusiness } from '../../../../../packages/client-core/src/sync/testing/large-business.ts';
import { changesOf, created, Desk } from '../../../../local-server/src/testing/desk.ts';
import { createCatalogReader } from './catalog-reader.ts';

/** What a cashier does while the till synchronises, beside the same alone: in the worker's process, over HTTP. */

const PAUSE_MS = 30;
const SEARCHED = ['衬衫', 'niuzaiku', '1024', '外套', 'lianyiqun'];

const home = mkdtempSync(join(tmpdir(), 'beside-sync-'));
const business = await openLargeBusiness({ skus: 10_000, movements: 100_000 });
const till = await business.signIn('till');
const other = await business.signIn('other');
const readCatalog = createCatalogReader({ program: join(import.meta.dirname, '../../worker/main.ts') });
const { tenantId, userId, shopId } = till;
const scope = { online: true, tenantId, userId, shopId, permissions: ['*'] };
const transport = {
  pull: (request: unknown, signal?: AbortSignal) => till.sync.pull(request as SyncPullRequest, signal),
  push: (request: unknown, signal?: AbortSignal) => till.sync.push(request as never, signal),
};
const run = (action: CatalogAction) => readCatalog(home, scope, '', transport, undefined, action);
const synchronise = () => run({ kind: 'sync' });

const desk = new Desk(other);
const customer = desk.customer('王芳', '13900000001');
const { goods, changes } = desk.product('BESIDE');
await other.push(created({ customers: [customer] }));
await other.push(changes);
await synchronise();

type Duty = 'search' | 'sale' | 'ticket';
type Times = Readonly<Record<Duty, number[]>>;

await serveCustomers(sleep(1000));
const alone = await serveCustomers(sleep(6000));
await sellElsewhere(1000);
compare('a pull of 1,000 sales', await serveCustomers(synchronise()));
await sellElsewhere(4000);
compare('a pull of 4,000 sales', await serveCustomers(synchronise()));
compare('pushes', await serveCustomers(pushOften()));

await readCatalog.close();
business.close();
rmSync(home, { recursive: true });

async function sellElsewhere(sales: number): Promise<void> {
  for (let sold = 0; sold < sales; sold += 500) {
    await other.push(changesOf(...Array.from({ length: 500 }, () => desk.sell(customer, goods))));
  }
}

/** Each takes along what has been sold since the last one. */
async function pushOften(): Promise<void> {
  for (let round = 0; round < 40; round++) {
    await synchronise();
    await sleep(PAUSE_MS);
  }
}

/** One after the other until the work is done. */
async function serveCustomers(work: Promise<unknown>): Promise<Times> {
  const times: Times = { search: [], sale: [], ticket: [] };
  let isDone = false;
  const done = work.finally(() => {
    isDone = true;
  });
  const measure = async <Result>(duty: Duty, action: CatalogAction): Promise<Result> => {
    const startedAt = performance.now();
    const answer = await run(action);
    times[duty].push(performance.now() - startedAt);
    await sleep(PAUSE_MS);
    return answer as Result;
  };
  for (let round = 0; !isDone; round++) {
    await measure('search', { kind: 'searchProducts', keyword: SEARCHED[round % SEARCHED.length] ?? '' });
    const requestId = randomUUID();
    const items = [{ productId: goods.productId, quantity: 1, unitPrice: 30 }];
    const input = { requestId, customerId: String(customer.id), items, cash: 30 };
    const { attempt } = await measure<CatalogView>('sale', { kind: 'submit', input });
    await run({ kind: 'next', requestId });
    const billNo = attempt?.billNo ?? '';
    await measure('ticket', { kind: 'documentTicket', docKind: 'salesOrder', billNo, printContext: {} });
  }
  await done;
  return times;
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
