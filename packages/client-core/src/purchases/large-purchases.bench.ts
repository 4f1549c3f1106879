import { setTimeout } from 'node:timers/promises';
import type { PurchaseItem } from '@marwinto/shared/bridge';
import { longestWait, report, summarise } from '@marwinto/tools/bench';
import { openLargeShop } from '../runtime/testing/large-shop.ts';
import { createPurchaseOrderAdmin } from './desk/index.ts';

/** The time to book a van full of goods, and the time that a sale has to wait meanwhile. */

const ROUNDS = 5;
const STYLES = 100;
const CELLS = 20;

const { database, runtime, scope, supplierId, close } = await openLargeShop();
const skus = database.storage.all<{ id: string; productId: string }>(
  `select business_id as id, product_business_id as productId from product_skus
  where is_latest = 1 and is_deleted = 0 and product_business_id in
    (select business_id from products
    where spec_mode = 'multi' and status = 'active' and is_latest = 1 and is_deleted = 0 limit ?)`,
  [STYLES * 2],
);
const styles = [...Map.groupBy(skus, ({ productId }) => productId)];

async function measurePurchase(
  name: string,
  itemsOf: (round: number) => readonly PurchaseItem[],
): Promise<void> {
  const times: number[] = [];
  const waits: number[] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    // In a shop there is time between two purchases, in which the log of the last one is copied.
    await setTimeout(1500);
    const input = { supplierId, items: itemsOf(round), paidAmount: 0 };
    const start = performance.now();
    const bought = createPurchaseOrderAdmin(database, scope, input, runtime);
    const wait = await longestWait(() => database.write(async () => undefined), bought);
    if (round === 0) continue;
    times.push(performance.now() - start);
    waits.push(wait);
  }
  report(name, summarise(times), { maxMs: 1000 });
  report('  a sale waits for', summarise(waits), { maxMs: 100 });
}

await measurePurchase(`buy ${STYLES * CELLS} SKUs at new prices`, (round) => {
  const unitPrice = 10 + round;
  let cells = 0;
  return styles.flatMap(([productBusinessId, all]) => {
    const allocations = all
      .slice(0, Math.max(0, STYLES * CELLS - cells))
      .map(({ id: skuBusinessId }) => ({ skuBusinessId, quantity: 1, unitPrice }));
    cells += allocations.length;
    return allocations.length > 0
      ? [{ productBusinessId, quantity: allocations.length, unitPrice, allocations }]
      : [];
  });
});

await measurePurchase(`buy ${STYLES} styles in ${CELLS} new sizes each`, (round) =>
  styles.slice(0, STYLES).map(([productBusinessId]) => ({
    productBusinessId,
    quantity: CELLS,
    unitPrice: 10,
    allocations: Array.from({ length: CELLS }, (_, cell) => ({
      skuBusinessId: `new-${cell}`,
      quantity: 1,
      unitPrice: 10,
      registration: { colorName: `新色${cell % 5}`, sizeName: `${round + 2}-${Math.floor(cell / 5)}` },
    })),
  })),
);

close();
