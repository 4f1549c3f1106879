import { setTimeout } from 'node:timers/promises';
import { longestWait, report, summarise } from '@marwinto/tools/bench';
import { openLargeShop } from '../runtime/testing/large-shop.ts';
import { createInventoryCheckAdmin, type InventoryCheckInput } from './check-desk/index.ts';

/** The largest counts of a shop with years of history, and for how long a sale has to wait meanwhile. */

const ROUNDS = 3;
const COUNTED_SKUS = 5000;

const { database, runtime, scope, close } = await openLargeShop();
const styles = database.storage.all<{ id: string }>(
  `select business_id as id from products
  where spec_mode = 'multi' and status = 'active' and is_latest = 1 and is_deleted = 0`,
);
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

for (const [nth, name] of [
  [1, 'all of them differ'],
  [20, 'one in twenty differs'],
] as const) {
  const times: number[] = [];
  const waits: number[] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    // In a shop there is time between two counts, in which the log of the last one is copied.
    await setTimeout(1500);
    const start = performance.now();
    const counted = createInventoryCheckAdmin(database, scope, countOf(round, nth), runtime);
    const wait = await longestWait(() => database.write(async () => undefined), counted);
    if (round === 0) continue;
    times.push(performance.now() - start);
    waits.push(wait);
  }
  report(`count ${COUNTED_SKUS} SKUs, ${name}`, summarise(times), { maxMs: 2000 });
  report('  a sale waits for', summarise(waits), { maxMs: 150 });
}

close();
