import { describe, expect, it, vi } from 'vitest';
import { createDatabaseLocalStorage, PartnerArFlow, StockMovement, Supplier } from '../database/index.ts';
import { runPostCommitHooks } from '../database/post-commit-hooks.ts';
import { SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { prepareStockMovementOp } from '../documents/index.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { TestCatalogue } from '../products/testing/catalogue.ts';
import {
  buildSkuSupplierLinkUpsertOpsSync,
  buildSupplierLinkUpsertOpsSync,
} from '../purchases/supplier-links.ts';
import { readUnseenSyncNotices } from '../sync/index.ts';
import { type ClientRuntimeOptions, createClientRuntime } from './client-runtime.ts';

const SUPPLIER = crypto.randomUUID();
/** A supplier whose link was removed before. */
const FORMER_SUPPLIER = crypto.randomUUID();
/**
 * These names are put straight into SQL below and decide the order of the results compared.
 */
const LINKS = ['product_suppliers', 'product_sku_suppliers'];

/**
 * Default for both pull and push, so a test that passes with it works without a server.
 */
const unreachable = () => Promise.reject(new Error('The server can not be reached'));

/**
 * The given options are spread last and replace the defaults one by one.
 */
async function openRuntime(options: Partial<ClientRuntimeOptions> = {}) {
  const catalogue = await TestCatalogue.open();
  const { database, offlineWrites } = catalogue;
  const storage = createDatabaseLocalStorage(database);
  const v2Executor = vi.fn(async () => ({}));
  const runtime = createClientRuntime({
    database,
    offlineWrites,
    storage,
    transport: { pull: unreachable, push: unreachable },
    syncOptions: { tenantId: TENANT },
    v2Executor,
    ...options,
  });
  // The rebuilds do nothing here and only count calls. The order, stock first and then accounts,
  // is that of the pairs expected below.
  const rebuilds = [runtime.inventory, runtime.accounts].map((service) =>
    vi.spyOn(service, 'rebuildPendingTenants').mockResolvedValue(),
  );
  // Hands one stock movement and one partner flow to the hooks, so that each service has a reason
  // to rebuild. The counts returned are running totals, not those of the last call.
  const commitTrade = async () => {
    const flow = { tenant_id: TENANT, shop_id: SHOP };
    await runPostCommitHooks(database, [
      database.collection(StockMovement).prepareCreateFromRaw(flow),
      database.collection(PartnerArFlow).prepareCreateFromRaw(flow),
    ]);
    return rebuilds.map(({ mock }) => mock.calls.length);
  };
  return { catalogue, runtime, v2Executor, commitTrade };
}

describe('the client runtime', () => {
  it('keeps stock and balances up to date until it ends', async () => {
    const { runtime, commitTrade } = await openRuntime();
    expect(await commitTrade()).toEqual([1, 1]);
    runtime.dispose();
    // Because the totals run on, an unchanged pair proves that the second trade reached neither
    // service; otherwise it would read [2, 2].
    expect(await commitTrade()).toEqual([1, 1]);
    expect(runtime.hydrateRetailSettlement(TENANT)).toBeUndefined();
  });

  it('leaves that to others when it is told so', async () => {
    const { commitTrade } = await openRuntime({ registerProjectionHooks: false });
    expect(await commitTrade()).toEqual([0, 0]);
  });

  it('sends the trades of all services down the same road', async () => {
    const { runtime, v2Executor } = await openRuntime();
    const cashier = { tenantId: TENANT, shopId: SHOP, operatedBy: SELLER };
    // After a timeout it is unknown whether the server carried out the command, so it must stay
    // pending rather than be forgotten.
    v2Executor.mockRejectedValueOnce(Object.assign(new Error(), { code: 'TIMEOUT' }));
    const change = { customerId: SELLER, delta: 5, remark: '补登' };
    await expect(
      runtime.points.requireOnlineTrade().executeCommand(cashier, 'retail.adjustPoints', change),
    ).rejects.toThrow();
    // The command was sent through `points` but is found in the list of `onlineTrade`, which shows
    // that both share it.
    expect(await runtime.onlineTrade.listPending(cashier)).toHaveLength(1);
  });

  describe('lists deleted goods again', () => {
    // Leaves a deleted product with two skus and two suppliers, one of whose links was removed
    // earlier. The movement that restores stock is returned as a function, so each test picks its
    // moment.
    async function deleteProduct(options?: Partial<ClientRuntimeOptions>) {
      const { catalogue, runtime } = await openRuntime(options);
      const { database } = catalogue;
      const id = await catalogue.addProduct('A1', { specMode: 'multi', skus: ['红/M', '红/L'] });
      const [red] = Object.values(catalogue.skus(id));
      const suppliers = [SUPPLIER, FORMER_SUPPLIER].map((id) => ({ id, name: id }));
      await storeCurrentRows(database, Supplier, ...suppliers);
      const item = { productBusinessId: id, skuBusinessId: red?.business_id ?? '', unitPrice: 4 };
      await catalogue.write((tx) => {
        for (const supplierId of [SUPPLIER, FORMER_SUPPLIER]) {
          const links = { tenantId: TENANT, supplierId, items: [item], existingLinks: [] };
          tx.add(buildSupplierLinkUpsertOpsSync(database, links));
          tx.add(buildSkuSupplierLinkUpsertOpsSync(database, links));
        }
      });
      for (const table of LINKS) {
        // SQLite reads this as `is_deleted = (supplier_id = ?)`: links of the former supplier get
        // 1, the others 0. That makes one link removed before the product itself is deleted.
        database.storage.run(`update ${table} set _status = 'synced', is_deleted = supplier_id = ?`, [
          FORMER_SUPPLIER,
        ]);
      }
      const context = { tenantId: TENANT, shopId: SHOP, userId: SELLER, permissions: ['*'] };
      const payload = { productBusinessId: id };
      await runtime.productEdit.execute({ type: 'DELETE_PRODUCT', context, payload });
      // Three pieces of the red M come back from a cancelled sale. The red L gets no stock, yet
      // the tests expect it to return as well.
      const takeBack = () =>
        catalogue.write((tx) =>
          tx.add(
            prepareStockMovementOp(database, {
              tenantId: TENANT,
              shopId: SHOP,
              operatedBy: SELLER,
              skuBusinessId: red?.business_id ?? '',
              sku: 'A1__红__M',
              type: 'sale_return',
              quantity: 3,
              referenceType: 'sales_cancellation',
              referenceNo: 'SO-1',
            }),
          ),
        );
      return { catalogue, runtime, database, id, takeBack };
    }

    it('as soon as some come back, also offline, and tells the user', async () => {
      const { catalogue, database, id, takeBack } = await deleteProduct();
      // Takes the code A1 while the first product is deleted, so that one can only come back under
      // another code, A1~A.
      await catalogue.addProduct('A1');
      await takeBack();
      expect(catalogue.product(id)).toMatchObject({ code: 'A1~A' });
      expect(Object.keys(catalogue.skus(id))).toEqual(['红/M', '红/L']);
      const linked = (table: string) =>
        database.storage.all(`select supplier_id from ${table} where is_deleted = 0`);
      // One row from each table: the link removed before the deletion must stay removed.
      expect(LINKS.flatMap(linked)).toEqual(LINKS.map(() => ({ supplier_id: SUPPLIER })));
      expect(readUnseenSyncNotices(database, { tenantId: TENANT, shopId: SHOP })).toMatchObject([
        { label: 'A1', reason: '这款商品已删除，但又有了库存，已放回商品列表，款号改为 A1~A' },
      ]);
    });

    it('that came back while nobody followed them, with the next synchronisation of somebody who may', async () => {
      // The server answers but has no changes, so whatever is restored comes from the client's own
      // work during the synchronisation.
      const pull = async () => ({ changes: {}, timestamp: 1 });
      const transport = { pull, push: async () => ({ success: true }) };
      let mayEditGoods = false;
      // Passed as a function over the variable, so changing it later takes effect in the runtime
      // that already exists.
      const options = { transport, mayEditGoods: () => mayEditGoods };
      const { catalogue, runtime, database, id, takeBack } = await deleteProduct(options);
      const synchronise = async () => {
        // Marks the rows as known to the server, so these tables have no local changes waiting
        // when the synchronisation starts.
        for (const table of ['products', 'product_skus', ...LINKS, 'stock_movements']) {
          database.storage.run(`update ${table} set _status = 'synced'`);
        }
        await runtime.syncManager.sync();
        return Object.keys(catalogue.skus(id));
      };
      await synchronise();
      await takeBack();
      // Stock is back, but this user may not edit goods: nothing is listed and no notice is left.
      expect(await synchronise()).toEqual([]);
      expect(readUnseenSyncNotices(database, { tenantId: TENANT, shopId: SHOP })).toEqual([]);
      mayEditGoods = true;
      // No new movement was made in between, so the earlier one must still be noticed once the
      // permission is there.
      expect(await synchronise()).toEqual(['红/M', '红/L']);
    });
  });
});
