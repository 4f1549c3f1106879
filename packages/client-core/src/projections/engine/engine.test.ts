/*
 * Tests how the engine keeps balances equal to the ledgers, mostly through a shop on a file
 * database whose trades write one stock movement and one partner flow of the same size. Both
 * balances should therefore agree, and they start at 10. Diagnostic events tell which way the
 * engine took: a full build shows up as a started event, whereas adding up new rows must not cause
 * one. Pausing the rebuild gates lets a test pile up uncounted rows before the engine may run. The
 * last two tests look at the failure of a tenant and at the gate by themselves.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { Product, ProductSku } from '../../database/schema/catalogue.ts';
import { PartnerArFlow, StockMovement } from '../../database/schema/ledgers.ts';
import { PartnerAccountBalance, SkuInventoryBalance } from '../../database/schema/projections.ts';
import { storeRows } from '../../database/schema/testing/memory-database.ts';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { setDiagnosticSink } from '../../diagnostics/index.ts';
import { TradingShop } from '../testing/trading-shop.ts';
import { ProjectionEngine } from './engine.ts';
import { pauseProjectionRebuilds, projectionRebuildGates } from './rebuild-gate.ts';

let folder: string;
let shop: TradingShop;
let events: string[];

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'engine-'));
  shop = new TradingShop(join(folder, 'catalog.db'));
  await shop.write(() => [
    shop.prepareCreate(Product, { business_id: 'p', is_latest: true, code: 'A' }),
    shop.prepareCreate(ProductSku, { business_id: 'k', product_business_id: 'p', is_latest: true }),
  ]);
  await trade(10);
  // The first full builds end here, before the sink is set, so they don't appear among the events
  // that the tests look at.
  await shop.ensureReady();
  events = [];
  // The sink looks up the variable at each event, so a test can start a new list by assigning one.
  setDiagnosticSink((event, { kind }) => events.push(`${kind} ${event}`));
});

afterEach(() => {
  setDiagnosticSink(undefined);
  shop.database.storage.close();
  rmSync(folder, { recursive: true });
});

function trade(quantity: number): Promise<void> {
  return shop.write(() => [
    shop.prepareCreate(StockMovement, { shop_id: 's', sku_business_id: 'k', quantity }),
    shop.prepareCreate(PartnerArFlow, {
      shop_id: 's',
      partner_type: 'customer',
      partner_id: 'c',
      amount: quantity,
    }),
  ]);
}

function balances(): (number | undefined)[] {
  return [shop.rows(SkuInventoryBalance)[0]?.quantity, shop.rows(PartnerAccountBalance)[0]?.balance];
}

describe('the projection engine', () => {
  it('a write wakes the projections, which add up no more than it has brought', async () => {
    await trade(-3);
    // Nobody asks for the update here, so the test polls until the write itself has brought it
    // about. The result is 10 - 3 = 7.
    await vi.waitFor(() =>
      expect([shop.isReady('inventory'), shop.isReady('partnerAccount')]).toEqual([true, true]),
    );
    expect(balances()).toEqual([7, 7]);
    expect(events.filter((event) => event.endsWith('build.started'))).toEqual([]);
  });

  it('a large document is added up in parts, between which others have their turn', async () => {
    const skuIds = Array.from({ length: 600 }, (_, index) => `k${index}`);
    await shop.write(() =>
      skuIds.map((business_id) =>
        shop.prepareCreate(ProductSku, { business_id, product_business_id: 'p', is_latest: true }),
      ),
    );
    await shop.ensureReady();
    // Holds the engine back until all 600 movements are written; otherwise it could add them up
    // before the sales below begin.
    const resume = await pauseProjectionRebuilds(shop.database);
    await shop.write(() =>
      skuIds.map((sku_business_id) =>
        shop.prepareCreate(StockMovement, { shop_id: 's', sku_business_id, quantity: 2 }),
      ),
    );
    resume();
    const turns: number[] = [];
    const updated = shop.ensureReady();
    for (let sale = 0; sale < 5; sale++) {
      await trade(-1);
      // One row, that of 'k', exists beforehand and 601 exist at the end. A count in between shows
      // that a sale got its turn while the document was partly added up.
      turns.push(shop.rows(SkuInventoryBalance).length);
    }
    await updated;
    // A sale that came in during the first update may have begun another generation, which that
    // run leaves to the next.
    await shop.ensureReady();
    expect(turns.some((count) => count > 1 && count < 601)).toBe(true);
    const stock = shop
      .rows(SkuInventoryBalance)
      .map(({ sku_business_id, quantity }) => [sku_business_id, quantity]);
    expect(Object.fromEntries(stock)).toEqual({ k: 5, ...Object.fromEntries(skuIds.map((id) => [id, 2])) });
    expect(events.filter((event) => event.endsWith('build.started'))).toEqual([]);
  });

  /** Sells thirty times while everything is brought up to date. */
  async function ensureReadyWhileTrading(): Promise<void> {
    const running = [shop.ensureReady()];
    for (let round = 0; round < 30; round++) {
      running.push(trade(1));
      // Yields for one microtask without waiting for the sale, so that the sales reach the running
      // update at different points.
      await undefined;
    }
    await Promise.all(running);
    await shop.ensureReady();
  }

  it('what is written during an update is counted once', async () => {
    // Changes what the product balances show without adding a ledger row, so the update has
    // something to do besides the sales that follow.
    await shop.write(() =>
      shop.database
        .collection(Product)
        .query()
        .models()
        .map((product) =>
          product.prepareUpdate((row) => {
            row.code = 'B';
          }),
        ),
    );
    await ensureReadyWhileTrading();
    // 10 and thirty sales of 1 make 40. A row counted twice would give more, and one left out
    // would give less.
    expect(balances()).toEqual([40, 40]);
  });

  it('after a restart only what had not been added up is, if it is known', async () => {
    for (const [isKnown, builds] of [
      [true, []],
      [false, ['inventory projection.full_build.started', 'partnerAccount projection.full_build.started']],
    ] as const) {
      events = [];
      // The function that would end the pause is dropped, so the trade stays uncounted on this
      // connection. Gates belong to a Database object, so they don't hold back the reopened shop.
      await pauseProjectionRebuilds(shop.database);
      await trade(1);
      // The two rounds differ in this call alone: after it the reopened shop needs no full build,
      // and without it both projections are built anew.
      if (isKnown) shop.stop();
      await setImmediate();
      shop = shop.reopen();
      await shop.ensureReady();
      expect(events.filter((event) => event.endsWith('full_build.started'))).toEqual(builds);
    }
    expect(balances()).toEqual([12, 12]);
  });

  it('once a day everything is compared with the ledgers, also while the shop trades', async () => {
    const { storage } = shop.database;
    const spoil = () => {
      storage.run('update sku_inventory_balances set quantity = 99');
      storage.run('update partner_account_balances set balance = 99');
    };
    // Changes the balances behind the engine's back. They still count as complete and the last
    // full build is less than a day old, so the next call leaves the 99 in place.
    spoil();
    await shop.ensureReady();
    expect(balances()).toEqual([99, 99]);

    // Fakes the date alone, because the engine waits with setImmediate, which has to go on
    // working. 25 hours exceed the 24 after which a check is due.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 25 * 60 * 60 * 1000 });
    onTestFinished(() => {
      vi.useRealTimers();
    });
    await shop.ensureReady();
    // The daily check runs later, so the wrong balances are still there.
    expect(balances()).toEqual([99, 99]);
    await ensureReadyWhileTrading();
    // The check gives way to waiting runs and begins anew with a later call, hence the polling.
    // Had the sales been added to the spoiled sums, the result would be 129.
    await vi.waitFor(() => expect(balances()).toEqual([40, 40]));
  });

  class UnluckyService extends ProjectionEngine {
    readonly built: string[] = [];

    /**
     * Notes the tenant before it may fail, so the list shows attempts and not successes.
     */
    protected async projectAll(tenantId: string): Promise<number> {
      this.built.push(tenantId);
      if (tenantId === 'unlucky') throw new Error('no luck');
      return 0;
    }

    protected async projectScopes(): Promise<void> {}

    protected addRows(): void {}
  }

  it('the failure of one tenant keeps no other waiting, and is tried again', async () => {
    const database = openTestDatabase();
    const tenantIds = ['lucky', 'unlucky', 'zealous'];
    // Ledger rows alone are enough to make the tenants pending, as their sums have never been
    // made.
    await storeRows(
      database,
      StockMovement,
      tenantIds.map((tenant_id) => ({ tenant_id })),
    );
    const service = new UnluckyService(database, 'inventory');
    await expect(service.rebuildPendingTenants()).rejects.toThrow('no luck');
    await expect(service.rebuildPendingTenants()).rejects.toThrow('no luck');
    // The first call reaches 'zealous' although the tenant before it fails. The second finds just
    // 'unlucky' still pending, which makes four attempts.
    expect(service.built).toEqual([...tenantIds, 'unlucky']);
  });

  it('rebuilds run one at a time and not during a pause; those that wait share one run', async () => {
    const { inventory: gate } = projectionRebuildGates(shop.database);
    const log: string[] = [];
    const run = async () => {
      log.push('begin');
      // Gives another run the chance to start in the middle; an overlap would put two 'begin'
      // entries next to each other.
      await setImmediate();
      log.push('end');
    };
    const resume = await pauseProjectionRebuilds(shop.database);
    // Three calls make two runs: the second joins the first, which is still waiting, while the
    // exclusive one gets its own.
    const runs = [gate.runCoalesced(run), gate.runCoalesced(run), gate.runExclusive(run)];
    await setImmediate();
    expect(log).toEqual([]);
    resume();
    await Promise.all(runs);
    expect(log).toEqual(['begin', 'end', 'begin', 'end']);
  });
});
