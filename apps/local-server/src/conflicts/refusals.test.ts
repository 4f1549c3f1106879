import { randomUUID } from 'node:crypto';
import {
  changesOf,
  created,
  openShop,
  told,
  updated,
  withBillNo,
} from '@marwinto/client-core/conflicts/testing';
import { BillNumberGenerator } from '@marwinto/shared/documents';
import { describe, expect, it, vi } from 'vitest';
import { MOMENTS, pushInTurn } from './testing/two-tills.ts';

describe.each(MOMENTS)('two tills, of which the first pushes %s the second', (moment) => {
  it('have given two sales one number: the second sale gets another', async () => {
    const shop = await openShop();
    const { one, other, customer, goods } = shop;
    const first = one.desk.sell(customer, goods);
    const second = withBillNo(other.desk.sell(customer, goods, { paidAmount: 20 }), first.bill.billNo);
    await one.write(changesOf(first));
    await other.write(changesOf(second));
    await pushInTurn(shop, moment);
    expect(told(other)).toEqual([
      expect.stringMatching(/^销售单 (SO-\S+): 单号 \S+ 已被其他设备使用，本单已改为 \1$/),
    ]);
    await shop.agree();
    const counts = ['sales_orders', 'stock_movements', 'receipts'].map((table) => one.count(table));
    expect(counts).toEqual([2, 2, 1]);
  });

  it('have given two receipts one number and voided both: both stay void', async () => {
    const shop = await openShop();
    for (const [till, amount] of [
      [shop.one, 10],
      [shop.other, 20],
    ] as const) {
      const { desk } = till;
      const { changes } = desk.allocation(desk.sell(shop.customer, shop.goods), amount);
      const [receipt] = changes.receipts?.created ?? [];
      const [paid] = changes.partner_ar_flows?.created ?? [];
      await till.write(
        created({
          receipts: [{ ...receipt, billNo: 'RCT-RC-1', referenceNo: 'RC-1' }],
          partner_ar_flows: [{ ...paid, referenceNo: 'RC-1' }],
        }),
        changesOf(desk.cancelReceipt('RC-1', shop.customer, amount, false)),
      );
    }
    await pushInTurn(shop, moment);
    expect(told(shop.other)).toEqual([expect.stringContaining('本单已改为')]);
    await shop.agree();
    for (const table of ['receipts', 'partner_ar_flows']) {
      const amounts = shop.one.values(table, 'amount').map(Number);
      expect(amounts.filter((amount) => amount > 0).toSorted()).toEqual([10, 20]);
    }
    expect(shop.one.values('receipts', 'amount').toSorted()).toEqual([-10, -20, 10, 20]);
  });

  it('have created one customer: the sales to both are his', async () => {
    const shop = await openShop();
    const { one, other, goods } = shop;
    const first = one.desk.customer('李华', '13700000001');
    const second = other.desk.customer('李华', '13700000001');
    await one.write(created({ customers: [first] }));
    await other.write(created({ customers: [second] }), changesOf(other.desk.sell(second, goods)));
    await pushInTurn(shop, moment);
    await shop.agree();
    expect(other.values('sales_orders', 'customer_id')).toEqual([first.id]);
  });

  it('have given two customers one number: the known one keeps his', async () => {
    const shop = await openShop();
    const { one, other, customer } = shop;
    await one.write(created({ customers: [one.desk.customer('李华', '13700000001')] }));
    await other.write(updated('customers', { ...customer, phone: '13700000001' }));
    await pushInTurn(shop, moment);
    expect(told(other)).toEqual(['王芳: 客户手机号“13700000001”已被使用，本次修改未保存']);
    await shop.agree();
    expect(other.values('customers', 'phone')).toContain(customer.phone);
  });
});

it('a sale gets no number that another one has which comes with the same pull', async () => {
  const { one, other, customer, goods, agree } = await openShop();
  const [first, second] = [one.desk.sell(customer, goods), one.desk.sell(customer, goods)];
  await one.write(changesOf(first), changesOf(second));
  await one.sync();
  await other.write(changesOf(withBillNo(other.desk.sell(customer, goods), first.bill.billNo)));
  vi.spyOn(BillNumberGenerator, 'generate').mockReturnValueOnce(second.bill.billNo);
  other.beforePush = () => Promise.reject(new Error('offline'));
  await expect(other.sync()).rejects.toThrow('offline');
  expect(new Set(other.values('sales_orders', 'bill_no')).size).toBe(3);
  await agree();
});

it('a sale gets no number that another one of its till has just left to a void one', async () => {
  const { one, other, customer, goods, agree } = await openShop();
  const theirs = [one.desk.sell(customer, goods), one.desk.sell(customer, goods)] as const;
  await one.write(...theirs.map((sale) => changesOf(sale)));
  await one.write(...theirs.map((sale) => changesOf(one.desk.void(sale))));
  await one.sync();
  const ours = theirs.map(({ bill }) => withBillNo(other.desk.sell(customer, goods), bill.billNo));
  await other.write(...ours.map((sale) => changesOf(sale)));
  await other.write(...ours.slice(1).map((sale) => changesOf(other.desk.void(sale))));
  const draw = vi.spyOn(BillNumberGenerator, 'generate').mockReturnValueOnce('SO-FREE');
  for (const { bill } of theirs) draw.mockReturnValueOnce(bill.billNo);
  await other.sync();
  expect(new Set(other.values('sales_orders', 'bill_no')).size).toBe(4);
  await agree();
});

