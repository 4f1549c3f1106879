import type { PurchaseItem } from '@marwinto/shared/bridge';
import { longestWait, type Measured, measureEach, report, summarise } from '@marwinto/tools/bench';
import { openLargeShop } from '../runtime/testing/large-shop.ts';
import { createPurchaseOrderAdmin } from './desk/index.ts';

/** A van full of goods: how long it takes to book them, and for how long a sale has to wait meanwhile. */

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

const waits: number[] = [];

async function buyBesideCounter(items: readonly PurchaseItem[]): Promise<void> {
  const sell = () => database.write(async () => undefined);
  const input = { supplierId, items, paidAmount: 0 };
  waits.push(await longestWait(sell, createPurchaseOrderAdmin(database, scope, input, runtime)));
}

async function measurePurchase(itemsOf: (round: number) => readonly PurchaseItem[]): Promise<Measured> {
  waits.length = 0;
  return await measureEach((round) => buyBesideCounter(itemsOf(round)), { rounds: ROUNDS, warmUp: 1 });
}

const bought = await measurePurchase((round) => {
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
report(`buy ${STYLES * CELLS} SKUs at new prices`, bought, { maxMs: 1000 });
report('  a sale waits for', summarise(waits), { maxMs: 100 });

const invented = await measurePurchase((round) =>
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
report(`buy ${STYLES} styles in ${CELLS} new sizes each`, invented, { maxMs: 1000 });
report('  a sale waits for', summarise(waits), { maxMs: 150 });

close();
