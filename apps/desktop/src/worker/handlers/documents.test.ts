import { SalesOrder } from '@marwinto/client-core/database';
import { MANAGER, OTHER_MANAGER, StockRoom } from '@marwinto/client-core/inventory/testing';
import type { CatalogScope } from '@marwinto/shared/bridge';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createHandlers, type HandlerDeps } from './index.ts';

let room: StockRoom;
let sale: string;
let purchase: string;
let handlers: ReturnType<typeof createHandlers>;
const syncAfterOnlineWrite = vi.fn<() => Promise<void>>();
const sync = vi.fn<() => Promise<never>>();

beforeEach(async () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 10, 12), toFake: ['Date'] });
  room = await StockRoom.open();
  const bag = await room.catalogue.addProduct('B1');
  purchase = await room.buy([{ productBusinessId: bag, quantity: 3, unitPrice: 10 }]);
  sale = await room.sell([{ productBusinessId: bag, quantity: 2, unitPrice: 20 }]);
  syncAfterOnlineWrite.mockReset();
  sync.mockReset().mockResolvedValue(undefined as never);
  vi.spyOn(room.runtime.syncManager, 'sync').mockImplementation(sync);
  const { database, runtime } = room;
  handlers = createHandlers({ database, runtime, syncAfterOnlineWrite } as unknown as HandlerDeps);
});
afterEach(() => void vi.useRealTimers());

const as = (...permissions: readonly string[]): CatalogScope => ({ ...MANAGER, permissions });

describe('a ticket', () => {
  const print = (scope: CatalogScope, docKind: 'salesOrder' | 'purchaseOrder' | 'receipt', billNo: string) =>
    handlers.renderDocumentTicket(scope, docKind, billNo, { retailMode: false });

  it.each([
    ['own', ['sales.create'], 'printed'],
    ['own', ['sales.view'], 'printed'],
    ['own', ['goods.purchase.view'], 'refused'],
    [`another's`, ['sales.create'], 'refused'],
    [`another's`, ['sales.view'], 'refused'],
    [`another's`, ['sales.view', 'sensitive.order.view_others'], 'printed'],
  ])('of %s sale is, with %j, %s', async (whose, permissions, expected) => {
    const userId = whose === 'own' ? MANAGER.userId : 'another';
    const ticket = print({ ...as(...permissions), userId }, 'salesOrder', sale);
    if (expected === 'refused') await expect(ticket).rejects.toThrow('当前账号无权查看该单据');
    else expect(await ticket).toMatchObject({ kind: 'salesOrder', billNo: sale });
  });

  it('of the money for a sale is for who may see the sale', async () => {
    const bag = await room.catalogue.addProduct('B2');
    const paid = await room.sell([{ productBusinessId: bag, quantity: 1, unitPrice: 20 }], MANAGER, 20);
    const cashier = as('sales.view');
    const receipt = `RCT-${paid}`;
    expect(await print(cashier, 'receipt', receipt)).toMatchObject({ billNo: receipt });
    await expect(print({ ...cashier, userId: 'another' }, 'receipt', receipt)).rejects.toThrow('无权查看');
    const owner = as('sales.view', 'sensitive.order.view_others');
    expect(await print({ ...owner, userId: 'another' }, 'receipt', receipt)).toMatchObject({
      kind: 'receipt',
    });
  });

  it('keeps purchase prices from those who may not see them', async () => {
    await expect(print(as('goods.purchase.view'), 'purchaseOrder', purchase)).rejects.toThrow('无权');
    const buyer = as('goods.purchase.view', 'sensitive.price.purchase');
    expect(await print(buyer, 'purchaseOrder', purchase)).toMatchObject({ title: '采购进货单' });
  });

  it('waits for a sale that the server has just settled, if it is online', async () => {
    const [order] = room.rows(SalesOrder);
    room.database.storage.run('update sales_orders set is_deleted = 1');
    syncAfterOnlineWrite.mockImplementation(async () => {
      room.database.storage.run('update sales_orders set is_deleted = 0');
    });
    await expect(print({ ...MANAGER, online: false }, 'salesOrder', sale)).rejects.toThrow('未找到销售单');
    expect(await print(MANAGER, 'salesOrder', sale)).toMatchObject({ billNo: order?.bill_no });
    expect(syncAfterOnlineWrite).toHaveBeenCalledTimes(1);
  });
});

describe('what is shared', () => {
  const ticket = () => handlers.prepareShare(MANAGER, { table: 'sales_orders', billNo: sale });
  const statement = (customerId: string) => handlers.prepareShare(MANAGER, { customerId });
  const customerOfSale = () => room.rows(SalesOrder)[0]?.customer_id ?? '';

  it('is sent to the server first, and only if it is not there', async () => {
    await expect(ticket()).rejects.toThrow('单据尚未同步到服务器，请稍后再分享电子小票');
    await expect(statement(customerOfSale())).rejects.toThrow('该客户有单据尚未同步到服务器');
    await statement('another customer');
    expect(sync).toHaveBeenCalledTimes(2);
    sync.mockImplementation(async () => room.synchronise() as never);
    await ticket();
    await statement(customerOfSale());
    expect(sync).toHaveBeenCalledTimes(3);
  });

  it.each([
    ['Network is down', '同步失败，请检查网络后重试'],
    ['CATALOG_CURSOR_EXPIRED', 'CATALOG_CURSOR_EXPIRED'],
  ])('tells why it could not be sent: %s', async (failure, message) => {
    sync.mockRejectedValue(new Error(failure));
    await expect(ticket()).rejects.toThrow(message);
    await expect(statement(customerOfSale())).rejects.toThrow(message);
  });

  it('is nothing that the user could not print', async () => {
    const colleague = { ...as('sales.view'), userId: 'another' };
    const target = { table: 'sales_orders', billNo: sale } as const;
    await expect(handlers.prepareShare(colleague, target)).rejects.toThrow('当前账号无权查看该单据');
    expect(sync).not.toHaveBeenCalled();
  });

  it('is a sale of this shop that still holds', async () => {
    const elsewhere = { table: 'sales_orders', billNo: sale } as const;
    await expect(handlers.prepareShare(OTHER_MANAGER, elsewhere)).rejects.toThrow('未找到该销售单');
    await room.void(sale);
    await expect(ticket()).rejects.toThrow('单据已作废，不能分享电子小票');
  });
});

it('shows the figures of the day', async () => {
  expect(await handlers.readTodayDashboard(MANAGER, '2026-03-10')).toMatchObject({
    todaySalesAmount: 40,
    todayGrossProfit: 20,
    currentTotalStock: 1,
    todayIncome: 0,
  });
});

it('keeps a user from leaving while something waits to be sent', () => {
  expect(() => handlers.assertNoPendingChanges(MANAGER)).toThrow('未上传');
  room.synchronise();
  expect(handlers.assertNoPendingChanges(MANAGER)).toEqual({ ok: true });
});
