/*
 * Runs random trading steps against a shop on a file database and compares the projected balances
 * with sums made afresh from the ledger rows. Two functions derive the expected rows from the
 * ledgers, and a third sets them against the stored ones, but just while the projection concerned
 * counts as complete. Steps that aren't awaited stay in a shared list, so writes and projection
 * updates can overlap, while a restart first waits for that list. When all steps are done, both
 * projections must be complete and right.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { calculateBatchInOutStock } from '@marwinto/shared/stock';
import * as fc from 'fast-check';
import { describe, expect, it, onTestFinished } from 'vitest';
import { Product, ProductSku } from '../database/schema/catalogue.ts';
import { PartnerArFlow, StockMovement } from '../database/schema/ledgers.ts';
import {
  PartnerAccountBalance,
  ProductInventoryBalance,
  SkuInventoryBalance,
} from '../database/schema/projections.ts';
import { PRODUCTS, restart, SKUS, step, take } from './testing/steps.ts';
import { TradingShop } from './testing/trading-shop.ts';

const TICKS = 10_000;
const CENTS = 100;

/** Adds up in whole units, so that the sum is exact. */
function sum(values: readonly number[], unit: number): number {
  // With a unit of 10,000, 0.1 and 0.2 become 1000 and 2000, and the result is 0.3, where adding
  // the fractions directly gives 0.30000000000000004. The stored values are compared exactly, so
  // such a remainder would fail the test.
  return values.reduce((total, value) => total + Math.round(value * unit), 0) / unit;
}

/** The balances that follow from the movements, each SKU's added up by itself. */
function stockOfLedger(shop: TradingShop) {
  const movements = shop.rows(StockMovement).filter((row) => !row.is_deleted);
  const products = shop.rows(Product).filter((row) => !row.is_deleted);
  const liveIds = new Set(products.map((row) => row.business_id));
  // A SKU drops out with its product: when the product is deleted, its movements are still in the
  // ledger but no balance is expected for them.
  const heads = shop
    .rows(ProductSku)
    .filter((row) => !row.is_deleted && liveIds.has(row.product_business_id));
  const shopIds = [...new Set(movements.map((row) => row.shop_id))];

  // Pairs each shop with each live SKU, so pairs without a movement arise too. They get zeros here
  // and are filtered out at the end.
  const skus = shopIds.flatMap((shop_id) =>
    heads.map(({ business_id, product_business_id }) => {
      const own = movements.filter((row) => row.shop_id === shop_id && row.sku_business_id === business_id);
      const rows = own.map(({ quantity, type, reference_type }) => ({
        skuBusinessId: business_id,
        quantity,
        type,
        referenceType: reference_type,
      }));
      const totals = calculateBatchInOutStock(rows, [business_id]).get(business_id);
      return {
        shop_id,
        sku_business_id: business_id,
        product_business_id,
        quantity: sum(
          own.map((row) => row.quantity),
          TICKS,
        ),
        total_in_quantity: totals?.totalIn ?? 0,
        total_out_quantity: totals?.totalOut ?? 0,
      };
    }),
  );
  const ofProducts = shopIds.flatMap((shop_id) =>
    products.map(({ business_id, code }) => {
      const own = skus.filter((row) => row.shop_id === shop_id && row.product_business_id === business_id);
      const total = (column: 'quantity' | 'total_in_quantity' | 'total_out_quantity') =>
        sum(
          own.map((row) => row[column]),
          TICKS,
        );
      return {
        shop_id,
        product_business_id: business_id,
        product_code: code,
        total_quantity: total('quantity'),
        total_in_quantity: total('total_in_quantity'),
        total_out_quantity: total('total_out_quantity'),
      };
    }),
  );
  // Goes by the totals and not by the quantity: 5 in and 5 out leave a quantity of 0, yet that row
  // is expected to be stored.
  const hasMoved = (row: { total_in_quantity: number; total_out_quantity: number }) =>
    row.total_in_quantity !== 0 || row.total_out_quantity !== 0;
  return { skus: skus.filter(hasMoved), products: ofProducts.filter(hasMoved) };
}

