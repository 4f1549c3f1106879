import {
  type CatalogAction,
  presentArguments,
  type SessionSnapshot,
  type TillState,
} from '@marwinto/shared/bridge';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { z } from 'zod';
import { type CatalogReader, WorkerEndedError } from '../catalog-host/index.ts';
import { CatalogRuns } from '../catalog-scope/index.ts';
import { loginData, OTHER_SHOP, offline, openSession } from '../session/testing/signed-in.ts';
import { createShellServices } from './account.ts';
import { CatalogClient } from './catalog-client.ts';
import { createDispatcher } from './dispatcher.ts';
import type { TicketPrinters } from './printing.ts';
import { SessionNews } from './session-news.ts';

const SHOP = loginData.user.shopId;
const SALE = {
  requestId: 'b0000000-0000-4000-8000-000000000001',
  customerId: 'c',
  cash: 60,
  items: [{ productId: 'p', quantity: 2, unitPrice: 30 }],
};

/** The shell's bridge with a signed-in cashier, a server that answers, and a worker that answers as it is told. */
function openBridge(answer: (action: CatalogAction) => unknown = () => undefined, isReachable = true) {
  const signedIn = openSession();
  const { session } = signedIn;
  const runs = new CatalogRuns(session, () => true);
  const actions: CatalogAction[] = [];
  const readCatalog = vi.fn<(...request: Parameters<CatalogReader>) => ReturnType<CatalogReader>>(
    async (_directory, _scope, action) => {
      actions.push(action);
      return { answer: await answer(action) };
    },
  );
  const scheduleSync = vi.fn();
  const onTill = vi.fn();
  const catalog = new CatalogClient({
    session,
    runs,
    readCatalog,
    directory: '/nowhere',
    onWritten: scheduleSync,
    onTill,
  });
  const onSessionChange = vi.fn();
  const saveFile = vi.fn(async () => true);
  const openDrawer = vi.fn();
  const printers: Partial<TicketPrinters> = {
    openDrawer,
    readSystemPrinterCatalog: async () => ({ systemPrinters: [], systemPrinterDetails: [] }),
    buildDesktopPrintContext: () => ({ shopName: '一号店', paperWidthMm: 80 }),
  };
  const services = createShellServices({
    session,
    runs,
    catalog,
    directory: '/nowhere',
    deviceId: 'till',
    window: { copyText: async () => undefined, saveFile },
    getReachable: () => isReachable,
    canStoreCredentials: () => false,
    scheduleSync,
    onSessionChange,
    printers: printers as TicketPrinters,
  });
  const ask = createDispatcher(services, catalog);
  const heard = { scheduleSync, onTill, onSessionChange, saveFile, openDrawer };
  return { ...signedIn, ...heard, ask, catalog, actions, readCatalog };
}

it.each([
  [false, 1],
  [true, 0],
])('a till whose news are there: %s, is followed by %i synchronisations', async (isFresh, count) => {
  const { ask, scheduleSync } = openBridge(() => ({ isFresh }));
  expect(await ask('readTill')).toEqual({ isFresh });
  expect(scheduleSync).toHaveBeenCalledTimes(count);
});

