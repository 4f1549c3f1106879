import type { Storage } from '@marwinto/object-store';
import type { CashSaleInput } from '@marwinto/shared/bridge';
import { describe, expect, it, vi } from 'vitest';
import { PartnerArFlow, Receipt, SalesOrder, StockMovement } from '../../database/index.ts';
import { CUSTOMER, TENANT } from '../../database/testing/shop.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';
import { confirmRetailSettlement } from '../../trading/index.ts';
import { createIsRetailPendingForBill } from '../../trading/pending-recovery/index.ts';
import {
  commitSale,
  finishAttempt,
  markSaleAttemptCommittedByBillNo,
  readSaleAttemptStatus,
  reconcileRejectedSaleAttemptByBillNo,
  sameSaleInput,
} from '../index.ts';
import { COUNTER_SCOPE, TestCounter } from '../testing/counter.ts';

const REQUEST = 'b0000000-0000-4000-8000-000000000001';

class Till {
  counter: TestCounter;
  readonly input: CashSaleInput;

  private constructor(counter: TestCounter, productId: string) {
    this.counter = counter;
    this.input = {
      requestId: REQUEST,
      customerId: CUSTOMER,
      items: [{ productId, quantity: 2, unitPrice: 20 }],
      cash: 40,
    };
  }

  static async open(options: Parameters<typeof TestCounter.open>[0] = {}): Promise<Till> {
    const counter = await TestCounter.open(options);
    const shirt = await counter.stock('A1', 10, 50);
    return new Till(counter, shirt.productBusinessId ?? '');
  }

  get database() {
    return this.counter.catalogue.database;
  }

  isPending = (billNo: string, requestId?: string) =>
    createIsRetailPendingForBill(this.counter.onlineTrade, COUNTER_SCOPE)(billNo, requestId);

  submit(change: Partial<CashSaleInput> = {}) {
    const input = { ...this.input, ...change };
    return commitSale(this.database, COUNTER_SCOPE, input, this.counter.runtime, {
      isExternallyPending: this.isPending,
    });
  }

  status() {
    return readSaleAttemptStatus(this.database, COUNTER_SCOPE, this.counter.runtime);
  }

  next(requestId = REQUEST) {
    return finishAttempt(this.database, COUNTER_SCOPE, requestId, this.isPending);
  }

  restart(): void {
    this.counter = new TestCounter(this.counter.catalogue);
  }
}

/** Lets a number of writes reach the disk, and none after them: the program was killed. */
function killAfter(storage: Storage, writes: number): { isDead: () => boolean; revive: () => void } {
  let left = writes;
  const methods = ['setLocal', 'removeLocal', 'transaction'] as const;
  const spies = methods.map((name) => {
    const original = storage[name].bind(storage) as (...args: unknown[]) => unknown;
    return vi.spyOn(storage, name).mockImplementation((...args: unknown[]) => {
      if (left < 0) throw new Error('killed');
      if (left-- === 0) throw new Error('killed');
      return original(...args) as never;
    });
  });
  return {
    isDead: () => left < 0,
    revive: () => {
      for (const spy of spies) spy.mockRestore();
    },
  };
}

describe('a counter sale', () => {
  it('is booked once, however often it is sent', async () => {
    const till = await Till.open();
    const receipt = await till.submit();
    expect(receipt).toMatchObject({ completed: true, input: { requestId: REQUEST } });
    expect(await till.submit({ remark: ' ', paymentMethod: 'cash' })).toEqual(receipt);
    await expect(till.submit({ cash: 39 })).rejects.toThrow('该请求已关联另一份成交内容');
    expect(till.counter.rows(SalesOrder)).toMatchObject([{ bill_no: receipt.billNo, paid_amount: 40 }]);

    expect(await till.status()).toEqual({ attempt: receipt, attemptSynced: false, attemptCancelled: false });
    await expect(till.next('another')).rejects.toThrow('请先确认当前单据成交结果');
    await till.next();
    expect(await till.status()).toEqual({ attemptSynced: false, attemptCancelled: false });
    await expect(till.next()).rejects.toThrow('请先确认当前单据成交结果');
  });

  it('shows either the sale or the draft after the program was killed at any write', async () => {
    let writes = 0;
    for (let isDead = true; isDead; writes++) {
      const till = await Till.open();
      const kill = killAfter(till.database.storage, writes);
      const submission = till.submit().catch(() => undefined);
      await submission;
      isDead = kill.isDead();
      kill.revive();
      till.restart();

      const booked = till.counter.rows(SalesOrder);
      const { attempt } = await till.status();
      expect(attempt?.completed ?? false, `killed at write ${writes}`).toBe(booked.length === 1);

      const receipt = await till.submit();
      expect(till.counter.rows(SalesOrder)).toMatchObject([{ bill_no: receipt.billNo }]);
      expect(till.counter.rows(Receipt)).toMatchObject([{ amount: 40 }]);
      expect(till.counter.rows(PartnerArFlow)).toHaveLength(2);
      expect(till.counter.rows(StockMovement).map((row) => row.quantity)).toEqual([10, -2]);
      expect(await till.status()).toMatchObject({ attempt: receipt });
      await till.next();
    }
    expect(writes).toBeGreaterThan(5);
  });

  it('that was cut off can be left behind', async () => {
    const till = await Till.open();
    const create = vi.spyOn(till.counter.service, 'create').mockImplementation(() => new Promise(() => {}));
    void till.submit();
    await vi.waitFor(() => expect(create).toHaveBeenCalled());
    till.restart();
    expect(await till.status()).toMatchObject({ attempt: { completed: false } });
    await till.next();
    expect((await till.status()).attempt).toBeUndefined();
    await expect(till.submit({ cash: 1 })).resolves.toMatchObject({ completed: true });
  });

  it.each<[Partial<CashSaleInput>, string]>([
    [{ items: [] }, '请至少添加一个销售商品'],
    [{ customerId: 'nobody' }, '请选择有效客户'],
    [{ discountAmount: 40.01, cash: 0 }, '优惠金额不能超过应收总额'],
    [{ pointsUsed: 1.5 }, '抵扣积分必须为非负整数'],
    [{ discountAmount: 30, pointsDiscountAmount: 10.01, cash: 0 }, '优惠及积分抵扣金额不能超过应收总额'],
    [{ discountAmount: 1 }, '请核对数量、单价和实收金额'],
  ])('with %o is refused without a trace', async (change, message) => {
    const till = await Till.open();
    await expect(till.submit(change)).rejects.toThrow(message);
    expect((await till.status()).attempt).toBeUndefined();
    await expect(till.submit({ discountAmount: 40, cash: 0 })).resolves.toMatchObject({ completed: true });
  });

  it('never counts as failed once it is booked', async () => {
    const till = await Till.open();
    const { service } = till.counter;
    const create = service.create.bind(service);
    vi.spyOn(service, 'create').mockImplementation(async (sale) => {
      await create(sale);
      throw new Error('too late');
    });
    await expect(till.submit()).resolves.toMatchObject({ completed: true });
    expect(await till.status()).toMatchObject({ attempt: { completed: true } });
  });

  it('is sold although a projection is broken', async () => {
    const till = await Till.open();
    vi.spyOn(till.counter.runtime.inventory, 'ensureProjectionReadyForTenant').mockRejectedValue(new Error());
    await expect(till.submit()).resolves.toMatchObject({ completed: true });
  });
});

