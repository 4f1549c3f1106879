import { createServer, type Server } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { readEscPos } from '../../../packages/client-core/src/printing/testing/paper.ts';
import { Desk } from '../../local-server/src/testing/desk.ts';
import type { Till } from '../../local-server/src/testing/till.ts';
import { createHome, type RunningApplication, removeHome, startApplication } from './application.ts';
import { BusinessServer } from './business-server.ts';
import { User } from './user.ts';

// Other tests may keep the machine busy.
vi.setConfig({ testTimeout: 30_000, hookTimeout: 90_000 });

const OWNER = '13800000001';
const CLERK = '13800000002';
/** On file since the first day. The latest goods of the demo business come and go with the hour. */
const SHIRT = '春1001打底衫';
/** Where receipt printers listen; other tests have printers of their own on the first loopback address. */
const PRINTER_PORT = 9100;
const PRINTER_HOST = '127.0.0.2';

describe.runIf(process.platform === 'linux')('a cashier at the counter', () => {
  const home = createHome();
  const tickets: Buffer[] = [];
  let server: BusinessServer;
  let printer: Server;
  let application: RunningApplication;
  let page: Page;
  let user: User;
  let otherTill: Till;
  let soldShirts: string;

  beforeAll(async () => {
    printer = createServer((socket) => {
      const parts: Buffer[] = [];
      socket.on('data', (part) => parts.push(part)).on('end', () => tickets.push(Buffer.concat(parts)));
    }).listen(PRINTER_PORT, PRINTER_HOST);
    server = await BusinessServer.start(join(home, 'lanpu', 'local-server'));
    application = await startApplication(home, '--server', server.address);
    page = application.page;
    user = new User(page);
    await user.signIn(OWNER, server);
    otherTill = await server.signInElsewhere(CLERK);
    await user.ask('saveDevicePreferences', {
      printer: {
        transport: 'tcp_escpos',
        networkHost: PRINTER_HOST,
        printerName: '',
        paperWidthMm: 80,
        silentPrint: true,
      },
      scanner: { mode: 'keyboard_wedge', suffixKey: 'Enter', prefix: '' },
    });
    await user.openCounter();
  });
  afterAll(async () => {
    application.process.kill();
    printer.close();
    await server.close();
    removeHome(home);
  });

  const stockOfShirt = async () => {
    const { products } = await user.ask('searchProducts', SHIRT);
    return products[0]?.totalStock ?? 0;
  };
  const lastBillNo = async () => (await user.ask('readTill')).attempt?.billNo ?? '';
  /** What another till is told of a bill, the newest version of it. */
  const seenElsewhere = async (billNo: string) => {
    const { rows } = await otherTill.pull();
    return rows.sales_orders?.find((row) => row.billNo === billNo && row.isLatest === true);
  };

  it('sells colours and sizes by keyboard alone, and the ticket comes out', async () => {
    const stock = await stockOfShirt();
    await page.keyboard.type(SHIRT);
    await page.keyboard.press('Enter');
    await expect.poll(() => focusedLabel()).toContain('数量');
    await page.keyboard.type('2');
    await page.keyboard.press('ArrowDown');
    await page.keyboard.type('3');
    await page.getByText('1 款 · 5 件').waitFor();
    await page.keyboard.press('Control+Enter');
    await page.keyboard.press('Control+Enter');
    await page.getByText('销售开单已记账并保存').waitFor();
    // The next scan belongs to the next bill.
    await expect.poll(() => focusedLabel()).toBe('扫码或搜索商品');
    await page.getByRole('button', { name: '打印小票' }).click();
    await expect.poll(() => tickets.length, { timeout: 10_000 }).toBe(1);

    const { lines, width, cuts } = readEscPos(tickets[0] ?? Buffer.alloc(0), 48);
    const ticket = lines.join('\n');
    soldShirts = /单号: (\S+)/.exec(ticket)?.[1] ?? '';
    expect({ width, cuts }).toEqual({ width: 48, cuts: 1 });
    expect(ticket).toMatch(/合计: +5 +￥350/);
    expect(await stockOfShirt()).toBe(stock - 5);
    expect(await user.ask('lookup', soldShirts)).toMatchObject({
      paid: 350,
      settled: 350,
      returnQuantity: 5,
    });
  });

  it('shows the sale to another till within a moment', async () => {
    await expect.poll(() => seenElsewhere(soldShirts), { timeout: 5000 }).toMatchObject({ finalAmount: 350 });
  });

  it('takes the goods back and voids a bill, each leaving stock and money right', async () => {
    const stock = await stockOfShirt();
    await user.ask('returnSale', soldShirts, 5, 5);
    expect(await stockOfShirt()).toBe(stock + 5);
    expect(await user.ask('lookup', soldShirts)).toMatchObject({ returnQuantity: 0 });

    await page.keyboard.press('Escape');
    await user.scan('冬1036编织腰带');
    await user.checkOut();
    const billNo = await lastBillNo();
    await user.ask('voidSale', billNo);
    expect(await user.ask('lookup', billNo)).toMatchObject({ cancelled: true });
    await expect
      .poll(() => seenElsewhere(billNo), { timeout: 5000 })
      .toMatchObject({ eventType: 'cancelled' });
  });

  it('sells what another till has registered too, though its bill is older', async () => {
    server.failWith(503, '/sync/push');
    await user.ask('saveProduct', { code: 'W900', specMode: 'single', retailPrice: 88 });
    await user.scan('W900');
    await server.leave();
    server.failWith(undefined);
    const owner = await server.signInElsewhere(OWNER);
    const { goods, changes } = new Desk(owner).product('W900');
    await owner.push(changes);
    await server.comeBack();
    await page.getByText('W900：其他设备已先建档').waitFor();
    await user.checkOut();
    const { attempt } = await user.ask('readTill');
    expect(attempt?.input.items).toMatchObject([{ productId: goods.productId, unitPrice: 88 }]);
  });

  it('finds the drawer open for cash', async () => {
    const printed = tickets.length;
    await user.scan('冬1036编织腰带');
    await page.getByText('现金', { exact: true }).click();
    await user.checkOut();
    await expect.poll(() => tickets.slice(printed).map(String)).toEqual(['\x1bp\x002\ufffd']);
  });

  const focusedLabel = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? '');
});
