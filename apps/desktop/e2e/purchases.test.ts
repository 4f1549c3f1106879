/*
 * Follows deliveries from the keyboard to the stock, the printed ticket and another till. The
 * first test books a purchase and reads its `billNo` off the ticket, the second returns the N900
 * that it brought, and the third voids that purchase and submits its copy after a loss of power.
 * Stock is compared with what it was when a test began, because the shirt has stock of its own.
 * `otherTill` shows whether a bill has reached the server.
 */
import { readEscPos } from '@marwinto/client-core/printing/testing';
import type { Till } from '@marwinto/local-server/testing';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { readMessage } from '../src/page/testing/send-keys.ts';
import { CLERK, type OpenBusiness, openBusiness } from './open-business.ts';
import { ReceiptPrinter } from './receipt-printer.ts';
import type { User } from './user.ts';

const SUPPLIER = '石狮裕隆纺织有限公司';
/** A shirt that is on file since the first day, like its supplier. */
const SHIRT = '春1001打底衫';

/** Takes in a delivery while the van waits. */
describe.runIf(process.platform === 'linux')('a stock keeper', () => {
  let business: OpenBusiness;
  let printer: ReceiptPrinter;
  let page: Page;
  let user: User;
  let otherTill: Till;
  let billNo: string;

  beforeAll(async () => {
    // The printer listens before the till is told its address, and the till needs a user who is
    // signed in, so the three steps keep this order.
    printer = await ReceiptPrinter.start();
    business = await openBusiness();
    ({ page, user } = business);
    otherTill = await business.server.signInElsewhere(CLERK);
    await printer.connect(user);
    // Goods without a purchase price.
    await user.ask('saveProduct', {
      code: 'N900',
      specMode: 'single',
      isPackPrice: true,
      packConversion: { packRatio: 10, packUnitName: '包' },
    });
  });
  afterAll(async () => {
    printer.close();
    await business.end();
  });

  // A code that isn't found counts as no stock.
  const stockOf = async (code: string) =>
    (await user.ask('searchProducts', code)).products[0]?.totalStock ?? 0;
  // Starts from the search, since ArrowUp leads from there to the supplier. It waits until the hit
  // has the focus, because an earlier Enter could miss it.
  const chooseSupplier = async () => {
    await user.waitForFocus('扫码或搜索商品');
    await user.press('ArrowUp', 'Enter');
    await user.write(SUPPLIER);
    await user.press('ArrowDown');
    await user.waitForFocus(SUPPLIER);
    await user.press('Enter');
  };
  /** Submits again until the stock has changed, because a bill waits for prices that are on their way. */
  const submitUntil = (code: string, stock: number) =>
    expect
      .poll(async () => {
        await user.press('Control+Enter');
        return await stockOf(code);
      })
      .toBe(stock);
  /** The newest version of a bill as another till gets it. */
  const seenElsewhere = async (table: string, number: string) => {
    const { rows } = await otherTill.pull();
    return rows[table]?.find((row) => row.billNo === number && row.isLatest === true);
  };

  it('takes in a delivery by the keys alone, pays a part of it and prints', async () => {
    const stock = await stockOf(SHIRT);
    await user.press('Control+4');
    await chooseSupplier();

    // 12 and 8 pieces of the shirt make the 20 below. N900 is counted in packs, so it shows as 1
    // 包.
    await user.take(SHIRT, '咖啡色S数量');
    await user.write('12');
    await user.press('ArrowDown');
    await user.write('8');
    await user.press('Enter');
    await user.take('N900', '扫码或搜索商品');
    await page.getByText('2 款 · 1 包 · 20 件').waitFor();

    // The shirt also comes in a new colour.
    const shirt = page.getByRole('region', { name: '本单' }).locator('li', { hasText: SHIRT });
    await user.press('ArrowDown', 'ArrowDown');
    await user.waitForFocus(SHIRT);
    await user.press('Tab', 'Enter');
    await user.waitForFocus('搜索或新增颜色');
    await user.write('荧光绿');
    await user.press('Enter', 'Control+Enter');
    // Five pieces of the new colour, in its second size, bring the shirt to 25.
    await shirt.getByRole('tab', { name: /荧光绿/ }).click();
    await shirt
      .getByRole('textbox', { name: /^荧光绿.+数量$/ })
      .nth(1)
      .fill('5');
    await user.press('Enter');

    await user.press('Control+Enter', 'Control+Enter');
    await page.getByRole('alert').getByText('款号 N900 缺少单价').waitFor();
    await readMessage(page);
    // The focus already waits in the missing price of N900, so the 30 goes there.
    await user.write('30');
    await page.getByRole('textbox', { name: '实付' }).fill('100');
    await user.press('Control+Enter');
    await page.getByText(/^进货单已创建（/).waitFor();

    await user.waitForFocus('扫码或搜索商品');
    await user.press('ArrowDown', 'Enter');
    await expect.poll(() => printer.tickets.length).toBe(1);
    const ticket = readEscPos(printer.tickets[0] ?? Buffer.alloc(0), 48).lines.join('\n');
    // The later test finds the purchase by this number. Without a match it is empty.
    billNo = /PO-\S+/.exec(ticket)?.[0] ?? '';
    expect(ticket).toContain('N900');
    // The shirt gains 12 + 8 + 5 = 25, and one pack of N900 is 10 pieces. Together they are the 35
    // that the other till has to see.
    expect([await stockOf(SHIRT), await stockOf('N900')]).toEqual([stock + 25, 10]);
    await expect
      .poll(() => seenElsewhere('purchase_orders', billNo))
      .toMatchObject({ paidAmount: 100, totalQuantity: 35 });
  });

  it('sends a style back', async () => {
    const stock = await stockOf('N900');
    await page.getByRole('tab', { name: '采购退货' }).click();
    await page.getByLabel('扫码或搜索商品').focus();
    await chooseSupplier();
    await user.take('N900', '扫码或搜索商品');
    await page.getByRole('textbox', { name: '退货原因' }).fill('起球');
    // The return takes back the one pack, which is 10 pieces.
    await submitUntil('N900', stock - 10);
  });

  it('voids the purchase for a copy, which outlives the program', async () => {
    const stock = await stockOf(SHIRT);
    await page.getByRole('tab', { name: '进货记录' }).click();
    await page.getByRole('button', { name: '进货单', exact: true }).click();
    const record = page.getByRole('option').filter({ hasText: billNo });
    // Waits until the server has the bill before it is voided.
    await record.getByText('已同步').waitFor();
    await record.click();
    await page.getByRole('button', { name: '作废重开' }).click();
    await page.getByRole('button', { name: '确认作废并重开' }).click();
    await page.getByText(`进货单 ${billNo} 已作废并复制重开`).waitFor();
    // Voiding takes out the 25 pieces at once, before the copy is submitted.
    expect(await stockOf(SHIRT)).toBe(stock - 25);

    await page.getByRole('textbox', { name: '备注' }).fill('重开');
    // The note needs a moment to be kept, because the power goes next and the note has to be there
    // afterwards.
    await page.waitForTimeout(300);
    // The program starts anew, so the page and the user of the old one can't be used any longer.
    ({ page, user } = await business.losePower());
    await user.press('Control+4');
    await page.getByText('上次没有提交的进货单还在，请核对后继续').waitFor();
    expect(await page.getByRole('textbox', { name: '备注' }).inputValue()).toBe('重开');
    // Submitting the copy brings the 25 pieces back, so the stock is again what it was at the
    // start.
    await submitUntil(SHIRT, stock);
  });
});
