import { Customer, Expense, Payment } from '@marwinto/client-core/database';
import { MANAGER, OTHER_MANAGER, StockRoom, SUPPLIER } from '@marwinto/client-core/inventory/testing';
import { confirmRetailSettlement } from '@marwinto/client-core/tenant-settings';
import type { CatalogScope } from '@marwinto/shared/bridge';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { createHandlers, type HandlerDeps } from './index.ts';

let room: StockRoom;
let customerId: string;
let sale: string;
let handlers: ReturnType<typeof createHandlers>;
const syncAfterOnlineWrite = vi.fn(async () => undefined);

beforeEach(async () => {
  room = await StockRoom.open();
  customerId = room.rows(Customer)[0]?.id ?? '';
  const bag = await room.catalogue.addProduct('B1');
  await room.buy([{ productBusinessId: bag, quantity: 3, unitPrice: 10 }]);
  sale = await room.sell([{ productBusinessId: bag, quantity: 2, unitPrice: 20 }]);
  syncAfterOnlineWrite.mockClear();
  const { database, runtime } = room;
  const deps = { database, runtime, syncAfterOnlineWrite, isRetailPendingForBill: () => () => false };
  handlers = createHandlers(deps as unknown as HandlerDeps);
});

let requests = 0;
const money = (amount: number) => ({ amount, clientRequestId: `request-${++requests}` });
const as = (...permissions: readonly string[]): CatalogScope => ({ ...MANAGER, permissions });
const customer = () => ({ partnerType: 'customer', partnerId: customerId }) as const;

async function list(scope = MANAGER, options = {}) {
  return {
    receipts: await handlers.listReceipts(scope, '', options),
    payments: await handlers.listPayments(scope, '', options),
    expenses: await handlers.listExpenses(scope, '', options),
  };
}

describe('the lists of money', () => {
  it('tell what each receipt and payment settled, and whether it can be voided', async () => {
    const input = { customerId, ...money(30) };
    const receipt = await handlers.createReceipt(MANAGER, input);
    expect(await handlers.createReceipt(MANAGER, input)).toMatchObject({ billNo: receipt.billNo });
    await handlers.createPayment(MANAGER, { supplierId: SUPPLIER, ...money(12.5) });
    await handlers.createExpense(MANAGER, { expenseType: '房租', payee: '物业', ...money(5) });
    expect((await list()).receipts.items).toMatchObject([{ synced: false, canVoid: false }]);

    room.synchronise();
    const open = { cancelled: false, synced: true, canVoid: true };
    expect(await list()).toMatchObject({
      receipts: {
        items: [{ ...open, amount: 30, allocations: [{ orderBillNo: sale, amount: 30 }] }],
        hasMore: false,
        nextOffset: 1,
      },
      payments: { items: [{ ...open, amount: 12.5, allocations: [{ amount: 12.5 }] }] },
      expenses: { items: [{ ...open, amount: 5, payee: '物业', description: null }] },
    });
  });

  it('show what was voided, if that is wanted', async () => {
    const { billNo } = await handlers.createReceipt(MANAGER, { customerId, ...money(30) });
    const expense = await handlers.createExpense(MANAGER, { expenseType: '房租', ...money(5) });
    room.synchronise();
    await handlers.voidReceiptDoc(MANAGER, `RCT-${billNo}`);
    await handlers.voidExpenseDoc(MANAGER, expense.billNo);
    expect(await list()).toMatchObject({
      receipts: { items: [{ cancelled: true, canVoid: false, allocations: [] }] },
      expenses: { items: [{ cancelled: true, canVoid: false }] },
    });
    expect(await list(MANAGER, { hideVoided: true })).toMatchObject({
      receipts: { items: [] },
      expenses: { items: [] },
    });
    const exact = await list(MANAGER, { exactBillNo: ` RCT-CAN-${billNo} ` });
    expect(exact.receipts.items).toMatchObject([{ amount: -30, canVoid: false }]);
  });

  it('are empty for those who may not see them', async () => {
    await handlers.createReceipt(MANAGER, { customerId, ...money(30) });
    const badDay = { startDay: '2026-02-30', offset: 4 };
    const nothing = { items: [], hasMore: false, nextOffset: 4 };
    expect(await list(as('goods.product.view'), badDay)).toEqual({
      receipts: nothing,
      payments: nothing,
      expenses: nothing,
    });
    await expect(list(MANAGER, badDay)).rejects.toThrow('日期无效');
    room.synchronise();
    const viewer = await list(as('sales.view'));
    expect(viewer.receipts.items).toMatchObject([{ synced: true, canVoid: false }]);
  });
});