describe('a request of the page', () => {
  it.each([
    ['voidSale', 1],
    ['lookup', 0],
  ])('%s that was cut off says what to do, and is followed by %i synchronisations', async (name, count) => {
    const { ask, scheduleSync } = openBridge(() => Promise.reject(new WorkerEndedError(true)));
    await expect(ask(name, 'XS1')).rejects.toThrow('请先核对这一步是否已经完成');
    expect(scheduleSync).toHaveBeenCalledTimes(count);
  });

  it.each([
    ['voidSale', [' XS1 '], 'voidSale', ['XS1']],
    ['returnSale', ['XS1', null, null], 'returnSale', ['XS1']],
    ['returnSale', ['XS1', 2, 3], 'returnSale', ['XS1', 2, 3]],
    ['quote', ['c', 'p', null], 'quote', ['c', 'p']],
    [
      'listPurchaseOrders',
      ['布', { offset: 50, startDay: '' }],
      'listPurchaseOrders',
      ['布', { offset: 50 }],
    ],
    ['listInventoryChecks', ['', {}], 'listInventoryChecks', ['']],
    ['searchProducts', ['布', { kind: 'submit', limit: 50 }], 'searchProducts', ['布', { limit: 50 }]],
    [
      'savePartner',
      [{ partnerType: 'customer', id: 'c', name: '王', phone: null }],
      'savePartner',
      [{ partnerType: 'customer', id: 'c', name: '王', phone: null }],
    ],
    ['voidForReopen', ['purchaseOrder', 'PO1'], 'voidPurchaseOrder', ['PO1', true]],
    [
      'deleteProductWithZeroing',
      ['p'],
      'zeroAndDeleteProduct',
      [
        'p',
        {
          permissionsByShop: { [SHOP]: ['sales.create'], [OTHER_SHOP.id]: ['sales.create'] },
          shopNameById: { [SHOP]: '一号店', [OTHER_SHOP.id]: '二号店' },
        },
      ],
    ],
    [
      'documentTicket',
      ['salesOrder', 'XS1'],
      'renderDocumentTicket',
      ['salesOrder', 'XS1', { shopName: '一号店', paperWidthMm: 80, showCustomerPhone: false }],
    ],
  ])('%s of %j becomes %s of %j in the worker', async (operation, given, name, args) => {
    const { ask, actions } = openBridge();
    await ask(operation, ...given);
    expect(actions).toMatchObject([{ name }]);
    // Compared after a round through JSON, as the arguments travel.
    expect(presentArguments(JSON.parse(JSON.stringify(actions[0]?.args)))).toEqual(args);
  });

  const line = { productId: 'p', quantity: 1, unitPrice: 2 };
  const exchange = { customerId: 'c', returnItems: [line] };
  const id = 'a0000000-0000-4000-8000-000000000001';
  const preorder = (count: number, remark = '') => ({
    body: {
      requestId: id,
      customerId: id,
      remark,
      items: Array.from({ length: count }, (_, index) => ({
        productBusinessId: 'p',
        skuBusinessId: `${index}`,
        productCode: 'A100',
        quantity: 1,
        specMode: 'multi',
        colorName: '红',
        sizeName: `${index}`,
      })),
    },
  });
  it.each([
    ['sendCode', ['12800138000'], '无效操作'],
    ['login', ['13800138000', '123456'], '无效操作'],
    ['login', ['13800138000', '1234'], '系统凭据存储不可用'],
    ['constructor', [], '无效操作'],
    ['lookup', [' '], '销售单号无效'],
    ['lookup', ['1'.repeat(101)], '销售单号无效'],
    ['previewReturn', ['XS1', 1.00005], '可退数量无效，请重新核对'],
    ['returnSale', ['XS1', 1, 0], '可退数量无效，请重新核对'],
    ['returnSale', ['XS1', 1], '可退数量无效，请重新核对'],
    ['previewExchange', ['XS1', { quantity: 1, productId: '' }], '换出商品无效'],
    ['collect', ['XS1', { amount: 10.005, expectedUnpaid: 20 }], '收款金额无效'],
    ['voidReceipt', ['XS1', ' '], '收款单号无效'],
    ['createSalesExchange', [{ ...exchange, clientRequestId: ' ' }], 'clientRequestId 参数无效'],
    ['createSalesExchange', [{ ...exchange, requestId: 'r' }], 'clientRequestId 参数无效'],
    ['listPurchaseOrders', ['布'.repeat(101)], '进货单搜索内容无效'],
    ['listPurchaseOrders', ['', []], '单据列表分页参数无效'],
    ['listPurchaseOrders', ['', { exactBillNo: ' ' }], '单据编号无效'],
    ['listPurchaseOrders', ['', { offset: -1 }], '单据列表偏移参数无效'],
    ['listPurchaseOrders', ['', { limit: 201 }], '单据列表每页条数无效'],
    ['listPurchaseOrders', ['', { startDay: '2026/1/1' }], '单据开始日期无效'],
    ['listPurchaseOrders', ['', { endDay: 5 }], '单据结束日期无效'],
    ['listPurchaseOrders', ['', { hideVoided: 'yes' }], '单据过滤作废参数无效'],
    [
      'createDocumentTicketShareLink',
      [{ table: 'sales_exchanges', billNo: 'EX1' }],
      '目前只能分享销售单的电子小票',
    ],
    ['submit', [{ ...SALE, cash: 61 }], '实收金额不能大于应收金额'],
    ['next', ['b'], '成交请求号无效'],
    ['confirmPreorderSale', [SALE, ' '], '预订单结账参数无效'],
    ['savePreorder', [preorder(201)], '一张预订单最多 200 个颜色尺码，请分开保存'],
    ['savePreorder', [preorder(1, '急'.repeat(501))], '备注最多 500 个字，请缩短'],
  ])('%s of %j is refused before anybody works on it', async (operation, args, message) => {
    const { ask, actions } = openBridge();
    await expect(ask(operation, ...args)).rejects.toThrow(new Error(message));
    expect(actions).toEqual([]);
  });

  it.each([
    ['getPreorderDetail', '查看预订单需要联网'],
    ['cancelPreorder', '取消预订单需要联网'],
    ['printPreorder', '打印配货单需要联网'],
  ])('%s without the server says what needs it', async (operation, message) => {
    const { ask, server } = openBridge();
    Object.assign(server, { 'preorder.get': offline, 'preorder.cancel': offline });
    await expect(ask(operation, SALE.requestId)).rejects.toThrow(new Error(message));
  });

  it('fails with the sentence for the user', async () => {
    const failures = [
      Object.assign(new Error('UNIQUE constraint failed'), { userMessage: '该款号已存在' }),
      z.string('两个规格名称不能相同').safeParse(1).error,
    ];
    const { ask } = openBridge(() => {
      throw failures.shift();
    });
    await expect(ask('catalog', '')).rejects.toThrow(new Error('该款号已存在'));
    await expect(ask('catalog', '')).rejects.toThrow(new Error('两个规格名称不能相同'));
  });
});

