import { beforeEach, describe, expect, it, vi } from 'vitest';
import { Receipt, SalesExchange } from '../../database/index.ts';
import { SHOP, TENANT } from '../../database/testing/shop.ts';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { DuplicateBillNoError } from '../../documents/index.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';
import {
  assertMatchingCreatedBillNo,
  type CommandAttemptOptions,
  type CreatedDocument,
  executeCommandAttempt,
  markCommandAttemptCommittedByBillNo,
  reconcileRejectedCommandAttemptByBillNo,
  renumberCommandAttempt,
} from './index.ts';
import { buildCommandPayloadDigest } from './payload.ts';

const scope = { tenantId: TENANT, shopId: SHOP };
const receipt = { clientRequestId: 'form', amount: 12.5, partner: { id: 'a', note: '' } };

let database: ReturnType<typeof openTestDatabase>;
beforeEach(() => {
  database = openTestDatabase();
});

const book = vi.fn(async (billNo: string): Promise<CreatedDocument> => {
  await storeCurrentRows(database, Receipt, { bill_no: `RCT-${billNo}` });
  return { billNo };
});
type Execute = (billNo: string) => Promise<CreatedDocument>;
const submit = (input: object = receipt, execute: Execute = book, options: CommandAttemptOptions = {}) =>
  executeCommandAttempt(database, scope, 'createReceipt', input, execute, options);
const fails = vi.fn(async (): Promise<CreatedDocument> => Promise.reject(new Error('refused')));

describe('a form that is sent again', () => {
  beforeEach(() => {
    book.mockClear();
  });

  it('books nothing more, and says so when it was changed', async () => {
    const { billNo } = await submit();
    const spaced = { partner: { note: ' ', id: ' a ' }, clientRequestId: ' form ', amount: 12.5 };
    expect(await submit(spaced)).toEqual({ billNo, reused: true });
    await expect(submit({ ...receipt, amount: 100 })).rejects.toThrow(
      `刚才那笔收款单（¥12.5）（单号 ${billNo}）其实已经记好了。您现在改成了收款单（¥100），没有重复记账。`,
    );
    expect(book).toHaveBeenCalledOnce();
  });

  it('finds what was booked before the program was killed', async () => {
    const setLocal = vi.spyOn(database.storage, 'setLocal');
    const { billNo } = await submit(receipt, async (billNo) => {
      const created = await book(billNo);
      setLocal.mockImplementation(() => {
        throw new Error('killed');
      });
      return created;
    });
    setLocal.mockRestore();
    expect(await submit()).toEqual({ billNo, reused: true });
    expect(book).toHaveBeenCalledOnce();
  });

  it('joins the first one while that runs', async () => {
    const [first, second] = await Promise.all([submit(), submit({ ...receipt, amount: 1 })]);
    expect(second).toEqual({ ...first, reused: true });
    const other = { ...receipt, clientRequestId: 'other' };
    const failing = await Promise.allSettled([submit(other, fails), submit(other)]);
    expect(failing.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  });

  it('starts afresh after a refusal, but not while the server may still book it', async () => {
    await expect(submit(receipt, fails)).rejects.toThrow('refused');
    const isExternallyPending = async () => true;
    await expect(submit({ ...receipt, amount: 2 }, fails, { isExternallyPending })).rejects.toThrow(
      'refused',
    );
    const changed = { ...receipt, amount: 3 };
    await expect(submit(changed, book, { isExternallyPending })).rejects.toThrow('还没查到结果');
    await expect(submit({ ...receipt, amount: 2 })).resolves.not.toHaveProperty('reused');
  });

  it.each([
    ['another document has the number', new DuplicateBillNoError('RC-1'), false],
    ['the server refuses it', Object.assign(new Error('余额不足'), { status: 422 }), false],
    ['the server does not answer', new Error('no answer'), true],
  ])('is not booked by a document that gets its number meanwhile when %s', async (_, failure, isPending) => {
    const failsBehindAnother = async (billNo: string) => {
      await book(billNo);
      throw failure;
    };
    const options = { isExternallyPending: async () => isPending };
    await expect(submit(receipt, failsBehindAnother, options)).rejects.toThrow(failure.message);
    if (!isPending) await expect(submit()).resolves.not.toHaveProperty('reused');
  });

  it('can be changed when the program was killed before anything was booked', async () => {
    void submit(receipt, () => new Promise(() => undefined));
    const written = database.storage.all<{ key: string; value: string }>('select * from local_storage');
    database = openTestDatabase();
    for (const { key, value } of written) database.storage.setLocal(key, value);
    await expect(submit({ ...receipt, amount: 3 })).resolves.not.toHaveProperty('reused');
  });

  it('stops when its record can not be read', async () => {
    database.storage.setLocal(`cmd-attempt:${TENANT}:${SHOP}:createReceipt:form`, '{');
    await expect(submit()).rejects.toThrow('本地请求记录异常');
    await expect(submit({ clientRequestId: 'x'.repeat(101) })).rejects.toThrow('长度不能超过 100');
    expect(book).not.toHaveBeenCalled();
  });
});

it('without a request every submission is a command of its own', async () => {
  expect(await submit({ clientRequestId: ' ', billNo: ' R-1 ' })).toEqual({ billNo: 'R-1' });
  expect(await submit({})).toMatchObject({ billNo: expect.stringMatching(/^RC-/) });
  expect(database.storage.all('select * from local_storage where key like ?', ['cmd-attempt%'])).toEqual([]);
});

it('draws no number that a document has here', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const random = vi
    .spyOn(Math, 'random')
    .mockReturnValue(0.25)
    .mockReturnValueOnce(0.5)
    .mockReturnValueOnce(0.5);
  const [first, second] = [await submit({}), await submit({})];
  random.mockRestore();
  vi.useRealTimers();
  expect(second.billNo).not.toBe(first.billNo);
});

