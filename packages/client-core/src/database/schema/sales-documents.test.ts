import type { Database } from '@marwinto/object-store';
import { beforeEach, expect, it } from 'vitest';
import { SalesExchange, SalesExchangeReturnDetail } from './sales-exchanges.ts';
import { SalesOrder, SalesOrderDetail } from './sales-orders.ts';
import { openMemoryDatabase, storeRows } from './testing/memory-database.ts';

let database: Database;

beforeEach(() => {
  database = openMemoryDatabase();
});

it.each([
  { status: 'confirmed', isCancelled: false, canBeCancelled: true },
  { status: 'partial', isCancelled: false, canBeCancelled: false },
  { status: 'completed', isCancelled: false, canBeCancelled: false },
  { status: 'cancelled', isCancelled: true, canBeCancelled: false },
  { status: 'confirmed', cancelled_at: 5, isCancelled: true, canBeCancelled: false },
])('a sale that is $status and was cancelled at $cancelled_at', async (sale) => {
  const { isCancelled, canBeCancelled, ...row } = sale;
  const [stored] = await storeRows(database, SalesOrder, [row]);
  expect(stored).toMatchObject({ isCancelled, canBeCancelled });
});

it.each([
  { back: 80, out: 100, isExchange: true, isReturnOnly: false, isSalesOnly: false },
  { back: 80, out: 0, isExchange: false, isReturnOnly: true, isSalesOnly: false },
  { back: 0, out: 100, isExchange: false, isReturnOnly: false, isSalesOnly: true },
  { back: 0, out: 0, isExchange: false, isReturnOnly: true, isSalesOnly: true },
])('goods for $back come back and goods for $out go out', async ({ back, out, ...kind }) => {
  const [exchange] = await storeRows(database, SalesExchange, [
    { return_total_amount: back, out_total_amount: out },
  ]);
  expect(exchange).toMatchObject(kind);
});

it('leads from a line to the version of the document that it was written with', async () => {
  const [sale] = await storeRows(database, SalesOrder, [{ id: 'sale' }]);
  const [sold] = await storeRows(database, SalesOrderDetail, [{ order_id: 'sale' }]);
  const [exchange] = await storeRows(database, SalesExchange, [{ id: 'exchange' }]);
  const [returned] = await storeRows(database, SalesExchangeReturnDetail, [{ exchange_id: 'exchange' }]);
  expect(sold?.order).toBe(sale);
  expect(returned?.exchange).toBe(exchange);
});

it('tells the sales that a user made from those that the user cancelled', async () => {
  const sale = { tenant_id: 't', operated_by: 'ann' };
  await storeRows(database, SalesOrder, [
    { ...sale, id: 'made', event_type: 'created', created_at: 1 },
    { ...sale, id: 'made later', event_type: 'created', created_at: 2 },
    { ...sale, id: 'deleted', event_type: 'created', is_deleted: true },
    { ...sale, id: 'cancelled', event_type: 'cancelled', cancelled_by: 'ann' },
    { ...sale, id: 'elsewhere', event_type: 'created', tenant_id: 'other' },
  ]);
  const idsOf = (sales: readonly { readonly id: string }[]) => sales.map(({ id }) => id);
  expect(idsOf(SalesOrder.getOrdersByOperator(database, 't', 'ann'))).toEqual(['made later', 'made']);
  expect(idsOf(SalesOrder.getCancelledOrdersByUser(database, 't', 'ann'))).toEqual(['cancelled']);
});
