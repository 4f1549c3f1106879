/*
 * Follows a stock keeper through counting and moving goods while the same goods are sold at the
 * counter and at another till. The cases run in order on one business, and the stock of N900 links
 * them: it starts at 30, a sale leaves 29, the count sets 27, the other till sells one, and ten
 * move out, which leaves 16. `stockOf` reads the stock at this till, and `seenElsewhere` reads the
 * documents that have reached the other one.
 */
import { changesOf, Desk, type Till } from '@marwinto/local-server/testing';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { readMessage } from '../src/page/testing/send-keys.ts';
import { type OpenBusiness, OWNER, openBusiness } from './open-business.ts';
import type { User } from './user.ts';

/** A shirt that is on file since the first day. */
const SHIRT = '春1001打底衫';

/** Works in the evening, while the counter goes on selling. */
describe.runIf(process.platform === 'linux')('a stock keeper', () => {
  let business: OpenBusiness;
  let page: Page;
  let user: User;
  let otherTill: Till;

  beforeAll(async () => {
    business = await openBusiness();
    ({ page, user } = business);
    otherTill = await business.server.signInElsewhere(OWNER);
    // These 30 pieces are where every later figure for N900 starts.
    await user.ask('saveProduct', { code: 'N900', specMode: 'single', retailPrice: 20, singleInitStock: 30 });
  });
  afterAll(() => business.end());

  const stockOf = async (code: string) => (await user.ask('stockOverview', code))[0]?.totalStock;
  /** The last document as another till gets it. */
  const seenElsewhere = async (table: string) => {
    const { rows } = await otherTill.pull();
    // A table without rows gives undefined, which the polls below take as not there yet and ask
    // again.
    return rows[table]?.at(-1);
  };
  /** Sells one piece at another till. */
  const sellElsewhere = async (code: string) => {
    const [product] = (await user.ask('searchProducts', code)).products;
    // The IDs are looked up at this till but sold at the other, so the goods must have reached the
    // server before.
    const goods = { code, productId: product?.businessId ?? '', skuId: product?.skus[0]?.businessId ?? '' };
    const customer = (await otherTill.pull()).rows.customers?.[0] ?? {};
    return await otherTill.push(changesOf(new Desk(otherTill).sell(customer, goods, { quantity: 1 })));
  };
  const openTab = async (name: string) => {
    await user.press('Control+5');
    await page.getByRole('tab', { name, exact: true }).click();
    await user.press('Control+k');
  };

  it('counts a shelf over two days while its goods are sold, and books what is missing', async () => {
    await openTab('盘点');
    await user.take(SHIRT, '咖啡色S数量');
    await user.press('Enter');
    await user.take('N900', 'N900数量');
    // Two fewer than the 30 in the books at this moment. The count stays open and isn't booked
    // yet.
    await user.write('28');

    // A customer comes to the counter.
    await user.press('Control+1');
    await user.take('N900', '扫码或搜索商品');
    await page.getByRole('button', { name: '结账收银' }).waitFor();
    await user.press('Control+Enter', 'Control+Enter');
    await page.getByText('销售开单已记账并保存').waitFor();
    // The restart brings a new page and user. The helpers above read these variables at each call,
    // so assigning them here is enough to move the helpers over.
    ({ page, user } = await business.losePower());

    await openTab('盘点');
    await page.getByText('已恢复未提交盘点草稿（2 款商品）').waitFor();
    await user.press('Control+Enter', 'Control+Enter');
    // The count was typed against 30, but the sale has left 29, so booking stops and names the
    // difference instead of overwriting the sale.
    await page.getByRole('alert').getByText('N900 账面：30 → 29（−1）').waitFor();
    await readMessage(page);
    await user.press('Tab', 'Enter');
    await user.waitForFocus('N900数量');
    // One of the 28 counted pieces has been sold since, so 27 are on the shelf.
    await user.write('27');
    await user.press('Control+Enter', 'Control+Enter');
    await page.getByText('库存盘点单已保存').waitFor();
    expect(await stockOf('N900')).toBe(27);
    // The difference is taken from the books after the sale: 27 − 29 = −2, not −3.
    await expect
      .poll(() => seenElsewhere('inventory_checks'))
      .toMatchObject({ totalQuantity: 27, diffQuantity: -2 });
  });

  it('refuses a count whose goods another till has just sold, and keeps its lines', async () => {
    await openTab('盘点');
    await user.take('N900', 'N900数量');
    await user.write('20');
    // The other till takes the stock from 27 to 26 after the quantity was typed, which makes this
    // count outdated.
    expect(await sellElsewhere('N900')).toMatchObject({ success: true });
    await user.press('Control+Enter', 'Control+Enter');
    // The message about the sale may come only with the count.
    await page.getByText('N900 账面：27 → 26（−1）').waitFor();
    await readMessage(page);
    // The refused count still has its lines, so it is emptied by hand before the next case.
    await page.getByRole('button', { name: '清空' }).click();
    await page.getByRole('button', { name: '确认清空' }).click();
  });

  it('moves ten pieces to the other shop, and asks before more leave than there are', async () => {
    await openTab('调拨');
    await user.take('N900', '扫码或搜索商品');
    await page.getByText('1 款 · 1 件').waitFor();
    await user.press('ArrowDown');
    await user.waitForFocus('N900数量');
    // Far more than the 26 pieces in stock, so the question has to come.
    await user.write('100');
    await user.press('Control+Enter', 'Control+Enter');
    await page.getByRole('dialog').getByText('库存不足，仍要调拨吗？').waitFor();
    // Refusing leaves the transfer open with its line, and the quantity can be corrected in place.
    await user.press('Escape');
    await page.getByLabel('N900数量').fill('10');
    await user.press('Control+Enter', 'Control+Enter');
    await page.getByText('跨店调拨单已创建').waitFor();
    // The pieces leave this shop's stock when the transfer is created: 26 − 10 = 16.
    expect(await stockOf('N900')).toBe(16);
    await expect.poll(() => seenElsewhere('inventory_transfers')).toMatchObject({ totalQuantity: 10 });
  });
});