it('only a change of content makes another digest', () => {
  const digest = (input: object) => buildCommandPayloadDigest('createExpense', input);
  expect(digest({ b: [null, ' x '], a: -0, c: '', billNo: '1' })).toBe(
    'createExpense:{"a":0,"b":[null,"x"]}',
  );
  expect(digest({ items: [1, 2] })).not.toBe(digest({ items: [2, 1] }));
  expect(digest({ item: { billNo: '1' } })).not.toBe(digest({ item: {} }));
});

it('the cells of a matrix have no order, the lines of a sale have one', () => {
  const digest = (items: object[], sale: object = {}) =>
    buildCommandPayloadDigest('createSale', { customerId: 'a', cash: 1, items, ...sale });
  const cell = (skuBusinessId: string, colorName?: string) => ({
    skuBusinessId,
    quantity: 1,
    unitPrice: 2,
    ...(colorName && { registration: { colorName, sizeName: 'M' } }),
  });
  const matrix = (...allocations: object[]) => ({ productId: 'a', quantity: 0, unitPrice: 0, allocations });
  const piece = { productId: 'b', quantity: 1, unitPrice: 1 };
  const sold = digest([matrix(cell('s', '红'), cell('s', '蓝')), piece]);
  expect(digest([matrix(cell('s', '蓝'), cell('s', '红')), piece])).toBe(sold);
  expect(digest([matrix(cell('s', '蓝'), cell('s')), piece])).not.toBe(sold);
  expect(digest([piece, matrix(cell('s', '红'), cell('s', '蓝'))])).not.toBe(sold);
  expect(digest([], { ...piece, paymentMethod: 'cash', pointsUsed: 0 })).toBe(digest([piece]));
});

describe('the answer of the server', () => {
  const pending = { isExternallyPending: async () => true };
  const leavePending = async () => {
    await expect(
      executeCommandAttempt(database, scope, 'createSalesExchange', receipt, fails, pending),
    ).rejects.toThrow('refused');
  };
  const reference = { clientRequestId: 'form', action: 'createSalesExchange' } as const;

  it('commits an attempt once its document is here', async () => {
    await leavePending();
    const mark = () => markCommandAttemptCommittedByBillNo(database, scope, 'EX-9', reference);
    expect(await mark()).toBeUndefined();
    await storeCurrentRows(database, SalesExchange, { bill_no: 'EX-9' });
    expect(await mark()).toEqual({ requestId: 'form', action: 'createSalesExchange', billNo: 'EX-9' });
    expect(await reconcileRejectedCommandAttemptByBillNo(database, scope, 'EX-9')).toBe(false);

    renumberCommandAttempt(database, scope, 'EX-9', 'EX-10');
    const again = executeCommandAttempt(database, scope, 'createSalesExchange', receipt, fails);
    expect(await again).toEqual({ billNo: 'EX-10', reused: true });
  });

  it('forgets a refused attempt', async () => {
    await leavePending();
    const reject = (isPending: boolean) =>
      reconcileRejectedCommandAttemptByBillNo(database, scope, '', async () => isPending, reference);
    expect([await reject(true), await reject(false), await reject(false)]).toEqual([false, true, false]);
  });
});

it('a create keeps the number that it was given', () => {
  expect(assertMatchingCreatedBillNo('盘点单', 'C-1', { billNo: ' C-1 ' })).toBe('C-1');
  expect(assertMatchingCreatedBillNo('盘点单', 'C-1', {})).toBe('C-1');
  expect(() => assertMatchingCreatedBillNo('盘点单', 'C-1', { billNo: 'C-2' })).toThrow(
    '盘点单单号不一致（预期 C-1，实际 C-2），请核对原单',
  );
});
