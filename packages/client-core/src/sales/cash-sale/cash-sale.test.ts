/*
 * Runs counter sales against a test shop and checks that each is booked once, whatever interrupts
 * it. `Till` joins a counter, one fixed form and the calls a cashier's screen makes; each test
 * opens its own. `killAfter` cuts off the writes to storage, and `restart` puts a new counter on
 * the same data. The second group switches retail settlement on and scripts the server through
 * `execute`, so that its answer can be missing, a refusal or a bill number.
 */
import type { Storage } from '@marwinto/object-store';
import type { CashSaleInput } from '@marwinto/shared/bridge';
import { describe, expect, it, vi } from 'vitest';
import { PartnerArFlow, Receipt, SalesOrder, StockMovement } from '../../database/index.ts';
import { CUSTOMER, TENANT } from '../../database/testing/shop.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';
import {
  createIsRetailPendingForBill,
  recoverRetailPendingWithAttempts,
} from '../../pending-recovery/index.ts';
import { readSalesOrderPrefillAdmin } from '../../reads/index.ts';
import { confirmRetailSettlement } from '../../tenant-settings/index.ts';
import { renumberCommandAttempt } from '../../trading/index.ts';
import { COUNTER_SCOPE, TestCounter } from '../testing/counter.ts';
import { finishAttempt, readSaleAttemptStatus, submitSale } from './index.ts';

/**
 * Shared by all forms unless a test changes it, so a second `submit` is a repeat of the same
 * request and not a new sale.
 */
const REQUEST = 'b0000000-0000-4000-8000-000000000001';

class Till {
  counter: TestCounter;
  readonly input: CashSaleInput;

