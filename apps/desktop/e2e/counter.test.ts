/*
 * Plays a cashier at the real counter, with a receipt printer that records what it gets and a
 * second till that shows what has reached the server. All cases share one business and run in
 * order: the first sells shirts and keeps the bill number from the ticket, the second looks for
 * that bill at the other till, and the third takes its goods back. Stock is compared with a figure
 * read just before, so earlier sales don't matter.
 */
import { readEscPos } from '@marwinto/client-core/printing/testing';
import { Desk, type Till } from '@marwinto/local-server/testing';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { CLERK, type OpenBusiness, OWNER, openBusiness } from './open-business.ts';
import { ReceiptPrinter } from './receipt-printer.ts';
import type { User } from './user.ts';

/** A shirt that is on file since the first day. The latest goods of the demo business change with the hour. */
const SHIRT = '春1001打底衫';

describe.runIf(process.platform === 'linux')('a cashier at the counter', () => {
  let business: OpenBusiness;
  let printer: ReceiptPrinter;
  let page: Page;
  let user: User;
  let otherTill: Till;
  let soldShirts: string;

  beforeAll(async () => {
    // The printer has to be running before `connect` can make it known to the application.
    printer = await ReceiptPrinter.start();
    business = await openBusiness();
    ({ page, user } = business);
    otherTill = await business.server.signInElsewhere(CLERK);
    await printer.connect(user);
    await user.openCounter();
  });
  afterAll(async () => {
    printer.close();
    await business.end();
  });

  const stockOfShirt = async () => {
    const { products } = await user.ask('searchProducts', SHIRT);
    // Takes the first hit of the search, so the text must put the wanted goods on top.
    return products[0]?.totalStock ?? 0;
  };
  const lastBillNo = async () => (await user.ask('readTill')).attempt?.billNo ?? '';
  /** The newest version of a bill as another till gets it. */
  const seenElsewhere = async (billNo: string) => {
    const { rows } = await otherTill.pull();
    return rows.sales_orders?.find((row) => row.billNo === billNo && row.isLatest === true);
  };

  it('sells colours and sizes by keyboard alone, and the ticket comes out', async () => {
    const stock = await stockOfShirt();
    await user.write(SHIRT);
    await page.keyboard.press('Enter');
    // Digits go to whatever has the focus, and the focus moves a moment after Enter. Typing at
    // once could put them into the search field.
    await expect.poll(() => focusedLabel()).toContain('数量');
    await user.write('2');
    await page.keyboard.press('ArrowDown');
    await user.write('3');
    // Two of one size and three of the next make 5 pieces, which at 350 in all are 70 each.
    await page.getByText('1 款 · 5 件').waitFor();
    await page.keyboard.press('Control+Enter');
    await page.keyboard.press('Control+Enter');
    await page.getByText('销售开单已记账并保存').waitFor();
    // The next scan belongs to the next bill.
    await expect.poll(() => focusedLabel()).toBe('扫码或搜索商品');
    await page.getByRole('button', { name: '打印小票' }).click();
    await expect.poll(() => printer.tickets.length).toBe(1);

    const { lines, width, cuts } = readEscPos(printer.tickets[0] ?? Buffer.alloc(0), 48);
    const ticket = lines.join('\n');
    // The number is taken from the printed paper, so the lookups below also prove that the ticket
    // names the bill that was stored.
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
    await expect.poll(() => seenElsewhere(soldShirts)).toMatchObject({ finalAmount: 350 });
  });

  it('takes the goods back and voids a bill, each leaving stock and money right', async () => {
    const stock = await stockOfShirt();
    // Five pieces go back while five can still be returned. `returnQuantity` is what remains of
    // that, so it falls from 5 to 0.
    await user.ask('returnSale', soldShirts, 5, 5);
    expect(await stockOfShirt()).toBe(stock + 5);
    expect(await user.ask('lookup', soldShirts)).toMatchObject({ returnQuantity: 0 });

    await page.keyboard.press('Escape');
    await user.scan('冬1036编织腰带');
    await user.checkOut();
    const billNo = await lastBillNo();
    await user.ask('voidSale', billNo);
    expect(await user.ask('lookup', billNo)).toMatchObject({ cancelled: true });
    await expect.poll(() => seenElsewhere(billNo)).toMatchObject({ eventType: 'cancelled' });
  });

  it('sells what another till has registered too, though its bill is older', async () => {
    const { server } = business;
    // Failing the push alone keeps the new goods on this till, so the server doesn't know W900
    // when the other till registers it.
    server.failWith(503, '/sync/push');
    await user.ask('saveProduct', { code: 'W900', specMode: 'single', retailPrice: 88 });
    await user.scan('W900');
    await server.leave();
    // The failure is lifted while this till is still cut off, so that the other till's push
    // succeeds first.
    server.failWith(undefined);
    const owner = await server.signInElsewhere(OWNER);
    const { goods, changes } = new Desk(owner).product('W900');
    await owner.push(changes);
    await server.comeBack();
    await page.getByText('W900：其他设备已先建档').waitFor();
    await user.checkOut();
    const { attempt } = await user.ask('readTill');
    // The open bill must now carry the product ID that the other till gave to W900, not the one
    // that was made here.
    expect(attempt?.input.items).toMatchObject([{ productId: goods.productId, unitPrice: 88 }]);
  });

  it('finds the drawer open for cash', async () => {
    // Earlier cases have printed too, so just what comes after this count is looked at.
    const printed = printer.tickets.length;
    await user.scan('冬1036编织腰带');
    await page.getByText('现金', { exact: true }).click();
    await user.checkOut();
    // Decoding the bytes as UTF-8 turns an invalid one into U+FFFD, so its exact value isn't
    // checked. The single entry shows that no ticket was printed along with the pulse.
    await expect.poll(() => printer.tickets.slice(printed).map(String)).toEqual(['\x1bp\x002\ufffd']);
  });

  // May stand below the cases that use it, because their bodies run after this whole callback has
  // returned.
  const focusedLabel = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? '');
});
