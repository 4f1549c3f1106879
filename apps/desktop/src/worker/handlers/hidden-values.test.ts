import { MANAGER, StockRoom, SUPPLIER } from '@marwinto/client-core/inventory/testing';
import type { CatalogScope } from '@marwinto/shared/bridge';
import { beforeEach, describe, expect, it } from 'vitest';
import { createHandlers, type HandlerDeps } from './index.ts';

const SUPPLIER_PHONE = '13955557777';
const CUSTOMER_PHONE = '13800000001';

let room: StockRoom;
let bag: string;
let handlers: ReturnType<typeof createHandlers>;
beforeEach(async () => {
  room = await StockRoom.open();
  room.database.storage.run(`update suppliers set phone = '${SUPPLIER_PHONE}'`);
  bag = await room.catalogue.addProduct('B1');
  await room.buy([{ productBusinessId: bag, quantity: 7, unitPrice: 10 }]);
  const deps = { ...room, database: room.database, isRetailPendingForBill: () => () => false };
  handlers = createHandlers(deps as unknown as HandlerDeps);
});

const as = (...permissions: readonly string[]): CatalogScope => ({ ...MANAGER, permissions });

describe('a phone that the user may not see', () => {
  const find = async (scope: CatalogScope, keyword: string) => {
    const pages = await Promise.all([
      handlers.listPurchaseOrders(scope, keyword, {}),
      handlers.listPayments(scope, keyword, {}),
      handlers.listReceipts(scope, keyword, {}),
    ]);
    const timeline = await handlers.listDocumentTimeline(scope, { keyword, hideVoided: false, offset: 0 });
    const { customers } = await handlers.catalog(scope, keyword);
    return [...pages.map(({ items }) => items.length), timeline.rows.length > 0, customers.length];
  };

  it.each([
    ['a supplier', SUPPLIER_PHONE, 'sensitive.supplier.phone', [1, 1, 0, true, 0]],
    ['a customer', CUSTOMER_PHONE, 'customer.view', [0, 0, 1, true, 1]],
  ])('finds no documents of %s, whole or in part', async (_, phone, right, found) => {
    const money = { amount: 5, clientRequestId: 'a0000000-0000-4000-8000-00000000cccc' };
    await handlers.createPayment(MANAGER, { supplierId: SUPPLIER, ...money });
    const customerId = (await handlers.catalog(MANAGER, '张三')).customers[0]?.id ?? '';
    await handlers.createReceipt(MANAGER, { customerId, ...money, clientRequestId: 'another' });
    const clerk = ['goods.purchase.view', 'goods.purchase.view_supplier', 'sales.view', 'sales.create'];
    for (const digits of [phone, phone.slice(0, 6)]) {
      expect(await find(as(...clerk), digits)).toEqual([0, 0, 0, false, 0]);
      expect(await find(as(...clerk, right), digits)).toEqual(found);
    }
  });
});

it('keeps the stock in the books from whoever counts without knowing it', async () => {
  const { billNo } = await handlers.createInventoryCheck(MANAGER, {
    items: [{ productBusinessId: bag, actualQuantity: 5 }],
    clientRequestId: 'a0000000-0000-4000-8000-00000000dddd',
  });
  const read = async (scope: CatalogScope) => {
    const { items } = await handlers.listInventoryChecks(scope, '', {});
    const timeline = await handlers.listDocumentTimeline(scope, {
      documentType: 'inventoryCheck',
      keyword: '',
      hideVoided: false,
      offset: 0,
    });
    const { ticket } = await handlers.renderDocumentTicket(scope, 'inventoryCheck', billNo, {});
    return { items, summary: timeline.rows[1], figures: /B1 +(\S+) +(\S+) +(\S+)/.exec(ticket)?.slice(1) };
  };
  const counter = ['goods.inventory_check.view', 'sensitive.price.purchase'];
  expect(await read(as(...counter, 'sensitive.inventory.view'))).toMatchObject({
    items: [{ diffQuantity: -2, diffAmount: -20, lines: [{ bookQuantity: 7, diffQuantity: -2 }] }],
    summary: { summaryText: '盘盈亏 -2' },
    figures: ['7', '5', '-2'],
  });
  // The price of the difference would tell it too.
  const hidden = { bookQuantity: null, actualQuantity: 5, diffQuantity: null };
  expect(await read(as(...counter))).toMatchObject({
    items: [{ totalQuantity: 5, diffQuantity: null, diffAmount: null, lines: [hidden] }],
    summary: { summaryText: '盘盈亏 ****' },
    figures: ['****', '5', '****'],
  });
});