  private constructor(counter: TestCounter, productId: string) {
    this.counter = counter;
    // 2 pieces at 20 make 40, paid in full. The refused cases below are small departures from
    // these numbers.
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

  /**
   * An arrow function, since it is handed over as a bare callback. It looks up `this.counter` at
   * each call and so asks the new counter after a restart.
   */
  isPending = (billNo: string, requestId?: string) =>
    createIsRetailPendingForBill(this.counter.onlineTrade, COUNTER_SCOPE)(billNo, requestId);

  /**
   * Replaces whole fields of the form; a change of `items` would replace the full list.
   */
  submit(change: Partial<CashSaleInput> = {}) {
    const input = { ...this.input, ...change };
    return submitSale(this.database, COUNTER_SCOPE, input, this.counter.runtime, {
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
    // The catalogue with its database is kept, while whatever the old counter held in memory is
    // dropped.
    this.counter = new TestCounter(this.counter.catalogue);
  }
}

/** Lets a number of writes reach the disk, and none after them: the program was killed. */
function killAfter(storage: Storage, writes: number): { isDead: () => boolean; revive: () => void } {
  // Writes still allowed; below zero the program counts as dead. With 2, two calls go through and
  // the third throws and leaves -1.
  let left = writes;
  const methods = ['setLocal', 'removeLocal', 'transaction'] as const;
  const spies = methods.map((name) => {
    // Bound before the spy takes its place, so that it still reaches the real method with the
    // right `this`.
    const original = storage[name].bind(storage) as (...args: unknown[]) => unknown;
    return vi.spyOn(storage, name).mockImplementation((...args: unknown[]) => {
      // Needed besides the next check: without it the count would pass zero and later writes would
      // succeed again.
      if (left < 0) throw new Error('killed');
      if (left-- === 0) throw new Error('killed');
      return original(...args) as never;
    });
  });
  return {
    // A submission that needs exactly the allowed number of writes ends at 0 and counts as alive.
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
    // A blank remark and an explicit cash payment change nothing about the sale, so the first
    // result comes back, with the input of the first submission.
    expect(await till.submit({ remark: ' ', paymentMethod: 'cash' })).toEqual(receipt);
    // One yuan less is another content. It is refused, and the stored order keeps its 40.
    await expect(till.submit({ cash: 39 })).rejects.toThrow('该请求已关联另一份成交内容');
    expect(till.counter.rows(SalesOrder)).toMatchObject([{ bill_no: receipt.billNo, paid_amount: 40 }]);

    expect(await till.status()).toEqual({ attempt: receipt, attemptSynced: false, attemptCancelled: false });
    await expect(till.next('another')).rejects.toThrow('请先确认当前单据成交结果');
    await till.next();
    expect(await till.status()).toEqual({ attemptSynced: false, attemptCancelled: false });
    // Once the sale has been left there is no active attempt, so even the right id is refused.
    await expect(till.next()).rejects.toThrow('请先确认当前单据成交结果');
  });

  it('shows either the sale or the draft after the program was killed at any write', async () => {
    let writes = 0;
    // Each round opens a new shop and allows one write more than the last: 0, 1, 2 and so on. The
    // first round that survives its submission ends the loop.
    for (let isDead = true; isDead; writes++) {
      const till = await Till.open();
      const kill = killAfter(till.database.storage, writes);
      const submission = till.submit().catch(() => undefined);
      await submission;
      isDead = kill.isDead();
      // The real methods must be back before the status is read, because `readSaleAttemptStatus`
      // may itself save the attempt.
      kill.revive();
      till.restart();

      const booked = till.counter.rows(SalesOrder);
      const { attempt } = await till.status();
      // The screen has to agree with the disk: completed exactly when one order is stored, and
      // otherwise open or gone.
      expect(attempt?.completed ?? false, `killed at write ${writes}`).toBe(booked.length === 1);

      // Sending the form again either books the sale or finds it. The counts below would grow if
      // it were booked twice: one receipt of 40, and a stock of 10 less a single 2.
      const receipt = await till.submit();
      expect(till.counter.rows(SalesOrder)).toMatchObject([{ bill_no: receipt.billNo }]);
      expect(till.counter.rows(Receipt)).toMatchObject([{ amount: 40 }]);
      expect(till.counter.rows(PartnerArFlow)).toHaveLength(2);
      expect(till.counter.rows(StockMovement).map((row) => row.quantity)).toEqual([10, -2]);
      expect(await till.status()).toMatchObject({ attempt: receipt });
      await till.next();
    }
    // Keeps the loop from passing without testing anything. A submission of n writes leaves
    // `writes` at n + 1, so at least five must have been intercepted.
    expect(writes).toBeGreaterThan(5);
  });

  it('that was cut off can be left behind', async () => {
    const till = await Till.open();
    vi.spyOn(till.counter.service, 'create').mockRejectedValueOnce(new Error('killed'));
    // Removing fails as well, so that the failed submission cannot tidy up after itself, just as
    // if the program had ended there.
    const remove = vi.spyOn(till.database.storage, 'removeLocal').mockImplementation(() => {
      throw new Error('killed');
    });
    await expect(till.submit()).rejects.toThrow('killed');
    remove.mockRestore();
    till.restart();
    expect(await till.status()).toMatchObject({ attempt: { completed: false } });
    await till.next();
    expect((await till.status()).attempt).toBeUndefined();
    // The same request id now carries other content, which is accepted only because the attempt
    // left behind was forgotten.
    await expect(till.submit({ cash: 1 })).resolves.toMatchObject({ completed: true });
  });

  it('is found by what earlier versions have left on the disk', async () => {
    const till = await Till.open();
    const { tenantId, shopId, userId } = COUNTER_SCOPE;
    // Spelled out instead of built by `SaleAttemptStore`, so a change to the key format makes this
    // test fail.
    const key = `cashSale.request.["${tenantId}","${shopId}","${userId}","${REQUEST}"]`;
    const store = (name: string, text: string) => till.database.storage.setLocal(name, text);
    store(key, JSON.stringify({ input: till.input, billNo: 'SO-1', completed: false }));
    store(`cashSale.bill.["${tenantId}","${shopId}","SO-1"]`, key);
    store(`cashSale.active.["${tenantId}","${shopId}","${userId}"]`, key);

    expect(await till.status()).toMatchObject({ attempt: { billNo: 'SO-1', completed: false } });
    // The open attempt is taken up under the number it already had; no new one is drawn.
    expect(await till.submit()).toEqual({ input: till.input, billNo: 'SO-1', completed: true });
    await expect(till.submit({ cash: 39 })).rejects.toThrow('该请求已关联另一份成交内容');
    // The active pointer holds the key of the request, not the bill number, so the screen still
    // finds the attempt after renumbering.
    renumberCommandAttempt(till.database, COUNTER_SCOPE, 'SO-1', 'SO-2');
    expect(await till.status()).toMatchObject({ attempt: { billNo: 'SO-2', completed: true } });
  });

  it('gets a number that no other sale has here', async () => {
    // Only the clock stands still, so both sales fall on the same instant while timers keep
    // running.
    vi.useFakeTimers({ toFake: ['Date'] });
    const random = vi.spyOn(Math, 'random').mockReturnValue(0.25);
    const till = await Till.open();
    const first = await till.submit();
    // The one-time value comes first: the second sale draws 0.25 like the first, and 0.5 after
    // that.
    random.mockReturnValue(0.5).mockReturnValueOnce(0.25);
    // The only 1 in the id is its last digit, so this is a different request.
    const second = await till.submit({ requestId: REQUEST.replace('1', '2') });
    expect(second.billNo).not.toBe(first.billNo);
    random.mockRestore();
    vi.useRealTimers();
  });

  // In turn: an unknown customer, a discount one cent above the total of 40, and cash of 40 where
  // a discount of 1 leaves 39 due.
  it.each<[Partial<CashSaleInput>, string]>([
    [{ customerId: 'nobody' }, '请选择有效客户'],
    [{ discountAmount: 40.01, cash: 0 }, '优惠金额不能大于应收金额'],
    [{ discountAmount: 1 }, '实收金额不能大于应收金额'],
  ])('with %o is refused without a trace', async (change, message) => {
    const till = await Till.open();
    await expect(till.submit(change)).rejects.toThrow(message);
    expect((await till.status()).attempt).toBeUndefined();
    // The same request id is free for a corrected form. A discount of 40 leaves nothing to pay, so
    // cash is 0.
    await expect(till.submit({ discountAmount: 40, cash: 0 })).resolves.toMatchObject({ completed: true });
  });

  it('never counts as failed once it is booked', async () => {
    const till = await Till.open();
    const { service } = till.counter;
    // Taken before the spy is set; otherwise the mock would call itself.
    const create = service.create.bind(service);
    vi.spyOn(service, 'create').mockImplementation(async (sale) => {
      await create(sale);
      throw new Error('too late');
    });
    // The order is stored before the error is thrown, so the submission has to report the booking
    // and not the error.
    await expect(till.submit()).resolves.toMatchObject({ completed: true });
    expect(await till.status()).toMatchObject({ attempt: { completed: true } });
  });

  it("names the voided one whose place it takes, and its copies take nobody else's", async () => {
    const till = await Till.open();
    // The number of the replaced bill is written into the remark of the order, ahead of the
    // cashier's own words. The copy gets back only those words.
    const { billNo } = await till.submit({ replacesBillNo: 'SO-9', remark: '加急' });
    expect(till.counter.rows(SalesOrder)).toMatchObject([{ remark: '重开单据（原单：SO-9） - 加急' }]);
    const copy = await readSalesOrderPrefillAdmin(till.database, COUNTER_SCOPE, billNo);
    expect(copy.remark).toBe('加急');
  });

  it('is sold although a projection is broken', async () => {
    const till = await Till.open();
    // Rejects each time it is asked, and the sale must still go through.
    vi.spyOn(till.counter.runtime.inventory, 'ensureProjectionReadyForTenant').mockRejectedValue(new Error());
    await expect(till.submit()).resolves.toMatchObject({ completed: true });
  });
});

describe('a sale that the server books', () => {
  const balance = { paymentMethod: 'balance' } as const;
  // Without a status this leaves open whether the server booked the sale. The refusal below
  // carries a status and a category and settles that it did not.
  const offline = new Error('no answer');
  const refusal = Object.assign(new Error('余额不足'), { status: 422, category: 'business' });

  it('stays an attempt until its outcome is known, and takes the number of the server', async () => {
    const execute = vi.fn().mockRejectedValue(offline);
    const till = await Till.open({ retail: true, execute });
    await expect(till.submit(balance)).rejects.toThrow('本单待确认');
    // While the outcome is open, the sale is not on the cashier's screen.
    expect((await till.status()).attempt).toBeUndefined();
    // The message quotes the 40 of the first submission, not the 39 of this one, since that is the
    // money already taken.
    await expect(till.submit({ ...balance, cash: 39 })).rejects.toMatchObject({
      message: '该请求已关联另一份成交内容',
      userMessage: expect.stringMatching(
        /^刚才那笔销售单（实收 ¥40）（单号 SO-.+）还没查到结果，请不要再收一次款$/,
      ),
    });

    execute.mockResolvedValue({ billNo: 'SO-9' });
    const { tenantId: tenant_id, shopId: shop_id, userId: created_by } = COUNTER_SCOPE;
    const sale = {
      tenant_id,
      shop_id,
      created_by,
      bill_no: 'SO-9',
      event_type: 'created',
      _status: 'synced',
    } as const;
    // The order row is stored only in `syncAfterRecover`, so the attempt learns the server's
    // number first and finds the order under it afterwards.
    await recoverRetailPendingWithAttempts(
      till.database,
      till.counter.onlineTrade,
      COUNTER_SCOPE,
      till.isPending,
      { syncAfterRecover: () => storeCurrentRows(till.database, SalesOrder, sale) },
    );
    expect(await till.submit(balance)).toMatchObject({ billNo: 'SO-9' });
    expect(await till.status()).toMatchObject({ attempt: { billNo: 'SO-9' }, attemptSynced: true });
  });

  it('is not booked here too when the shop has left retail settlement meanwhile', async () => {
    // With points on, the plain cash form goes to the server too, unlike in the last test of this
    // group.
    const points = { enabled: true, earnYuan: 1, earnPoints: 1 };
    const execute = vi.fn().mockRejectedValue(offline);
    const till = await Till.open({ retail: true, points, execute });
    await expect(till.submit()).rejects.toThrow('本单待确认');
    confirmRetailSettlement(till.database, TENANT, { enabled: false });
    // The setting would now allow booking here, but the first submission may still have been
    // booked by the server. It stays pending and no order is stored.
    await expect(till.submit()).rejects.toThrow('本单待确认');
    expect(till.counter.rows(SalesOrder)).toEqual([]);

    execute.mockRejectedValue(refusal);
    // Recovery now gets a clear refusal, which closes the open attempt, and the same form can be
    // booked here.
    await till.counter.onlineTrade.recoverAll({ ...COUNTER_SCOPE, operatedBy: COUNTER_SCOPE.userId });
    await expect(till.submit()).resolves.toMatchObject({ completed: true });
  });

  it('leaves nothing behind when it is refused', async () => {
    const execute = vi.fn().mockRejectedValue(refusal);
    const till = await Till.open({ retail: true, execute });
    await expect(till.submit(balance)).rejects.toThrow('余额不足');
    // `execute` would still refuse, so this cash sale is booked without the server, under the
    // request id of the refused one.
    await expect(till.submit()).resolves.toMatchObject({ completed: true });
    expect(till.counter.rows(SalesOrder)).toMatchObject([{ payment_method: 'cash', tenant_id: TENANT }]);
  });
});
