import type { CatalogScope } from '@marwinto/shared/bridge';
import { type Measured, measureEach, report, summarise } from '@marwinto/tools/bench';
import { openShop } from '@marwinto/tools/shop';
import { createDatabaseLocalStorage, createOfflineWritePolicy } from '../database/index.ts';
import { createClientRuntime } from '../runtime/index.ts';
import { createInventoryCheckAdmin, type InventoryCheckInput } from './check-desk/index.ts';

/** The largest counts of a shop with years of history, and their longest step, during which nothing else runs. */

const ROUNDS = 3;
const COUNTED_SKUS = 5000;

const { database, tenantId, close } = openShop({ skus: 100_000, movements: 1_000_000 });
const unreachable = () => Promise.reject(new Error('There is no server'));
const runtime = createClientRuntime({
  database,
  storage: createDatabaseLocalStorage(database),
  offlineWrites: createOfflineWritePolicy({
    salesOnly: true,
    pending: () => false,
    isOffline: async () => false,
  }),
  transport: { pull: unreachable, push: unreachable },
  syncOptions: { tenantId },
  v2Executor: unreachable,
});

const user = database.storage.first<{ shopId: string; userId: string }>(
  'select shop_id as shopId, created_by as userId from purchase_orders limit 1',
);
if (!user) throw new Error('The shop has never bought anything');
const scope: CatalogScope = { online: true, tenantId, ...user, permissions: ['*'] };
const styles = database.storage.all<{ id: string }>(
  `select business_id as id from products
  where spec_mode = 'multi' and status = 'active' and is_latest = 1 and is_deleted = 0`,
);
await runtime.inventory.ensureProjectionReadyForTenant(tenantId);

const steps: number[] = [];

/** Answers how long the document takes. A clock that ticks beside it stands still during its steps. */
function measureDocument(store: (round: number) => Promise<unknown>): Promise<Measured> {
  steps.length = 0;
  const storeBesideClock = async (round: number) => {
    const document = store(round);
    const start = performance.now();
    let longest = 0;
    let last = start;
    const clock = setInterval(() => {
      const asked = performance.now();
      longest = Math.max(longest, asked - last);
      last = asked;
    }, 1);
    await document;
    clearInterval(clock);
    steps.push(Math.max(longest, performance.now() - last));
  };
  return measureEach(storeBesideClock, { rounds: ROUNDS, warmUp: 1 });
}

const skus = database.storage.all<{ id: string; productId: string }>(
  `select business_id as id, product_business_id as productId from product_skus
  where product_business_id in (select value from json_each(?)) and is_latest = 1 and is_deleted = 0 limit ?`,
  [JSON.stringify(styles.map(({ id }) => id)), COUNTED_SKUS],
);

/** Every nth SKU differs from the last count. */
function countOf(round: number, nth: number): InventoryCheckInput {
  const counted = skus.map((sku, index) => ({
    ...sku,
    actualQuantity: index % nth === 0 ? 100 + round : 50,
  }));
  const lines = Map.groupBy(counted, ({ productId }) => productId);
  return {
    items: Array.from(lines, ([productBusinessId, cells]) => ({
      productBusinessId,
      allocations: cells.map(({ id: skuBusinessId, actualQuantity }) => ({ skuBusinessId, actualQuantity })),
    })),
  };
}
const count = (input: InventoryCheckInput) => createInventoryCheckAdmin(database, scope, input, runtime);

for (const [nth, name] of [
  [1, 'all of them differ'],
  [20, 'one in twenty differs'],
] as const) {
  await count(countOf(-50, nth));
  const counted = await measureDocument((round) => count(countOf(round, nth)));
  report(`count ${COUNTED_SKUS} SKUs, ${name}`, counted, { maxMs: 2000 });
  report('  its longest step', summarise(steps));
}

runtime.dispose();
close();
