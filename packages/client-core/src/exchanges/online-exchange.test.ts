import { describe, expect, it, vi } from 'vitest';
import { SalesExchange } from '../database/index.ts';
import { SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { confirmRetailSettlement } from '../tenant-settings/index.ts';
import type { SalesExchangeCreateParams } from './create-input.ts';
import { TestExchangeCounter } from './testing/exchange-counter.ts';

const result = {
  exchangeId: 'exchange',
  billNo: 'EX-9',
  netAmount: -30,
  paidAmount: -30,
  pointsRefunded: 0,
  pointsClawedBack: 0,
  pointsEarned: 0,
  status: 'confirmed',
  printSnapshot: {
    billDate: '2026-01-01T04:00:00.000Z',
    customerName: '张三',
    paymentMethod: 'cash',
    returnAmount: 30,
    outAmount: 0,
    discount: 0,
  },
};

const unanswered = () => Promise.reject(new Error('网络已断开'));

describe('an exchange goes', () => {
  it.each<
    [
      string,
      'local' | 'online',
      { retail: boolean; everRetail?: boolean; paid?: number },
      Partial<SalesExchangeCreateParams>,
    ]
  >([
    ['of a wholesaler', 'local', { retail: false }, {}],
    ['under retail settlement', 'online', { retail: true }, {}],
    ['to or from stored value', 'online', { retail: false }, { paymentMethod: 'balance' }],
    [
      'that refunds a sale from the time of retail',
      'online',
      { retail: false, everRetail: true, paid: 30 },
      {},
    ],
    [
      'that refunds a sale on credit from that time',
      'local',
      { retail: false, everRetail: true, paid: 0 },
      {},
    ],
    [
      'of that time that refunds nothing',
      'local',
      { retail: false, everRetail: true, paid: 30 },
      { netAmount: 0 },
    ],
  ])('%s: %s', async (_, channel, { retail, everRetail = false, paid = 30 }, exchange) => {
    const desk = await TestExchangeCounter.open();
    const shirt = { ...(await desk.counter.stock('A1', 1, 1)), unitPrice: 30 };
    const originalOrderId = await desk.sell([shirt], { paidAmount: paid });
    confirmRetailSettlement(desk.database, TENANT, { enabled: retail, everEnabled: everRetail });
    const params = desk.exchangeOf([shirt], [], { originalOrderId, ...exchange });
    expect(desk.service.resolveCreateExchangeRouting(params).route.channel).toBe(channel);
  });

  it.each([
    [{ originalOrderId: 'gone' }, 'originalOrderId gone does not exist', '本门店找不到退货原单'],
    [
      { shopId: 'b0000000-0000-4000-8000-000000000002' },
      'originalOrder tenantId or shopId does not match',
      '本门店找不到退货原单',
    ],
    [{ customerId: 'b0000000-0000-4000-8000-000000000002' }, 'customerId 不属于退货原单', '原单是其他客户的'],
  ])('nowhere when its sale is not the one that it should be: %o', async (exchange, message, told) => {
    const desk = await TestExchangeCounter.open();
    const shirt = { ...(await desk.counter.stock('A1', 1, 1)), unitPrice: 30 };
    const originalOrderId = await desk.sell([shirt]);
    const params = desk.exchangeOf([shirt], [], { originalOrderId, ...exchange });
    expect(() => desk.service.resolveCreateExchangeRouting(params)).toThrow(
      expect.objectContaining({
        message: expect.stringContaining(message),
        userMessage: expect.stringContaining(told),
      }),
    );
  });
});

describe('an exchange that the server books', () => {
  const openRetailDesk = async (execute: () => Promise<unknown>, synchronise?: () => Promise<void>) => {
    const desk = await TestExchangeCounter.open({ execute, ...(synchronise && { synchronise }) });
    const shirt = { ...(await desk.counter.stock('A1', 3, 3)), unitPrice: 30 };
    const originalOrderId = await desk.sell([{ ...shirt, quantity: 3 }], { billNo: 'SO-1', paidAmount: 90 });
    confirmRetailSettlement(desk.database, TENANT, { enabled: true });
    const refund = (clientRequestId?: string) =>
      desk.exchange([shirt], [], { originalOrderId, paidAmount: -30, clientRequestId });
    return { desk, refund, shirt, originalOrderId };
  };

  it('refunds by other means only what was paid by them', async () => {
    const execute = vi.fn(async () => result);
    const { desk, shirt, originalOrderId } = await openRetailDesk(execute);
    const other = { paymentMethod: 'other', paidAmount: -30 };
    await expect(desk.exchange([shirt], [], other)).rejects.toMatchObject({
      message: '零售与V2退换货仅支持现金、微信、支付宝或储值',
      userMessage: '这笔退换货仅支持现金、微信、支付宝或储值',
    });
    await desk.exchange([shirt], [], { ...other, originalOrderId });
    expect(execute).toHaveBeenCalledOnce();
  });

  it('is sent with its SKUs, and not written here', async () => {
    const execute = vi.fn(async () => result);
    const { desk, refund, shirt, originalOrderId } = await openRetailDesk(execute);
    await expect(refund()).resolves.toMatchObject({
      id: 'exchange',
      billNo: 'EX-9',
      billDate: new Date('2026-01-01T04:00:00.000Z'),
      returnTotalAmount: 30,
    });
    expect(execute.mock.calls).toMatchObject([
      [
        'retail.createExchange',
        {
          originalOrderId,
          discount: 0,
          paidAmount: -30,
          paymentMethod: 'cash',
          returnItems: [{ skuBusinessId: shirt.skuBusinessId, quantity: 1 }],
          outItems: [],
        },
        { shopId: SHOP },
      ],
    ]);
    expect(desk.rows(SalesExchange)).toEqual([]);
  });

  it('waits until the server knows its new goods', async () => {
    const synchronise = vi.fn(async () => undefined);
    const execute = vi.fn(async () => {
      expect(synchronise).toHaveBeenCalledOnce();
      return result;
    });
    const { refund } = await openRetailDesk(execute, synchronise);
    await refund();
    expect(execute).toHaveBeenCalledOnce();
  });

  it('keeps its sale from being refunded twice while the outcome is open', async () => {
    const execute = vi.fn<() => Promise<unknown>>(unanswered);
    const { desk, refund } = await openRetailDesk(execute);
    const requestId = 'a0000000-0000-4000-8000-0000000000aa';
    await expect(refund(requestId)).rejects.toThrow('本单待确认');

    const stillOpen = '单据 SO-1 尚有未确认的在线交易';
    await expect(refund()).rejects.toThrow(stillOpen);
    await expect(refund('a0000000-0000-4000-8000-0000000000bb')).rejects.toThrow(stillOpen);
    const sale = { tenantId: TENANT, billNo: 'SO-1', cancelledBy: SELLER, permissions: ['*'] };
    await expect(desk.counter.service.cancel(sale)).rejects.toThrow(stillOpen);
    expect(execute).toHaveBeenCalledTimes(1);

    execute.mockResolvedValue(result);
    await expect(refund(requestId)).resolves.toMatchObject({ billNo: 'EX-9' });
    await expect(refund()).resolves.toMatchObject({ billNo: 'EX-9' });
  });

  it('is voided by the server too if stored value has moved', async () => {
    const execute = vi.fn(async () => ({ operationId: 'void' }));
    const desk = await TestExchangeCounter.open({ execute });
    const shirt = { ...(await desk.counter.stock('A1', 3, 3)), unitPrice: 30 };
    await desk.exchange([shirt], [], { paidAmount: -30 });
    desk.database.storage.run("update sales_exchanges set payment_method = 'balance'");
    await expect(desk.cancel()).resolves.toMatchObject({
      billNo: 'EX-1',
      sequence: 2,
      eventId: 'void',
      status: 'cancelled',
      syncStatus: 'synced',
    });
    expect(desk.rows(SalesExchange)).toMatchObject([{ status: 'confirmed' }]);
  });
});
