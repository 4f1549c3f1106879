/*
 * Follows one customer through sales, debt, orders, returns, exchanges and points, and keeps books
 * on him meanwhile. Each step tells `expectBooks` what it should have changed. That adds the
 * change to the expected totals and compares them with the till's own database, then with what
 * another till pulls from the server. The steps build on each other: `books` carries the totals
 * on, and `billNo` carries the sale to the steps that open it again. A step that leaves out a
 * change therefore upsets all later comparisons.
 */
import { globSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Till } from '@marwinto/local-server/testing';
import { safeAdd } from '@marwinto/shared/money';
import type { SyncRecord } from '@marwinto/shared/sync';
import { snakeToCamel } from '@marwinto/shared/text';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { readMessage } from '../src/page/testing/send-keys.ts';
import { CLERK, type OpenBusiness, openBusiness } from './open-business.ts';
import { PATIENCE_MS, type User } from './user.ts';

const CUSTOMER = '老王';
const SEARCH = '扫码或搜索商品';

/** The stock of the business, and its account with the customer. */
interface Books {
  readonly scarves: number;
  readonly shirts: number;
  readonly owes: number;
  readonly paid: number;
  readonly points: number;
}

/** Adds up a figure of the rows that have a value in a column. */
type Sum = (table: string, figure: string, column: string, value: string) => number;

