/*
 * Runs recovery against a test counter whose server call fails at first, so each test starts with
 * one sale whose outcome is unknown. The tests then change what the mocked executor answers and
 * look at three things: the report of the recovery, the attempt kept for the form, and the list of
 * open trades. The counter, its database and the mock are made anew before each test, and the
 * helpers share them.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { SalesOrder } from '../database/index.ts';
import { CUSTOMER } from '../database/testing/shop.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { readSaleAttemptStatus, submitSale } from '../sales/index.ts';
import { COUNTER_SCOPE, TestCounter } from '../sales/testing/counter.ts';
import type { V2Executor } from '../trading/index.ts';
import {
  acknowledgeRetailPendingWithAttempt,
  createIsRetailPendingForBill,
  listPendingRetailCheckouts,
  recoverRetailPendingWithAttempts,
} from './index.ts';

const requestId = 'b0000000-0000-4000-8000-000000000001';
const refusal = Object.assign(new Error('余额不足'), { status: 422, category: 'business' });

let counter: TestCounter;
let execute: ReturnType<typeof vi.fn<V2Executor>>;
/**
 * A function, because the counter exists only once the setup has run and is replaced for the next
 * test.
 */
const database = () => counter.catalogue.database;
const isPending = (billNo: string, id?: string) =>
  createIsRetailPendingForBill(counter.onlineTrade, COUNTER_SCOPE)(billNo, id);
const recover = (syncAfterRecover?: () => Promise<unknown>) =>
  recoverRetailPendingWithAttempts(database(), counter.onlineTrade, COUNTER_SCOPE, isPending, {
    syncAfterRecover,
  });
const status = () => readSaleAttemptStatus(database(), COUNTER_SCOPE, counter.runtime);

/** The answer to a sale from stored value is lost. */
beforeEach(async () => {
  // An error without a status or category leaves the trade open, unlike the refusal above, which
  // settles it.
  execute = vi.fn<V2Executor>().mockRejectedValue(new Error('no answer'));
  counter = await TestCounter.open({ retail: true, execute });
  const { productBusinessId: productId = '' } = await counter.stock('A1', 5, 10);
  const items = [{ productId: productId ?? '', quantity: 1, unitPrice: 10 }];
  const sale = { requestId, customerId: CUSTOMER, items, cash: 10, paymentMethod: 'balance' } as const;
  const options = { isExternallyPending: isPending };
  await expect(submitSale(database(), COUNTER_SCOPE, sale, counter.runtime, options)).rejects.toThrow(
    '本单待确认',
  );
});

it('a trade that the server has carried out completes its sale', async () => {
  const [pending] = await listPendingRetailCheckouts(database(), counter.onlineTrade, COUNTER_SCOPE);
  expect(pending).toMatchObject({
    table: 'sales_orders',
    clientRequestId: requestId,
    confirmed: false,
    subject: '张三 ¥10.00',
  });
  const { operationId = '' } = pending ?? {};
  const acknowledge = () =>
    acknowledgeRetailPendingWithAttempt(database(), counter.onlineTrade, COUNTER_SCOPE, operationId);
  // The executor still fails, so the outcome stays open and the operation must remain in the
  // store.
  expect(await acknowledge()).toBeUndefined();

  const sync = vi.fn(() =>
    storeCurrentRows(database(), SalesOrder, { bill_no: 'SO-9', created_by: COUNTER_SCOPE.userId }),
  );
  // The trade is still open after this run, and without a confirmed trade there are no documents
  // to fetch.
  expect((await recover(sync)).pendingList).toHaveLength(1);
  expect(sync).not.toHaveBeenCalled();

  execute.mockResolvedValue({ billNo: 'SO-9' });
  expect(await recover(sync)).toEqual({
    pendingList: [],
    recoveredRetail: {
      confirmed: [{ operationId, table: 'sales_orders', billNo: 'SO-9', clientRequestId: requestId }],
      rejected: [],
    },
  });
  expect(await status()).toMatchObject({ attempt: { billNo: 'SO-9', completed: true } });
  // Recovery has already settled the trade, so neither its table nor its bill number is known
  // here, and no attempt is looked up.
  expect(await acknowledge()).toEqual({ operationId });
});

it('a trade that the server has refused leaves no attempt', async () => {
  execute.mockRejectedValue(refusal);
  const { recoveredRetail } = await recover();
  expect(recoveredRetail).toMatchObject({
    rejected: [{ clientRequestId: requestId, subject: '张三 ¥10.00', message: '余额不足' }],
  });
  // The attempt of a counter sale is kept under such a key, so an empty result shows that the
  // refusal has removed it.
  expect(database().storage.all(`select key from local_storage where key like 'cashSale.%'`)).toEqual([]);
});

it('a receipt that is open keeps its bill pending', async () => {
  const trade = { customerId: CUSTOMER, amount: 1, paymentMethod: 'cash' } as const;
  const cashier = { ...COUNTER_SCOPE, operatedBy: COUNTER_SCOPE.userId };
  await expect(
    counter.onlineTrade.executeCommand(cashier, 'retail.topUp', trade, { billNo: 'RCT-RC-1' }),
  ).rejects.toThrow();
  // RC-1 matches through the number of its receipt, RCT-RC-1. RC-2 matches nothing, since the sale
  // from the setup has no bill number yet. That sale is found only by its request, even with an
  // empty bill number.
  expect([await isPending('RC-1'), await isPending('RC-2'), await isPending('', requestId)]).toEqual([
    true,
    false,
    true,
  ]);
});