describe('a run', () => {
  it('can be given up only when it writes nothing', async () => {
    const { ask, session, readCatalog } = openBridge(() => new Promise(() => undefined));
    const requests = [
      ask('searchProducts', ''),
      ask('batchProducts', { ids: ['p'], operation: 'inactive' }),
      ask('submit', SALE),
    ];
    await vi.waitFor(() => expect(readCatalog).toHaveBeenCalledTimes(3));
    await session.switchShop(OTHER_SHOP.id);
    expect(readCatalog.mock.calls.map(([, , , , signal]) => signal?.aborted)).toEqual([
      true,
      undefined,
      undefined,
    ]);
    expect(requests).toHaveLength(3);
  });

  it('needs the server to take a sale back, not to look it up', async () => {
    const { ask, server, actions } = openBridge();
    server.bootstrap = offline;
    await ask('lookup', 'XS1');
    await expect(ask('voidSale', 'XS1')).rejects.toThrow('此操作需要联网，单据已保存在本机');
    expect(actions).toMatchObject([{ name: 'lookup' }]);
  });

  it('is not kept waiting by a synchronisation without a server', async () => {
    const { catalog, server, actions } = openBridge();
    server.bootstrap = offline;
    await expect(catalog.run('sync', [])).rejects.toThrow('此操作需要联网');
    expect(actions).toEqual([]);
  });

  it('synchronises after a sale, whatever came of it, and ends the wait for the first data', async () => {
    const { ask, session, scheduleSync } = openBridge((action) => {
      if (action.name === 'submit') throw new Error('库存不足');
      return { isFresh: true };
    });
    await expect(ask('submit', SALE)).rejects.toThrow('库存不足');
    expect(scheduleSync).toHaveBeenCalledOnce();
    expect(session.snapshot()?.pending).toBe(true);
    await ask('readTill');
    expect(session.snapshot()?.pending).toBe(false);
  });

  it('that writes tells first how the till stands, and is followed by a synchronisation', async () => {
    const { ask, readCatalog, scheduleSync, onTill } = openBridge();
    const till = { pendingMasterData: 1 } as TillState;
    readCatalog.mockResolvedValueOnce({ answer: { id: 'c' }, till });
    const saved = ask('savePartner', { partnerType: 'customer', name: '王芳' }).then((answer) => {
      expect(onTill.mock.calls).toEqual([[till]]);
      return answer;
    });
    expect(await saved).toEqual({ id: 'c' });
    expect(scheduleSync).toHaveBeenCalledOnce();
    await ask('acknowledgeSyncNotices', { ids: ['n'] });
    expect(scheduleSync).toHaveBeenCalledOnce();
  });

  it('opens the drawer for cash that was booked, and for no other money', async () => {
    const { ask, readCatalog, openDrawer } = openBridge();
    await ask('submit', { ...SALE, paymentMethod: 'wechat' });
    await ask('submit', { ...SALE, cash: 0 });
    readCatalog.mockRejectedValueOnce(new Error('库存不足'));
    await expect(ask('submit', SALE)).rejects.toThrow('库存不足');
    const exchange = { customerId: 'chen', returnItems: [], clientRequestId: 'exchange' };
    await ask('createSalesExchange', { ...exchange, paidAmount: 0 });
    expect(openDrawer).not.toHaveBeenCalled();
    await ask('submit', SALE);
    await ask('createSalesExchange', { ...exchange, paidAmount: -20 });
    expect(openDrawer).toHaveBeenCalledTimes(2);
  });

  it('leaves what a failed migration has to say for the user to save', async () => {
    const { ask, saveFile } = openBridge(() => {
      throw Object.assign(new Error('升级失败'), { migrationDiagnostic: { from: 22 } });
    });
    await expect(ask('catalog', '')).rejects.toThrow('升级失败');
    expect(await ask('exportMigrationDiagnostic')).toBe(true);
    expect(saveFile).toHaveBeenCalledWith('migration-diagnostic.json', expect.stringContaining('"from": 22'));
  });
});