describe.runIf(process.platform === 'linux')('a regular customer', () => {
  let business: OpenBusiness;
  let page: Page;
  let user: User;
  let otherTill: Till;
  let customerId: string;
  /** The sale that all steps are about. */
  let billNo: string;
  // All that the other till has pulled so far, by table and record id. A pull brings only what is
  // new since `lastPulledAt`, so the sums need the earlier records too.
  const pulled = new Map<string, Map<string, SyncRecord>>();
  let lastPulledAt = 0;
  // The expected totals. They begin with the 50 pieces that each product is saved with.
  let books: Books = { scarves: 50, shirts: 50, owes: 0, paid: 0, points: 0 };

  beforeAll(async () => {
    business = await openBusiness();
    ({ page, user } = business);
    otherTill = await business.server.signInElsewhere(CLERK);
    for (const [code, retailPrice] of [
      ['W66', 100],
      ['T118', 30],
    ] as const) {
      await user.ask('saveProduct', { code, specMode: 'single', retailPrice, singleInitStock: 50 });
    }
    await user.ask('savePartner', { partnerType: 'customer', name: CUSTOMER, phone: '13700000001' });
    const { partners } = await user.ask('searchPartners', 'customer', CUSTOMER);
    customerId = partners[0]?.id ?? '';
    await user.openCounter();
  });
  afterAll(() => business.end());

  // Two scarves at 90 are 180. He pays 100 and owes 80.
  it('pays a part and owes the rest; his price comes back with his name', async () => {
    await take('W66', 2);
    await chooseCustomer();
    await user.press('ArrowDown', 'Tab');
    await user.waitForFocus('W66单价');
    await user.write('90');
    await user.press('Enter');
    await user.reach('实收');
    await user.write('100');
    await user.press('Enter', 'Enter');
    await page.getByText('销售开单已记账并保存').waitFor();
    await page.getByText('欠款 ¥80.00').waitFor();
    await expectBooks({ scarves: -2, owes: 80, paid: 100 });

    await user.waitForFocus(SEARCH);
    await take('W66', 1);
    // The scarf costs the usual 100 until the customer is chosen, and then the 90 that he paid
    // last time.
    await corner('¥100.00').waitFor();
    await chooseCustomer();
    await corner('¥90.00').waitFor();
    await pay();
    await expectBooks({ scarves: -1, paid: 90 });
  });

  it('is served while the server is gone, which then hears of it', async () => {
    // From here the other till hears nothing, so the sale is checked with `expectHere` alone.
    await business.server.leave();
    await take('W66', 1);
    await chooseCustomer();
    await user.choose('存为预订单');
    // An order needs the server and is refused. The same bill can still be paid as a sale.
    await page.getByText('保存预订单需要联网').waitFor();
    await readMessage(page);
    await user.press('Control+k');
    await pay();
    await expectHere({ scarves: -1, paid: 90 });
    await business.server.comeBack();
    // Nothing new has happened, but the sale made meanwhile now has to show at the other till.
    await expectBooks({});
  });

  it('orders ahead, and pays when he picks it up', async () => {
    await take('T118', 3);
    await chooseCustomer();
    await user.choose('存为预订单');
    await page.getByText('预订单已保存').waitFor();
    await user.waitForFocus(SEARCH);
    // Goods that are only ordered stay in stock, and no money has moved.
    await expectBooks({});

    await user.choose('取单 1');
    await user.waitForFocus(CUSTOMER);
    await user.press('Enter');
    await user.waitForFocus('取单');
    await user.press('Enter');
    await page.getByText(`已取单：${CUSTOMER}`).waitFor();
    await user.waitForFocus(SEARCH);
    await user.press('Control+Enter', 'Control+Enter');
    await page.getByText('预订单已核对成交').waitFor();
    // The two steps that follow are about this sale of three shirts for 90.
    billNo = await readBillNo();
    await expectBooks({ shirts: -3, paid: 90 });
  });

  it('brings a part of it back, which lowers what he owes for another sale', async () => {
    await openSale();
    await user.reach('退回数量');
    await user.write('1');
    await user.press('Control+Enter');
    // The shirt's 30 comes off the 80 that he owes for the scarves, so no cash is paid out and 50
    // stay open.
    await corner('确认退货').getByText('抵欠款 30.00').waitFor();
    await user.press('Control+Enter');
    await page.getByText('退货已完成').waitFor();
    await expectBooks({ shirts: 1, owes: -30 });
  });

  it('changes one of the others for something dearer', async () => {
    // The sale is still open from the step before. One of its three shirts is back, so 2 can still
    // be returned.
    await user.reach('退货可退 2');
    // Switches from a return to an exchange.
    await user.press('ArrowRight');
    await user.reach('退回数量');
    await user.write('1');
    await user.press('Tab');
    await user.write('W66');
    // The field is marked invalid until the code typed into it is accepted. Enter before that
    // would have no goods to work with.
    await page.locator('[aria-invalid]').waitFor({ state: 'detached' });
    await user.press('Enter', 'Control+Enter');
    // The scarf counts at 100 and the shirt at 30, so he pays the difference of 70.
    await corner('确认换货').getByText('¥70.00').waitFor();
    await user.press('Control+Enter');
    await page.getByText('换货已完成').waitFor();
    await expectBooks({ shirts: 1, scarves: -1, paid: 70 });
  });

  it('takes the same again, which is voided', async () => {
    await user.choose('复制开单');
    await page.getByText('已复制销售单').waitFor();
    await user.waitForFocus(SEARCH);
    await pay();
    billNo = await readBillNo();
    // The copy has the three shirts of the sale as it was made, without the return and the
    // exchange.
    await expectBooks({ shirts: -3, paid: 90 });

    await openSale();
    await user.choose('作废');
    await user.choose('确认作废');
    await page.getByText('销售单已作废').waitFor();
    // Voiding books the exact opposite of the sale, so the totals are what they were before the
    // copy.
    await expectBooks({ shirts: 3, paid: -90 });
  });

  it('brings goods back without their bill, and takes others for them', async () => {
    await openTab('退换货');
    await chooseCustomer();
    await take('W66', 1);
    // Leads from the goods that come back to the ones that go out. What is taken after this counts
    // as handed over.
    await user.press('Shift+Tab', 'ArrowRight');
    await user.waitForFocus('换出');
    await user.press('Control+k');
    await take('T118', 1);
    // A scarf for 100 against a shirt for 30 leaves 70 to the customer. 50 of it settle his debt,
    // and 20 are paid out.
    await corner('应退款').getByText('¥70.00').waitFor();
    await user.press('Control+Enter', 'Control+Enter');
    await page.getByText('销售退换货单已开具').waitFor();
    await user.waitForFocus(SEARCH);
    // The customer still owed 50.
    await expectBooks({ scarves: 1, shirts: -1, owes: -50, paid: -20 });
  });

  it('collects points, which go back with the goods', async () => {
    // With this setting a yuan earns two points, as the 120 points for 60 yuan below show.
    await user.enterRetail(2);
    await user.press('Control+0');
    await user.openCounter();
    await openTab('收银');
    await take('T118', 2);
    await chooseCustomer();
    await page.getByLabel('积分').waitFor();
    await pay();
    billNo = await readBillNo();
    await expectBooks({ shirts: -2, paid: 60, points: 120 });

    await openSale();
    // The quantity is left as it stands, which is both shirts, so all the money and all the points
    // go back.
    await user.reach('退回数量');
    await user.press('Control+Enter');
    await corner('确认退货').getByText('¥60.00').waitFor();
    await user.press('Control+Enter');
    await page.getByText('退货已完成').waitFor();
    await expectBooks({ shirts: 2, paid: -60, points: -120 });
  });

  // Finds a corner of the screen by its words and leaves out those that carry a `data-state`.
  const corner = (text: string) => page.locator('[data-corner]:not([data-state])', { hasText: text });

  // Puts goods on the bill. It has to start with the focus in the search and ends with it there,
  // so calls can follow each other.
  async function take(code: string, quantity: number): Promise<void> {
    await user.write(code);
    await user.press('Enter');
    // The line has to be on the bill before ArrowDown can lead to its quantity.
    await page.getByRole('textbox', { name: `${code}数量` }).waitFor();
    await user.press('ArrowDown');
    await user.waitForFocus(`${code}数量`);
    await user.write(String(quantity));
    await user.press('Enter');
    await user.waitForFocus(SEARCH);
  }

  // Starts and ends in the search like `take`, because ArrowUp leads from there to the customer.
  async function chooseCustomer(): Promise<void> {
    await user.press('ArrowUp', 'Enter');
    await user.waitForFocus('搜索客户');
    await user.write(CUSTOMER);
    await user.press('ArrowDown');
    await user.waitForFocus(CUSTOMER);
    await user.press('Enter');
    await page.getByRole('button', { name: `选择客户，当前：${CUSTOMER}` }).waitFor();
    await user.waitForFocus(SEARCH);
  }

  async function pay(): Promise<void> {
    // Waits until the bill can be paid, so that the keys don't come too early.
    await corner('结账收银').waitFor();
    await user.press('Control+Enter', 'Control+Enter');
    await page.getByText('销售开单已记账并保存').waitFor();
  }

  async function openTab(name: string): Promise<void> {
    await page.getByRole('tab', { name }).press('Enter');
    await user.press('Control+k');
  }

  const readBillNo = async () => {
    const bill = await page.getByRole('region', { name: '本单' }).innerText();
    // Takes the first sale number in the text of the bill, or an empty string if there is none.
    return /SO-[\w-]+/.exec(bill)?.[0] ?? '';
  };

  /** Opens the sale by the number on its ticket. */
  async function openSale(): Promise<void> {
    await openTab('销售记录');
    await user.waitForFocus('查找销售单');
    await user.write(billNo);
    await user.press('Enter');
    await page.getByRole('region', { name: '原单' }).getByText(billNo).waitFor();
  }

  /** Expects these changes of the books, here and where another till reads them. */
  async function expectBooks(change: Partial<Books>): Promise<void> {
    // Comes first because it brings `books` up to date, and the other till is compared with the
    // same totals. That one gets longer, since the changes travel by way of the server.
    await expectHere(change);
    await expect.poll(readBooksElsewhere, { timeout: PATIENCE_MS }).toEqual(books);
  }

  // Figures that aren't named stay as they are. The totals are raised once and then polled, so
  // repeated reads don't count a change twice.
  async function expectHere(change: Partial<Books>): Promise<void> {
    const { scarves = 0, shirts = 0, owes = 0, paid = 0, points = 0 } = change;
    books = {
      scarves: books.scarves + scarves,
      shirts: books.shirts + shirts,
      owes: books.owes + owes,
      paid: books.paid + paid,
      points: books.points + points,
    };
    await expect.poll(readBooksHere).toEqual(books);
  }

  function readBooksHere(): Books {
    const [file = ''] = globSync('lanpu/catalog/*/*/catalog.db', { cwd: business.home });
    // Opens the database for each reading and closes it on return. It is read-only, so the check
    // can't alter what the running program keeps.
    using database = new DatabaseSync(join(business.home, file), { readOnly: true });
    // Table and column names can't be bound as parameters, so they go into the text of the query,
    // while the value is bound.
    return readBooks((table, figure, column, value) => {
      const rows = database
        .prepare(`select ${figure} as figure from ${table} where ${column} = ?`)
        .all(value);
      return safeAdd(...rows.map((row) => Number(row.figure)));
    });
  }

  async function readBooksElsewhere(): Promise<Books> {
    const { rows, last } = await otherTill.pull({ lastPulledAt });
    // The next pull starts where this one ended. Polling calls this again and again, and each
    // round adds to what is known.
    lastPulledAt = last.timestamp;
    for (const [table, records] of Object.entries(rows)) {
      const known = pulled.get(table) ?? new Map<string, SyncRecord>();
      // A newer version of a record replaces the older one with its id, or its amount would count
      // twice.
      for (const record of records) known.set(String(record.id), record);
      pulled.set(table, known);
    }
    return readBooks((table, figure, column, value) => {
      const records = [...(pulled.get(table)?.values() ?? [])];
      // Pulled records have camel-case names, so `partner_id` is looked up as `partnerId`. The
      // figures are single words and need no change.
      const found = records.filter((record) => record[snakeToCamel(column)] === value);
      return safeAdd(...found.map((record) => Number(record[figure])));
    });
  }

  // Builds the books from either source in the same way. No total is read as such: stock, debt,
  // payments and points are each the sum of their movements, so a movement that is missing or
  // doubled shows up as a difference.
  function readBooks(sum: Sum): Books {
    return {
      scarves: sum('stock_movements', 'quantity', 'sku', 'W66__默认'),
      shirts: sum('stock_movements', 'quantity', 'sku', 'T118__默认'),
      owes: sum('partner_ar_flows', 'amount', 'partner_id', customerId),
      paid: sum('receipts', 'amount', 'customer_id', customerId),
      points: sum('customer_asset_flows', 'delta', 'customer_id', customerId),
    };
  }
});
