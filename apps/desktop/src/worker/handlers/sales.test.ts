import { MANAGER, StockRoom } from '@marwinto/client-core/inventory/testing';
import { hydrateRetailSettlementFromDatabase } from '@marwinto/client-core/trading';
import { expect, it } from 'vitest';
import type { HandlerDeps } from './family.ts';
import { createSalesHandlers } from './sales.ts';

it('shows a sale that was changed as the server has booked it', async () => {
  const room = await StockRoom.open();
  const bag = await room.catalogue.addProduct('B1');
  await room.buy([{ productBusinessId: bag, quantity: 3, unitPrice: 10 }]);
  const billNo = await room.sell([{ productBusinessId: bag, quantity: 2, unitPrice: 20 }]);
  const { database, runtime } = room;
  const syncAfterOnlineWrite = async () => database.storage.run('update sales_orders set paid_amount = 15');
  const deps = { database, runtime, syncAfterOnlineWrite, isRetailPendingForBill: () => () => false };
  const { handlers } = createSalesHandlers(deps as unknown as HandlerDeps);
  // The lists can't be read here, which must not make the work look failed.
  expect(await handlers.collect(MANAGER, { billNo, amount: 5, expectedUnpaid: 40 })).toMatchObject({
    original: { billNo, paid: 15 },
  });
});

it('shows the customers when the exchanges cannot be told yet', async () => {
  const room = await StockRoom.open();
  const bag = await room.catalogue.addProduct('B1');
  const { database, runtime } = room;
  const deps = { database, runtime, syncAfterOnlineWrite: async () => undefined };
  const isRetailPendingForBill = () => () => false;
  const { handlers, refreshLists } = createSalesHandlers({ ...deps, isRetailPendingForBill } as never);
  const scope = { ...MANAGER, permissions: ['customer.view', 'sales.view', 'sales.return'] };
  const [{ id: customerId = '' } = {}] = (await refreshLists(scope)).adminCustomers ?? [];
  const returnItems = [{ productId: bag, quantity: 1, unitPrice: 20 }];
  await handlers.createSalesExchange(scope, { input: { customerId, returnItems, clientRequestId: 'r' } });
  expect(await refreshLists(scope)).toMatchObject({ salesExchanges: [{ customerId }] });

  database.storage.setLocal(`marwinto.retailSettlement.v1.${scope.tenantId}`, '{"status":"updating"}');
  hydrateRetailSettlementFromDatabase(database, scope.tenantId);
  const view = await refreshLists(scope);
  expect(view).toMatchObject({ adminCustomers: [{ id: customerId }] });
  expect(view).not.toHaveProperty('salesExchanges');
});