const COUNT = {
  items: [{ productBusinessId: 'p', actualQuantity: 3, bookQuantity: 5 }],
  clientRequestId: 'b0000000-0000-4000-8000-000000000002',
};

it.each([
  ['assertNoPendingChanges', [], 10_000],
  ['createInventoryCheck', [COUNT], 2000],
  ['voidInventoryCheck', ['IC1'], 2000],
] as const)('%s waits for the upload, but not for ever', async (name, args, limit) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { ask, actions, readCatalog } = openBridge();
  readCatalog.mockImplementation(async (_directory, _scope, action, sync) => {
    actions.push(action);
    if (action.name === 'upload')
      return { answer: await sync.pull?.({ lastPulledAt: 1, schemaVersion: 27 }) };
    throw new Error('还有 2 张单据未上传');
  });
  const asked = ask(name, ...args);
  const answer = expect(asked).rejects.toThrow('还有 2 张单据未上传');
  await vi.advanceTimersByTimeAsync(limit);
  await answer;
  expect(actions).toMatchObject([{ name: 'upload' }, { name }]);
});

it('a count learns first what other tills have sold, if the server says so', async () => {
  const { ask, actions } = openBridge((action) => {
    if (action.name === 'upload') throw new Error('服务器开小差');
    return { billNo: 'IC1' };
  });
  expect(await ask('createInventoryCheck', COUNT)).toEqual({ billNo: 'IC1' });
  expect(actions).toMatchObject([{ name: 'upload' }, { name: 'createInventoryCheck', args: [COUNT] }]);
});

it('settings wait a second at most for a server that is known to be away', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { ask, server } = openBridge(undefined, false);
  server['settings.get'] = () => new Promise(() => undefined);
  const asked = ask('readSettings');
  await vi.advanceTimersByTimeAsync(1000);
  expect(await asked).toMatchObject({ business: { online: false } });
});

it.each([
  ['', []],
  [' in place of another sale', [{ name: 'carryOverMoney', args: ['SO0', 'SO1'] }]],
])('a preorder that was sold%s is answered as sold before its rows are fetched', async (_, noted) => {
  const { ask, session, actions, scheduleSync } = openBridge((action) => {
    if (action.name === 'carryOverMoney') throw new Error('数据库忙');
    return { customerId: 'c' };
  });
  vi.spyOn(session, 'confirmPreorderCheckout').mockImplementation(async (_key, prepare) => {
    expect(await prepare()).toEqual({ customerId: 'c', seenRevision: 'v2' });
    scheduleSync.mockClear();
    return { billNo: 'SO1' } as never;
  });
  const sale = { ...SALE, ...(noted.length > 0 && { replacesBillNo: 'SO0' }) };
  expect(await ask('confirmPreorderSale', sale, ' r1 ', 'v2')).toEqual({ billNo: 'SO1' });
  expect(actions).toEqual([{ name: 'preparePreorderCheckout', args: [sale, 'r1'] }, ...noted]);
  expect(scheduleSync).toHaveBeenCalled();
});

it('a cashier who sells a preorder waits five seconds at most, with what follows', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { ask, session } = openBridge(
    ({ name }) => name === 'carryOverMoney' && new Promise(() => undefined),
  );
  vi.spyOn(session, 'confirmPreorderCheckout').mockImplementation(async () => {
    await new Promise((resolve) => setTimeout(resolve, 4000));
    return { billNo: 'SO1' } as never;
  });
  const sold = vi.fn();
  void ask('confirmPreorderSale', { ...SALE, replacesBillNo: 'SO0' }, 'r1').then(sold);
  await vi.advanceTimersByTimeAsync(5000);
  expect(sold).toHaveBeenCalledWith({ billNo: 'SO1' });
});

it('the page hears of a change of its account that it did not make itself', () => {
  let snapshot = { shopId: 's1' } as SessionSnapshot | null;
  const tell = vi.fn();
  const news = new SessionNews(() => snapshot, tell);
  news.announce();
  snapshot = { shopId: 's2' } as SessionSnapshot;
  news.acknowledge();
  news.announce();
  expect(tell).not.toHaveBeenCalled();
  snapshot = null;
  news.announce();
  news.announce();
  expect(tell.mock.calls).toEqual([[null]]);
});
