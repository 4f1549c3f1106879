import type { VoidLinkedReceipt } from '@marwinto/shared/bridge';
import { describe, expect, it, vi } from 'vitest';
import {
  PartnerArFlow,
  Receipt,
  SalesExchange,
  SalesOrder,
  SalesOrderDetail,
  SettlementAllocation,
  StockMovement,
} from '../../database/index.ts';
import { CUSTOMER, SELLER, SHOP, TENANT } from '../../database/testing/shop.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';
import { type CounterOptions, TestCounter } from '../testing/counter.ts';
import { loadSalesOrderVoidLinkedReceiptContext } from './linked-receipts.ts';
import { executeSalesOrderVoidCascade } from './void-cascade.ts';

const billNo = 'SO-20260101-120000-abc';

async function sold(options: CounterOptions = {}, paidAmount = 15) {
  const counter = await TestCounter.open(options);
  const shirt = await counter.stock('A1', 5, 10);
  await counter.sell([{ ...shirt, quantity: 2, unitPrice: 10 }], { paidAmount });
  const cancel = (change: object = {}) =>
    counter.service.cancel({
      billNo,
      tenantId: TENANT,
      cancelledBy: SELLER,
      reason: '退',
      permissions: ['*'],
      ...change,
    });
  return { counter, cancel };
}

describe('a voided sale', () => {
  it('gives back goods, debt and what was paid with it', async () => {
    const { counter, cancel } = await sold();
    const cancelled = await cancel();
    expect(cancelled).toMatchObject({ status: 'cancelled', sequence: 2, cancelledReason: '退' });
    expect(counter.rows(SalesOrder).map((row) => [row.event_type, row.is_latest])).toEqual([
      ['created', false],
      ['cancelled', true],
    ]);
    expect(counter.rows(SalesOrderDetail)).toMatchObject([
      { is_latest: false },
      { is_latest: true, event_type: 'cancelled', order_id: cancelled.id, quantity: 2 },
    ]);
    expect(counter.rows(StockMovement).at(-1)).toMatchObject({
      type: 'sale_return',
      quantity: 2,
      total_cost: 4,
    });
    expect(counter.rows(Receipt).map((row) => row.bill_no)).toEqual([`RCT-${billNo}`, `RCT-CAN-${billNo}`]);
    expect(counter.rows(PartnerArFlow).reduce((sum, row) => sum + row.amount, 0)).toBe(0);
    await expect(cancel()).rejects.toThrow('订单不可作废');
  });

  it('must not have returns, and needs a right and the server', async () => {
    const { counter, cancel } = await sold();
    const { database } = counter.catalogue;
    const original_order_id = counter.rows(SalesOrder)[0]?.id ?? '';
    await expect(cancel({ billNo: 'x' })).rejects.toThrow('订单不可作废');
    await expect(cancel({ permissions: [] })).rejects.toThrow('无权限操作：作废销售单需要');
    await storeCurrentRows(
      database,
      SalesExchange,
      { bill_no: 'EX-2', original_order_id },
      { bill_no: 'EX-1', original_order_id },
      { bill_no: 'EX-3', original_order_id, status: 'cancelled' },
    );
    await expect(cancel()).rejects.toThrow('销售单有关联退换货单 EX-1、EX-2，暂不能作废');
    counter.catalogue.isOffline = true;
    await expect(cancel()).rejects.toThrow('当前处于离线模式');
    expect(counter.rows(SalesOrder)).toHaveLength(1);
  });

  it('is the work of the server when it was paid from stored value', async () => {
    const execute = vi.fn(async () => ({ operationId: 'op' }));
    const { counter, cancel } = await sold({ execute });
    await storeCurrentRows(counter.catalogue.database, SalesOrder, {
      id: 'sale',
      bill_no: 'SO-9',
      payment_method: 'balance',
      sequence: 1,
      event_id: 'e1',
    });
    const cancelled = {
      id: 'sale',
      billNo: 'SO-9',
      sequence: 2,
      eventId: 'op',
      prevEventId: 'e1',
      status: 'cancelled',
    };
    expect(await cancel({ billNo: 'SO-9' })).toMatchObject(cancelled);
    const command = { saleId: 'sale', billNo: 'SO-9', remark: '退' };
    expect(execute).toHaveBeenCalledExactlyOnceWith('retail.cancelSale', command, expect.anything());
    expect(counter.rows(SalesOrder)).toHaveLength(2);
  });
});

describe('the receipts of a voided sale', () => {
  it('are its own when they paid nothing else, and nothing is left of them', async () => {
    const { counter } = await sold({}, 0);
    const { database } = counter.catalogue;
    const receipt = (source: string, amount: number) => ({
      bill_no: `RCT-${source}`,
      amount,
      customer_id: CUSTOMER,
    });
    const pays = (source_bill_no: string, amount: number, order_bill_no = billNo) => ({
      source_bill_no,
      amount,
      order_bill_no,
      order_table: 'sales_orders' as const,
      direction: 'receipt' as const,
      action: 'allocate' as const,
    });
    await storeCurrentRows(database, Receipt, receipt('A', 5), receipt('B', 6), receipt('C', 2));
    await storeCurrentRows(
      database,
      SettlementAllocation,
      pays('A', 5),
      pays('B', 5),
      pays('C', 1),
      pays('C', 1, 'SO-1'),
    );
    const { items } = loadSalesOrderVoidLinkedReceiptContext({
      database,
      tenantId: TENANT,
      shopId: SHOP,
      billNo,
    });
    expect(
      items.map((item) => [
        item.sourceBillNo,
        item.scope,
        item.prepaymentRemainder,
        item.linkedBillNos.length,
      ]),
    ).toEqual([
      ['A', 'single', 0, 1],
      ['B', 'multi', 1, 1],
      ['C', 'multi', 1, 2],
    ]);
  });

  const item = (sourceBillNo: string, change: Partial<VoidLinkedReceipt> = {}): VoidLinkedReceipt => ({
    sourceBillNo,
    receiptBillNo: `RCT-${sourceBillNo}`,
    receiptAmount: 1,
    allocatedToOrderAmount: 1,
    prepaymentRemainder: 0,
    scope: 'single',
    linkedBillNos: [],
    customerId: CUSTOMER,
    isAlreadyVoided: false,
    ...change,
  });

  it('are voided after it, one by one', async () => {
    const voidReceipt = vi.fn(async ({ sourceBillNo }: { sourceBillNo: string }) => {
      if (sourceBillNo === 'B') throw new Error('no');
    });
    const items = [
      item('A'),
      item('B'),
      item('C', { customerId: null }),
      item('D', { scope: 'multi' }),
      item('E', { isAlreadyVoided: true }),
    ];
    const cascade = { cancelOrder: async () => 'sale', items, voidReceipt };
    const result = await executeSalesOrderVoidCascade({ ...cascade, canVoidLinkedReceipt: true });
    expect(voidReceipt).toHaveBeenCalledTimes(2);
    expect(result.retainedReceiptItems.map(({ sourceBillNo }) => sourceBillNo)).toEqual(['D']);
    expect(result.voidedReceiptSourceBillNos).toEqual(['A']);
    expect(result.failedReceiptSourceBillNos).toEqual(['B', 'C']);
    const kept = await executeSalesOrderVoidCascade({ ...cascade, canVoidLinkedReceipt: false });
    expect(kept.retainedReceiptItems).toHaveLength(4);
  });
});
