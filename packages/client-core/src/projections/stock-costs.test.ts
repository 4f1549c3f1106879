/*
 * Checks that costs read with the help of checkpoints equal those of a plain walk through all
 * movements. Random steps add movements, update the checkpoints and then change a row by SQL
 * behind their back, after which the ledger is read and compared with replayAll. A second test
 * makes sure that the work stays small: few movements are left to go through, and the index skips
 * the older ones.
 */
import type { Database } from '@marwinto/object-store';
import {
  calculateMovingAverageCost,
  type MovingAverageCostResult,
  resolveOpeningCost,
  withOpeningCost,
} from '@marwinto/shared/cost';
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { ProductSku, StockMovement } from '../database/index.ts';
import { SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { readStockCostLedger, updateStockCosts } from './stock-costs.ts';

const SKUS = ['a', 'b'];
const scope = { tenantId: TENANT, shopId: SHOP, skuBusinessIds: SKUS };

/**
 * updateStockCosts may only run inside a transaction.
 */
const update = (database: Database) => database.storage.transaction(() => updateStockCosts(database, scope));

/** Each SKU's average, value, quantity and whether a cost is known. */
function summaryOf(costs: MovingAverageCostResult) {
  // The cost of goods sold is left out of the comparison. The other maps become plain objects, in
  // which the order of keys doesn't matter to toEqual.
  const { cogsBySku: _, ...states } = costs;
  return Object.values(states).map((state) => Object.fromEntries(state));
}

/**
 * The yardstick: it uses neither checkpoints nor initial states, and takes the costs on file from
 * the test's own map instead of the database.
 */
function replayAll(database: Database, onFile: ReadonlyMap<string, number>) {
  const rows = database.collection(StockMovement).query().rows();
  const movements = rows
    .filter((row) => !row.is_deleted)
    .map((row) => ({
      id: row.id,
      shopId: row.shop_id,
      skuBusinessId: row.sku_business_id,
      type: row.type,
      quantity: row.quantity,
      unitCost: row.unit_cost,
      totalCost: row.total_cost,
      at: row.occurred_at,
      createdAt: row.created_at,
    }));
  const costed = [...Map.groupBy(movements, ({ skuBusinessId }) => skuBusinessId)].flatMap(([id, ofSku]) =>
    withOpeningCost(ofSku, resolveOpeningCost(ofSku, onFile.get(id))),
  );
  return summaryOf(calculateMovingAverageCost({ movements: costed }));
}

const INBOUND = ['purchase', 'sale_return', 'init'];
/**
 * Three of four picks are SKU a, so that it gathers enough movements for checkpoints while b often
 * lags behind. Most delays reach back 20 movements at most, fewer than the 50 that a checkpoint
 * leaves out; the long ones can land before its end.
 */
const movement = fc.record({
  sku: fc.constantFrom(...SKUS, 'a', 'a'),
  type: fc.constantFrom(
    'purchase',
    'sale',
    'sale',
    'sale',
    'purchase_return',
    'sale_return',
    'check_loss',
    'init',
  ),
  pieces: fc.integer({ min: 1, max: 9 }),
  cents: fc.option(fc.integer({ min: 0, max: 9999 })),
  /** The delay of the movement, now and then a long one. */
  late: fc.oneof({ weight: 30, arbitrary: fc.nat(20) }, fc.integer({ min: 100, max: 900 })),
});
/**
 * The first step can't bring about a checkpoint, as that takes more than 100 movements of one SKU.
 * Later ones do, and then add to it.
 */
const step = fc.record({
  movements: fc.array(movement, { minLength: 30, maxLength: 90 }),
  touched: fc.nat(),
  change: fc.constantFrom('none', 'none', 'cost', 'delete', 'remove', 'move', 'price'),
});

it('costs are those of a walk through all movements, whatever arrives late or changes', {
  timeout: 60_000,
}, async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 4, maxLength: 10 }), async (steps) => {
      const database = openTestDatabase();
      const { storage } = database;
      const onFile = new Map<string, number>();
      await storeCurrentRows(database, ProductSku, ...SKUS.map((business_id) => ({ business_id })));
      let time = 1000;
      for (const { movements, touched, change } of steps) {
        const rows = movements.map(({ sku, type, pieces, cents, late }) => {
          // Quantity and cost share a sign: a sale of 3 pieces with 250 cents is stored as -3 and
          // -2.5. Inbound pieces count fourfold, which keeps stock above zero most of the time.
          const sign = INBOUND.includes(type) ? 1 : -1;
          time += 10;
          return {
            sku_business_id: sku,
            type: type as 'sale',
            // Goods that are sold out forget what they have cost.
            quantity: sign > 0 ? 4 * pieces : -pieces,
            total_cost: cents === null ? null : (sign * cents) / 100,
            occurred_at: time - 10 * late,
          };
        });
        await storeCurrentRows(database, StockMovement, ...rows);
        update(database);

        // One of the first 100 rows, which a checkpoint is likely to contain. If there are fewer
        // rows than the offset, the subquery gives null and nothing changes.
        const of = `where rowid = (select rowid from stock_movements order by rowid limit 1 offset ${touched % 100})`;
        if (change === 'cost') storage.run(`update stock_movements set total_cost = 7 ${of}`);
        if (change === 'delete') storage.run(`update stock_movements set is_deleted = 1 - is_deleted ${of}`);
        // Both SKUs are affected, so the checkpoints of either may have to go.
        if (change === 'move') storage.run(`update stock_movements set sku_business_id = 'b' ${of}`);
        // The next movement can be given the rowid that becomes free here.
        if (change === 'remove') {
          storage.run('delete from stock_movements where rowid = (select max(rowid) from stock_movements)');
        }
        // No trigger watches prices. The checkpoint has to be found outdated by the opening cost
        // it was made with.
        if (change === 'price') {
          onFile.set('a', 1 + touched);
          storage.run(`update product_skus set cost_price = ? where business_id = 'a'`, [1 + touched]);
        }
        // Read without another update, so a checkpoint that the change has made wrong would show.
        const costs = calculateMovingAverageCost(readStockCostLedger(database, scope));
        expect(summaryOf(costs)).toEqual(replayAll(database, onFile));
      }
    }),
    { numRuns: 15, endOnFailure: true },
  );
});

it('a best-seller costs no more work than other goods', async () => {
  const database = openTestDatabase();
  const sales = Array.from({ length: 3000 }, (_, index) => ({
    sku_business_id: 'a',
    type: 'sale' as const,
    quantity: -1,
    occurred_at: index,
  }));
  await storeCurrentRows(database, StockMovement, ...sales);
  update(database);
  // The checkpoint has taken in 2950 of the 3000 sales; the newest 50 remain.
  expect(readStockCostLedger(database, scope).movements).toHaveLength(50);
  const plan = database.storage
    .all<{ detail: string }>(
      `explain query plan select * from json_each('[["a", 5]]') as sku cross join stock_movements as m
      where m.tenant_id = '' and m.sku_business_id = sku.value ->> 0 and m.shop_id = '' and m.rowid > sku.value ->> 1`,
    )
    .map(({ detail }) => detail);
  // The search is bounded by rowid within the index, so rows up to the checkpoint aren't visited.
  expect(plan.join('\n')).toContain('shop_id=? AND rowid>?');
});