describe('a sale that the server books', () => {
  const balance = { paymentMethod: 'balance' } as const;
  const offline = new Error('no answer');
  const refusal = Object.assign(new Error('余额不足'), { status: 422, category: 'business' });

  it('stays an attempt until its outcome is known, and takes the number of the server', async () => {
    const execute = vi.fn().mockRejectedValue(offline);
    const till = await Till.open({ retail: true, execute });
    await expect(till.submit(balance)).rejects.toThrow('本单待确认');
    expect((await till.status()).attempt).toBeUndefined();
    await expect(till.submit({ ...balance, cash: 39 })).rejects.toThrow('该请求已关联另一份成交内容');
    const reject = () =>
      reconcileRejectedSaleAttemptByBillNo(till.database, COUNTER_SCOPE, '', till.isPending, REQUEST);
    expect(await reject()).toBe(false);

    const mark = () => markSaleAttemptCommittedByBillNo(till.database, COUNTER_SCOPE, 'SO-9', REQUEST);
    expect(await mark()).toBeUndefined();
    const { tenantId, shopId, userId } = COUNTER_SCOPE;
    await storeCurrentRows(till.database, SalesOrder, {
      tenant_id: tenantId,
      shop_id: shopId,
      bill_no: 'SO-9',
      created_by: userId,
      event_type: 'created',
      _status: 'synced',
    });
    expect(await mark()).toMatchObject({ billNo: 'SO-9', completed: true });
    expect(await till.submit(balance)).toMatchObject({ billNo: 'SO-9' });
    expect(await till.status()).toMatchObject({ attempt: { billNo: 'SO-9' }, attemptSynced: true });
  });

  it('is not booked here too when the shop has left retail settlement meanwhile', async () => {
    const points = { enabled: true, earnYuan: 1, earnPoints: 1 };
    const execute = vi.fn().mockRejectedValue(offline);
    const till = await Till.open({ retail: true, points, execute });
    await expect(till.submit()).rejects.toThrow('本单待确认');
    confirmRetailSettlement(till.database, TENANT, { enabled: false });
    await expect(till.submit()).rejects.toThrow('本单待确认');
    expect(till.counter.rows(SalesOrder)).toEqual([]);

    execute.mockRejectedValue(refusal);
    await till.counter.onlineTrade.recoverAll({ ...COUNTER_SCOPE, operatedBy: COUNTER_SCOPE.userId });
    await expect(till.submit()).resolves.toMatchObject({ completed: true });
  });

  it('leaves nothing behind when it is refused', async () => {
    const execute = vi.fn().mockRejectedValue(refusal);
    const till = await Till.open({ retail: true, execute });
    await expect(till.submit(balance)).rejects.toThrow('余额不足');
    await expect(till.submit()).resolves.toMatchObject({ completed: true });
    expect(till.counter.rows(SalesOrder)).toMatchObject([{ payment_method: 'cash', tenant_id: TENANT }]);
  });
});

it('the cells of a matrix have no order, the lines of a sale have one', () => {
  const cell = (skuBusinessId: string, colorName?: string) => ({
    skuBusinessId,
    quantity: 1,
    unitPrice: 2,
    ...(colorName && { registration: { colorName, sizeName: 'M' } }),
  });
  const sale = (...cells: ReturnType<typeof cell>[]): CashSaleInput => ({
    requestId: REQUEST,
    customerId: CUSTOMER,
    cash: 1,
    items: [
      { productId: 'a', quantity: 0, unitPrice: 0, allocations: cells },
      { productId: 'b', quantity: 1, unitPrice: 1 },
    ],
  });
  const left = sale(cell('s', '红'), cell('s', '蓝'));
  expect(sameSaleInput(left, sale(cell('s', '蓝'), cell('s', '红')))).toBe(true);
  expect(sameSaleInput(left, sale(cell('s', '蓝'), cell('s')))).toBe(false);
  expect(sameSaleInput(left, { ...left, items: left.items?.toReversed() ?? [] })).toBe(false);
});