describe('what the server refuses', () => {
  const TABLES = ['sales_orders', 'sales_order_details', 'stock_movements', 'receipts', 'partner_ar_flows'];

  it.each([
    ...TABLES.map((table) => ({ table, as: 'conflict' }) as const),
    { table: 'receipts', as: 'error-detail' } as const,
  ])('of a sale takes all of it along: $table as $as', async ({ table, as }) => {
    const { one, customer, goods, agree, refuse } = await openShop();
    const sale = one.desk.sell(customer, goods, { paidAmount: 20 });
    await one.write(changesOf(sale));
    refuse({ table, as });
    await one.sync();
    expect(told(one)).toEqual([`销售单 ${sale.bill.billNo}: 服务器拒绝了该记录`]);
    expect(TABLES.map((name) => one.count(name))).toEqual([0, 0, 0, 0, 0]);
    await agree();
  });

  it.each([
    { table: 'receipts', stands: false },
    { table: 'partner_ar_flows', stands: false },
    { table: 'settlement_allocations', stands: true },
  ])('of the void of a receipt: $table, and the whole void stands: $stands', async ({ table, stands }) => {
    const { one, customer, goods, agree, refuse } = await openShop();
    const sale = one.desk.sell(customer, goods);
    const { source, allocation, changes } = one.desk.allocation(sale, 15);
    await one.write(changesOf(sale), changes);
    await one.sync();
    const released = one.desk.row('settlement_allocations', {
      ...allocation,
      id: randomUUID(),
      allocationKey: `v2:${source}`,
      action: 'cancel',
      amount: -15,
    });
    const reversal = one.desk.cancelReceipt(source, customer, 15, false);
    await one.write(changesOf(reversal), created({ settlement_allocations: [released] }));
    refuse({ table, as: 'conflict' });
    await one.sync();
    expect(told(one)).toEqual(stands ? [] : [`收款单 RCT-CAN-${source}: 服务器拒绝了该记录`]);
    await agree();
    expect(one.values('receipts', 'amount').map(Number).toSorted()).toEqual(stands ? [-15, 15] : [15]);
    expect(one.values('settlement_allocations', 'amount')).toEqual([15]);
  });

  it.each(['sales_orders', 'sales_order_details'])(
    'of the void of a sale takes it all back: the version of %s that it replaces',
    async (table) => {
      const { one, customer, goods, agree, refuse } = await openShop();
      const sale = one.desk.sell(customer, goods);
      await one.write(changesOf(sale));
      await agree();
      const before = one.rows();
      await one.write(changesOf(one.desk.void(sale)));
      refuse({ table, place: 1, as: 'conflict' });
      one.beforePush = async () => {
        one.beforePush = () => Promise.reject(new Error('Something of the void is still sent'));
      };
      await one.sync();
      expect(one.rows()).toEqual(before);
      expect(told(one)).toEqual([`销售单 ${sale.bill.billNo}: 服务器拒绝了该记录`]);
      await agree();
    },
  );

  it('of a new product takes the stock along that was counted of it, and leaves what was sold', async () => {
    const { one, customer, agree, refuse } = await openShop();
    const { goods, changes } = one.desk.product('A200');
    const sale = one.desk.sell(customer, goods);
    const openingStock = one.desk.row('stock_movements', {
      shopId: one.till.shopId,
      operatedBy: one.till.userId,
      skuBusinessId: goods.skuId,
      sku: 'A200',
      referenceType: 'product_init',
      referenceNo: goods.productId,
      type: 'init',
      quantity: 20,
      operatedAt: Date.now(),
      occurredAt: Date.now(),
    });
    await one.write(changes, created({ stock_movements: [openingStock] }), changesOf(sale));
    refuse({ table: 'products', as: 'conflict' });
    await one.sync();
    expect(told(one)).toEqual(['A200: 服务器拒绝了该记录']);
    await agree();
    expect(one.values('stock_movements', 'reference_no')).toEqual([sale.bill.billNo]);
    expect(one.values('sales_order_details', 'product_code')).toEqual(['A200']);
  });

  it.each([
    ['colors', 'name', '均色'],
    ['products', 'retail_price', 'A100'],
  ])('of %s is as before', async (table, column, name) => {
    const { one, agree, refuse } = await openShop();
    const before = one.rows();
    await one.change(table, column, 99);
    refuse({ table, as: 'conflict' });
    await one.sync();
    expect(one.rows()).toEqual(before);
    expect(told(one)).toEqual([`${name}: 服务器拒绝了该记录`]);
    await agree();
  });
});
