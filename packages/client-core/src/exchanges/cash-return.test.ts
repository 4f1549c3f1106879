import { beforeEach, describe, expect, it } from 'vitest';
import {
  Receipt,
  SalesExchange,
  SalesExchangeReturnDetail,
  SettlementAllocation,
} from '../database/index.ts';
import { TENANT } from '../database/testing/shop.ts';
import type { SalesOrderItem } from '../sales/index.ts';
import { COUNTER_SCOPE, WALK_IN } from '../sales/testing/counter.ts';
import { confirmRetailSettlement } from '../trading/index.ts';
import { createCashReturnDesk } from './index.ts';
import { TestExchangeCounter } from './testing/exchange-counter.ts';

const billNo = 'SO-1';
let counter: TestExchangeCounter;
let desk: ReturnType<typeof createCashReturnDesk>;
let shirt: SalesOrderItem;

beforeEach(async () => {
  counter = await TestExchangeCounter.open();
  shirt = { ...(await counter.counter.stock('A1', 20, 100)), unitPrice: 10 };
  desk = createCashReturnDesk(
    counter.database,
    { ...COUNTER_SCOPE, permissions: ['sales.return'] },
    counter.service,
  );
});

describe('goods of a past sale come back', () => {
  it('for what was paid for them, piece by piece to the last cent', async () => {
    // 3 pieces for 20.00 after the discount.
    await counter.sell([{ ...shirt, quantity: 3 }], { billNo, discountAmount: 10, paidAmount: 20 });
    for (const [remaining, refund] of [
      [3, 6.67],
      [2, 6.66],
      [1, 6.67],
    ]) {
      const prepared = await desk.prepareCashReturn(billNo, 1);
      expect(prepared).toMatchObject({
        remaining,
        input: { returnTotalAmount: refund, paidAmount: -(refund ?? 0) },
      });
      await expect(desk.submitCashReturn(prepared, (remaining ?? 0) + 1)).rejects.toThrow(
        '剩余可退数量已变更',
      );
      await desk.submitCashReturn(prepared, remaining);
    }
    expect(counter.rows(Receipt).reduce((sum, row) => sum + row.amount, 0)).toBeCloseTo(0);
    expect(await desk.prepareCashReturn(billNo)).toMatchObject({ remaining: 0 });
  });

  it('all together, whatever they are, but only once without a look at what is left', async () => {
    const hat = { ...(await counter.counter.stock('B1', 5, 5)), unitPrice: 30 };
    await counter.sell([shirt, { ...shirt, unitPrice: 12 }, hat], { billNo, paidAmount: 52 });
    const one = await desk.prepareCashReturn(billNo, 1);
    expect(one.input).toBeUndefined();
    await expect(desk.submitCashReturn(one, 3)).rejects.toThrow('该原单当前不能整单退货');

    const all = await desk.prepareCashReturn(billNo);
    await desk.submitCashReturn(all);
    expect(counter.rows(SalesExchangeReturnDetail).map((row) => row.amount)).toEqual([10, 12, 30]);
    await expect(desk.submitCashReturn(all)).rejects.toThrow('return quantity exceeds original detail limit');
    await expect(desk.submitCashReturn(await desk.prepareCashReturn(billNo))).rejects.toThrow('不能整单退货');
  });

  it('without money for what was never paid', async () => {
    await counter.sell([{ ...shirt, quantity: 5 }], { billNo, paidAmount: 15 });
    const refunds: unknown[] = [];
    for (const remaining of [5, 4, 3]) {
      const prepared = await desk.prepareCashReturn(billNo, 1);
      refunds.push(prepared.input?.paidAmount);
      await desk.submitCashReturn(prepared, remaining);
    }
    expect(refunds).toEqual([-10, -5, -0]);
    expect(counter.rows(SettlementAllocation).map((row) => [row.order_bill_no, row.amount])).toEqual([
      [billNo, 5],
      [billNo, 10],
    ]);
  });

  it('the way they were paid, where refunds are prescribed', async () => {
    await counter.sell([shirt], { billNo, paidAmount: 10, paymentMethod: 'wechat' });
    confirmRetailSettlement(counter.database, TENANT, { enabled: true });
    expect((await desk.prepareCashReturn(billNo)).input).toMatchObject({
      paymentMethod: 'wechat',
      paidAmount: -10,
    });
  });

  it('unless their product was deleted', async () => {
    await counter.sell([shirt], { billNo, paidAmount: 10 });
    counter.database.storage.run('update product_skus set is_deleted = 1');
    await expect(desk.prepareCashReturn(billNo)).rejects.toThrow('商品「A1」已删除，不能退货');
  });

  it('but not into stored value before they are paid', async () => {
    await counter.sell([{ ...shirt, quantity: 2 }], { billNo, paidAmount: 15 });
    confirmRetailSettlement(counter.database, TENANT, { enabled: true });
    expect((await desk.prepareCashReturn(billNo, 1)).input).toMatchObject({ paymentMethod: 'balance' });
    await expect(desk.prepareCashReturn(billNo)).rejects.toThrow('原单尚未付清');
  });

  it('that were given away, also by somebody who has no stored value', async () => {
    await counter.sell([{ ...shirt, unitPrice: 0 }], { billNo, customerId: WALK_IN });
    confirmRetailSettlement(counter.database, TENANT, { enabled: true });
    expect((await desk.prepareCashReturn(billNo)).input).toMatchObject({ paymentMethod: 'cash' });
  });
});

describe('goods of a past sale are exchanged for others', () => {
  it.each([
    [20, 'the customer pays the difference', 10],
    [4, 'the shop refunds no more than was paid', -5],
  ])('at %d a piece: %s', async (retailPrice, _, cash) => {
    await counter.sell([{ ...shirt, quantity: 3, unitPrice: 15 }], { billNo, paidAmount: 5 });
    const productId = await counter.counter.catalogue.addProduct('B1', { retailPrice });
    const { input, quote } = await desk.prepareCashExchange(
      await desk.prepareCashReturn(billNo, 2),
      productId,
    );
    expect(quote).toMatchObject({
      productId,
      code: 'B1',
      unitPrice: retailPrice,
      quantity: 2,
      baseUnitName: '件',
      cash,
    });
    await desk.createExchange(input);
    expect(counter.rows(SalesExchange)).toMatchObject([
      { net_amount: retailPrice * 2 - 30, paid_amount: cash, total_quantity: 4 },
    ]);
  });

  it('only if the counter need not ask which', async () => {
    await counter.sell([{ ...shirt, quantity: 3 }], { billNo, paidAmount: 30 });
    const { catalogue } = counter.counter;
    const choose = async (product: string) =>
      desk.prepareCashExchange(await desk.prepareCashReturn(billNo, 2), product);
    await expect(choose(shirt.productBusinessId ?? '')).rejects.toThrow('请选择不同于原商品的换出商品');
    const unfit = '换出商品数量或规格不符合退换货要求';
    await expect(choose('gone')).rejects.toThrow(unfit);
    const specMode = 'multi';
    await expect(choose(await catalogue.addProduct('C', { specMode, skus: ['红/M'] }))).rejects.toThrow(
      unfit,
    );
    await expect(choose(await catalogue.addProduct('D', { isPackPrice: true }))).rejects.toThrow(unfit);
    await expect(choose(await catalogue.addProduct('E'))).rejects.toThrow('换出商品缺少有效零售价');
  });
});