function accountsOfLedger(shop: TradingShop) {
  const flows = shop.rows(PartnerArFlow).filter((row) => !row.is_deleted);
  const accounts = Map.groupBy(flows, (row) => `${row.shop_id}/${row.partner_type}/${row.partner_id}`);
  return [...accounts].map(([account, own]) => {
    // An amount of 12.5 counts as -12.5 under a key that contains 'supplier', and as 12.5 under
    // another key.
    const owed = sum(
      own.map((row) => (account.includes('supplier') ? -row.amount : row.amount)),
      CENTS,
    );
    return { account, balance: owed + 0 };
  });
}

/** Checks balances only when they count as complete, because readers trust them then. */
function expectRightIfReady(shop: TradingShop): void {
  // Nothing is awaited between this question and the reading of the rows, so no other work of this
  // process can change the balances in between.
  if (shop.isReady('inventory')) {
    const { skus, products } = stockOfLedger(shop);
    expectSameRows(shop.rows(SkuInventoryBalance), skus);
    expectSameRows(shop.rows(ProductInventoryBalance), products);
  }
  if (shop.isReady('partnerAccount')) {
    const balances = shop.rows(PartnerAccountBalance).map((row) => ({
      account: `${row.shop_id}/${row.partner_type}/${row.partner_id}`,
      balance: row.balance,
    }));
    expectSameRows(balances, accountsOfLedger(shop));
  }
}

function expectSameRows(stored: readonly object[], expected: readonly object[]): void {
  // The next check accepts surplus stored rows, so the equal length is what rules them out. Order
  // and further columns, such as the row's id, don't matter.
  expect(stored).toHaveLength(expected.length);
  expect(stored).toEqual(expect.arrayContaining(expected.map((row) => expect.objectContaining(row))));
}

describe('projected balances', () => {
  it('balances equal the sums over the ledgers whenever they count as complete', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'balances-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const waitFor = fc.constantFrom('nothing', 'the step', 'the projections');
    const steps = fc.array(fc.record({ step, waitFor }), { minLength: 10, maxLength: 25 });
    // Numbers the database files, so that a run, also one that fast-check repeats to shrink a
    // failure, starts without the rows of another.
    let runs = 0;
    await fc.assert(
      fc.asyncProperty(steps, async (all) => {
        let shop = new TradingShop(join(folder, `${runs++}.db`));
        await shop.write(() => [
          ...PRODUCTS.map((id) =>
            shop.prepareCreate(Product, { business_id: id, is_latest: true, code: id }),
          ),
          ...SKUS.map((id) =>
            shop.prepareCreate(ProductSku, {
              business_id: id,
              product_business_id: 'product-1',
              is_latest: true,
            }),
          ),
        ]);
        await shop.ensureReady();
        const running: Promise<unknown>[] = [];
        for (const { step, waitFor } of all) {
          if (step.kind === 'restart') {
            // Empties the list while waiting for it, so the steps begun on the old shop are over
            // before another takes its place.
            await Promise.all(running.splice(0));
            shop = await restart(shop, step);
          } else {
            running.push(take(shop, step));
            if (waitFor !== 'nothing') await running.at(-1);
            // The step itself has been awaited by the line above, so its rows are written before
            // the projections are asked to catch up.
            if (waitFor === 'the projections') await shop.ensureReady();
          }
          expectRightIfReady(shop);
        }
        await Promise.all(running);
        await shop.ensureReady();
        // Without this, a projection that never became complete would pass, since the comparison
        // skips it.
        expect([shop.isReady('inventory'), shop.isReady('partnerAccount')]).toEqual([true, true]);
        expectRightIfReady(shop);
        shop.database.storage.close();
      }),
      { numRuns: 30, seed: 1 },
    );
  });
});