it('fetches what the server has written for a voided receipt, and only then', async () => {
  const { billNo } = await handlers.createReceipt(MANAGER, { customerId, ...money(30) });
  expect(syncAfterOnlineWrite).not.toHaveBeenCalled();
  room.synchronise();
  await handlers.voidReceiptDoc(MANAGER, `RCT-${billNo}`);
  expect(syncAfterOnlineWrite).toHaveBeenCalledTimes(1);
});

it('opens the document behind a flow of a report, in other shops only for the owner', async () => {
  const input = { expenseType: '房租', payee: '物业', description: '一月', ...money(5) };
  const { billNo } = await handlers.createExpense(MANAGER, input);
  const id = room.rows(Expense)[0]?.id ?? '';
  const open = (scope: CatalogScope) =>
    handlers.flowDocument(
      { ...scope, shopId: OTHER_MANAGER.shopId },
      {
        documentKind: 'expense',
        id,
        allShops: true,
      },
    );
  expect(await open(MANAGER)).toEqual({ billNo, amount: 5, method: 'cash', partner: '物业', remark: '一月' });
  expect(() => open(as('reports.account.view'))).toThrow('单据不存在或已删除');
  expect(() => open(as('sales.view'))).toThrow('无权查看资金报表');
});

it('names the supplier behind a flow only to those who may see suppliers', async () => {
  await handlers.createPayment(MANAGER, { supplierId: SUPPLIER, ...money(12.5) });
  const id = room.rows(Payment)[0]?.id ?? '';
  const read = async (...permissions: readonly string[]) =>
    await handlers.flowDocument(as('reports.account.view', ...permissions), { documentKind: 'payment', id });
  expect(await read('goods.purchase.view_supplier')).toHaveProperty('partner', expect.any(String));
  expect(await read()).not.toHaveProperty('partner');
});

describe('what a partner owes', () => {
  const preview = (scope: CatalogScope, direction: 'receipt' | 'payment', partnerId: string) =>
    handlers.settlementPreview(scope, direction, partnerId);

  it('is previewed with the documents that a receipt or payment will settle', () => {
    expect(preview(as('sales.final_payment'), 'receipt', customerId)).toMatchObject({
      retail: false,
      balance: 40,
      candidates: [{ billNo: sale, unpaidAmount: 40 }],
    });
    expect(preview(MANAGER, 'payment', SUPPLIER)).toMatchObject({ balance: 30, candidates: [{}] });
    expect(() => preview(as('sales.final_payment'), 'payment', SUPPLIER)).toThrow('无权查看核销预览');
  });

  it('is reconciled by those who may take money', async () => {
    expect(handlers.reconciliationPreview(as('customer.view'), customer())).toMatchObject({
      canExecute: false,
      balance: 40,
    });
    await expect(handlers.reconcilePartner(as('customer.view'), customer())).rejects.toThrow(
      '无权执行历史核销',
    );
    expect(() => handlers.reconciliationPreview(as('sales.view'), customer())).toThrow('无权查看往来核销');
    expect(await handlers.reconcilePartner(MANAGER, customer())).toMatchObject({ allocatedCount: 0 });
    expect(() => handlers.reconciliationPreview(MANAGER, { ...customer(), partnerId: '' })).toThrow(
      '请选择有效往来单位',
    );
  });

  it('is nothing where customers pay at once', () => {
    confirmRetailSettlement(room.database, MANAGER.tenantId, { enabled: true });
    expect(preview(MANAGER, 'receipt', customerId)).toEqual({ retail: true, balance: 0, candidates: [] });
    expect(() => handlers.reconciliationPreview(MANAGER, customer())).toThrow('零售储值模式不进行欠款核销');
  });

  it('starts from an opening balance that can be corrected', async () => {
    room.synchronise();
    const adjusted = await handlers.adjustPartnerOpeningBalance(MANAGER, 'customer', customerId, 8);
    expect(adjusted).toMatchObject({ openingBalance: 8 });
    const read = await handlers.readPartnerOpeningBalance(MANAGER, 'customer', customerId);
    expect(read).toMatchObject({ pendingId: adjusted.adjustmentId, snapshot: { openingBalance: 8 } });
  });
});
