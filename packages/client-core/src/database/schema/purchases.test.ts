import type { Database } from '@marwinto/object-store';
import { beforeEach, describe, expect, it } from 'vitest';
import { ProductSku } from './catalogue.ts';
import { PurchaseOrder, PurchaseOrderDetail, PurchaseReturn } from './purchases.ts';
import { openMemoryDatabase, storeRows } from './testing/memory-database.ts';

let database: Database;

beforeEach(() => {
  database = openMemoryDatabase();
});

it.each([
  { status: 'confirmed', order: true, goodsReturn: true },
  { status: 'partial', order: false, goodsReturn: true },
  { status: 'completed', order: false, goodsReturn: true },
  { status: 'cancelled', order: false, goodsReturn: false },
  { status: 'confirmed', cancelled_at: 5, order: false, goodsReturn: false },
])(
  'can be cancelled: $status, an order $order, a return $goodsReturn',
  async ({ order, goodsReturn, ...row }) => {
    const [storedOrder] = await storeRows(database, PurchaseOrder, [row]);
    const [storedReturn] = await storeRows(database, PurchaseReturn, [row]);
    expect(storedOrder?.canBeCancelled).toBe(order);
    expect(storedReturn?.canBeCancelled).toBe(goodsReturn);
  },
);

describe('the versions of an order', () => {
  const bill = { tenant_id: 't', bill_no: 'PO-1', operated_by: 'ann' };

  it('are its history, and its state at any time', async () => {
    const [, created] = await storeRows(database, PurchaseOrder, [
      { ...bill, sequence: 2, event_type: 'cancelled', created_at: 200 },
      { ...bill, sequence: 1, event_type: 'created', created_at: 100 },
      { ...bill, sequence: 3, event_type: 'created', created_at: 100, tenant_id: 'other' },
    ]);
    expect(created?.getEventHistory().map(({ sequence }) => sequence)).toEqual([1, 2]);
    expect(created?.getStateAt(99)).toBeNull();
    expect(created?.getStateAt(new Date(199))?.sequence).toBe(1);
    expect(created?.getStateAt(200)?.sequence).toBe(2);
    expect(PurchaseOrder.getOrdersByOperator(database, 't', 'ann')).toHaveLength(1);
  });

  it('lead from an order to the one that it was re-created from, and back', async () => {
    const [first, second] = await storeRows(database, PurchaseOrder, [
      { ...bill, id: 'first' },
      { ...bill, id: 'second', bill_no: 'PO-2', original_order_id: 'first' },
      { ...bill, id: 'deleted', bill_no: 'PO-3', original_order_id: 'first', is_deleted: true },
    ]);
    expect(second?.getOriginalOrder()).toBe(first);
    expect(first?.getOriginalOrder()).toBeNull();
    expect(first?.getRecreatedOrders().map(({ id }) => id)).toEqual(['second']);
  });
});

describe('a line of an order', () => {
  const line = { tenant_id: 't', bill_no: 'PO-1', sku_business_id: 'coat-red' };

  it('has its own versions, told by its SKU where it has no identity', async () => {
    const [, second, old, oldest] = await storeRows(database, PurchaseOrderDetail, [
      { ...line, id: 'first', line_business_id: 'line-1', sequence: 1 },
      { ...line, id: 'second', line_business_id: 'line-2', sequence: 2 },
      { ...line, id: 'old', sequence: 3 },
      { ...line, id: 'oldest', sequence: 4, sku_business_id: '' },
      { ...line, id: 'cancelled', line_business_id: 'line-2', sequence: 3 },
    ]);
    const idsOf = (detail?: PurchaseOrderDetail) => detail?.getEventHistory().map(({ id }) => id);
    expect(idsOf(second)).toEqual(['second', 'cancelled']);
    expect(idsOf(old)).toEqual(['first', 'second', 'old', 'cancelled']);
    expect(idsOf(oldest)).toEqual(['oldest']);
    expect(PurchaseOrderDetail.listDetailEventsByBillNo(database, 't', 'PO-1')).toHaveLength(5);
  });

  it('leads to its SKU as long as that is live', async () => {
    await storeRows(database, ProductSku, [{ tenant_id: 't', business_id: 'coat-red', is_latest: true }]);
    const [known, unknown, without] = await storeRows(database, PurchaseOrderDetail, [
      line,
      { ...line, sku_business_id: 'coat-blue' },
      { ...line, sku_business_id: '' },
    ]);
    expect(known?.productSku?.business_id).toBe('coat-red');
    expect(unknown?.productSku).toBeNull();
    expect(without?.productSku).toBeNull();
  });
});
