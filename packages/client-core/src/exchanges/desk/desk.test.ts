import { beforeEach, describe, expect, it, vi } from 'vitest';
import { SalesExchange } from '../../database/index.ts';
import { CUSTOMER, TENANT } from '../../database/testing/shop.ts';
import { COUNTER_SCOPE } from '../../sales/testing/counter.ts';
import { confirmRetailSettlement } from '../../tenant-settings/index.ts';
import { TestExchangeCounter } from '../testing/exchange-counter.ts';
import {
  createSalesExchangeAdmin,
  type ExchangeDeskRuntime,
  listSalesExchangesPage,
  previewRefund,
  type SalesExchangeInput,
  voidSalesExchangeAdmin,
} from './index.ts';

const scope = { ...COUNTER_SCOPE, permissions: ['sales.return', 'sales.view', 'sales.final_payment'] };
let counter: TestExchangeCounter;
let runtime: ExchangeDeskRuntime;
let input: SalesExchangeInput;

beforeEach(async () => {
  counter = await TestExchangeCounter.open();
  runtime = { ...counter.counter.runtime, exchanges: counter.service };
  const shirt = await counter.counter.stock('A1', 5, 5);
  const hat = await counter.counter.catalogue.addProduct('B1', { specMode: 'multi', skus: ['红/M', '蓝/M'] });
  const skus = Object.values(counter.counter.catalogue.skus(hat));
  input = {
    customerId: CUSTOMER,
    returnItems: [{ productId: shirt.productBusinessId ?? '', quantity: 1, unitPrice: 20 }],
    exchangeItems: [
      {
        productId: hat,
        quantity: 0,
        unitPrice: 0,
        allocations: skus.map((sku) => ({ skuBusinessId: sku.business_id, quantity: 1, unitPrice: 35 })),
      },
    ],
    paidAmount: 30,
    remark: ' 换大一码 ',
    billNo: 'EX-1',
  };
});

const create = (changes: Partial<SalesExchangeInput> = {}, permissions = scope.permissions) =>
  createSalesExchangeAdmin(counter.database, { ...scope, permissions }, { ...input, ...changes }, runtime);
const list = (keyword = '', options = {}, permissions = scope.permissions) =>
  listSalesExchangesPage(counter.database, { ...scope, permissions }, keyword, options);
const synchronise = () => counter.database.storage.run("update sales_exchanges set _status = 'synced'");

it('an exchange is made, listed and voided', async () => {
  await expect(create()).resolves.toEqual({ billNo: 'EX-1' });
  const [waiting] = (await list()).items;
  expect(waiting).toMatchObject({
    netAmount: 50,
    totalQuantity: 3,
    paidAmount: 30,
    unpaidAmount: 20,
    remark: '换大一码',
    synced: false,
    canVoid: false,
    returnLines: [{ productCode: 'A1', quantity: 1, unitPrice: 20, amount: 20 }],
    exchangeLines: [
      { productCode: 'B1', colorName: '红', quantity: 1 },
      { productCode: 'B1', colorName: '蓝', quantity: 1 },
    ],
  });
  expect(waiting).not.toHaveProperty('settlementTarget');
  const voidIt = (billNo = 'EX-1') => voidSalesExchangeAdmin(counter.database, scope, billNo, runtime);
  await expect(voidIt()).rejects.toThrow('未同步退换货单请先补传后再作废');

  synchronise();
  const [synced] = (await list('b1')).items;
  expect(synced).toMatchObject({ canVoid: true, settlementTarget: { billNo: 'EX-1', expectedUnpaid: 20 } });
  await voidIt();
  expect(counter.rows(SalesExchange).at(-1)).toMatchObject({ cancelled_reason: '桌面端作废' });
  await expect(voidIt()).rejects.toThrow('该退换货单已作废');
  await expect(voidIt('EX-2')).rejects.toThrow('本门店未找到该退换货单');
  expect(await list('', { hideVoided: true })).toEqual({ items: [], hasMore: false, nextOffset: 0 });
  expect((await list()).items).toMatchObject([{ cancelled: true, canVoid: false, exchangeLines: [{}, {}] }]);
});

it('the list stays empty for who may not see sales', async () => {
  await create();
  expect(await list('', { offset: 50 }, ['sales.return'])).toEqual({
    items: [],
    hasMore: false,
    nextOffset: 50,
  });
});

describe('an exchange is refused', () => {
  it.each<[string, Partial<SalesExchangeInput>]>([
    ['请至少添加一个退回商品', { returnItems: [] }],
    ['请选择有效客户', { customerId: 'gone' }],
    ['实收金额不能大于应补金额', { paidAmount: 51 }],
  ])('with %s', async (message, changes) => {
    await expect(create(changes)).rejects.toThrow(message);
    expect(counter.rows(SalesExchange)).toEqual([]);
  });

  it('for goods by weight, and without the right to it', async () => {
    const productId = await counter.counter.catalogue.addProduct('茶', { measureUnit: 'kg' });
    await expect(create({ returnItems: [{ productId, quantity: 1, unitPrice: 1 }] })).rejects.toThrow(
      '暂不支持连续计量商品退换货',
    );
    await expect(create({}, ['sales.create'])).rejects.toThrow('当前账号无权开具销售退换货单');
  });
});

it('a cashier who may not see what a customer owes learns what is left to pay out', async () => {
  const shirt = await counter.counter.stock('C1', 5, 5);
  await counter.sell([{ ...shirt, unitPrice: 69.5 }], { paidAmount: 0 });
  const cashier = { ...scope, permissions: ['sales.return'] };
  const preview = () => previewRefund(counter.database, cashier, CUSTOMER, -209);
  expect(preview()).toMatchObject({ paidAmount: -139.5 });
  confirmRetailSettlement(counter.database, TENANT, { enabled: true });
  expect(preview()).toMatchObject({ ok: false, message: expect.stringContaining('客户还有欠款') });
});

it('the server gives an exchange of its own its number', async () => {
  confirmRetailSettlement(counter.database, TENANT, { enabled: true });
  const exchange = vi.spyOn(counter.service, 'create').mockResolvedValue({ billNo: 'EX-9' } as SalesExchange);
  await expect(create({ billNo: undefined, paidAmount: 50 })).resolves.toEqual({ billNo: 'EX-9' });
  expect(exchange.mock.calls[0]?.[0]).toMatchObject({ billNo: 'ONLINE-PENDING' });
  await expect(create({ paidAmount: 49 })).rejects.toThrow('散户退换货必须当场结清');
});
