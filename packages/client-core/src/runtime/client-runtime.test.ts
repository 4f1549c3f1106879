import { describe, expect, it, vi } from 'vitest';
import { createDatabaseLocalStorage, PartnerArFlow, StockMovement } from '../database/index.ts';
import { runPostCommitHooks } from '../database/post-commit-hooks.ts';
import { SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { TestCatalogue } from '../products/testing/catalogue.ts';
import { type ClientRuntimeOptions, createClientRuntime } from './client-runtime.ts';

const unreachable = () => Promise.reject(new Error('The server can not be reached'));

async function openRuntime(options: Partial<ClientRuntimeOptions> = {}) {
  const { database, offlineWrites } = await TestCatalogue.open();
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
  const rebuilds = [runtime.inventory, runtime.accounts].map((service) =>
    vi.spyOn(service, 'rebuildPendingTenants').mockResolvedValue(),
  );
  const commitTrade = async () => {
    const flow = { tenant_id: TENANT, shop_id: SHOP };
    await runPostCommitHooks(database, [
      database.collection(StockMovement).prepareCreateFromRaw(flow),
      database.collection(PartnerArFlow).prepareCreateFromRaw(flow),
    ]);
    return rebuilds.map(({ mock }) => mock.calls.length);
  };
  return { runtime, v2Executor, commitTrade };
}

describe('the client runtime', () => {
  it('keeps stock and balances up to date until it ends', async () => {
    const { runtime, commitTrade } = await openRuntime();
    expect(await commitTrade()).toEqual([1, 1]);
    runtime.dispose();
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
    v2Executor.mockRejectedValueOnce(Object.assign(new Error(), { code: 'TIMEOUT' }));
    const change = { customerId: SELLER, delta: 5, remark: '补登' };
    await expect(
      runtime.points.requireOnlineTrade().executeCommand(cashier, 'retail.adjustPoints', change),
    ).rejects.toThrow();
    expect(await runtime.onlineTrade.listPending(cashier)).toHaveLength(1);
  });
});
