/*
 * Works through the partner screens of a running shop by keyboard and checks what the user then
 * reads. The tests share one business, page and user, and they depend on their order: the first
 * finds the `debtor` whom the statement and the points are about, and the third deletes the
 * customer whom the last one enters again under the same name. `user.ask` goes past the screen,
 * either to prepare records or to compare them with what is shown. The suite runs on Linux and is
 * skipped elsewhere.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { readMessage } from '../src/page/testing/send-keys.ts';
import { type OpenBusiness, openBusiness } from './open-business.ts';
import type { User } from './user.ts';

const NEW_CUSTOMER = '百丽服饰';
const SUPPLIER = '恒昌制衣厂';

/** Works at the end of the month. */
describe.runIf(process.platform === 'linux')('an owner', () => {
  let business: OpenBusiness;
  let page: Page;
  let user: User;
  let debtor: string;

  beforeAll(async () => {
    business = await openBusiness();
    ({ page, user } = business);
  });
  afterAll(() => business.end());

  /** The balance of the chosen partner. */
  const readBalance = async () => {
    // Other balances with this title may be in the page but hidden, so the filter takes the one on
    // screen. A text such as "¥1,234.50" becomes 1234.5, and one without digits reads as 0.
    const text = await page.getByTitle('查看未结单据').filter({ visible: true }).innerText();
    return Number(text.replaceAll(/[^\d.]/g, ''));
  };
  // Chooses a partner by name in the workspace that is open. The heading with his name is the sign
  // that he is chosen, so the next step can't act on the partner before him.
  const search = async (name: string) => {
    await user.press('Control+k');
    // A workspace that opens for the first time looks for its draft before it shows the search.
    await expect.poll(() => user.readFocus()).toContain('拼音、电话');
    await user.write(name);
    await user.press('Enter');
    await page.getByRole('heading', { name }).waitFor();
  };

  it('sees who owes most and since when, and collects on the oldest bill', async () => {
    await user.press('Control+3');
    // Waits for the second row, because the two presses of ArrowDown below have to land on it.
    await page.getByRole('option').nth(1).waitFor();
    // The walk-in customer stands first.
    await user.press('Control+k', 'ArrowDown', 'ArrowDown');
    const balance = await readBalance();
    // The same list without a search word, so index 1 is the row that the keys have just chosen.
    const { items } = await user.ask('listPartners', 'customer', '');
    debtor = items[1]?.name ?? '';
    // The second row holds the highest balance of the whole list, which shows that the customers
    // are sorted by what they owe.
    expect(balance).toBe(Math.max(...items.map((customer) => customer.balance)));

    await page.getByTitle('查看未结单据').press('Enter');
    // The first candidate counts as the oldest bill. Its number is what the user picks on the
    // screen, so the receipt goes to that bill.
    const [oldest] = (await user.ask('settlementPreview', 'receipt', items[1]?.id ?? '')).candidates;
    await user.choose(oldest?.billNo ?? '');
    await page.getByRole('heading', { name: debtor }).waitFor();
    await user.reach('本次收款金额');
    await user.write('1');
    await user.press('Enter', 'Enter');
    await page.getByText('收款已记账').waitFor();
    await user.press('Control+3');
    // One yuan was collected, so the balance falls by exactly 1. It is polled because the figure
    // may follow a moment after the message.
    await expect.poll(readBalance).toBe(balance - 1);
  });

  it('reads his account back to March, and sends it to him', async () => {
    // The debtor is still chosen from the test before, so this only moves from his details to the
    // next tab.
    await page.getByRole('tab', { name: '资料' }).focus();
    await user.press('ArrowRight');
    await user.choose('开始日期');
    await user.write('2026-3-1');
    await user.press('Enter');
    // A date typed without leading zeros is completed, from 2026-3-1 to 2026-03-01.
    await expect.poll(() => page.getByRole('textbox', { name: '开始日期' }).inputValue()).toBe('2026-03-01');
    await page.getByText('期末余额').waitFor();
    await user.choose('复制对账单链接');
    await page.getByText(`${debtor}对账单链接已复制`).waitFor();
  });

  it('takes in a customer with a debt from before, corrects it and lets him go', async () => {
    await user.press('Control+k');
    await user.choose('新增客户');
    await expect.poll(() => user.readFocus()).toBe('名称');
    await user.write(NEW_CUSTOMER);
    await user.reach('期初余额（元）');
    await user.write('300');
    await user.press('Enter');
    await page.getByText('新客户已保存').waitFor();
    expect(await readBalance()).toBe(300);

    await page.getByRole('button', { name: '删除' }).press('Enter');
    await user.choose('确认删除');
    // The opening balance of 300 counts as an open debt, so the deletion is refused even after it
    // was confirmed.
    await page.getByText(`${NEW_CUSTOMER}还有未结清的往来 ¥300.00，结清后才能删除`).waitFor();
    await readMessage(page);

    await user.waitForSync();
    await page.getByRole('button', { name: '调整期初余额' }).press('Enter');
    await expect.poll(() => user.readFocus()).toBe('调整为（元）');
    await user.write('0');
    await user.press('Enter');
    await page.getByText(`${NEW_CUSTOMER}期初余额已调整并重述历史账款`).waitFor();
    // The correction has to bring the debt to 0 first, because the same deletion is tried again
    // below and now has to succeed.
    await expect.poll(readBalance).toBe(0);
    await page.getByRole('button', { name: '删除' }).press('Enter');
    await user.choose('确认删除');
    await page.getByText('客户已删除').waitFor();
    // Nobody has this name any more, which the last test needs when it expects a single customer
    // under it.
    expect((await user.ask('listPartners', 'customer', NEW_CUSTOMER)).items).toEqual([]);
  });

  it('doesn’t pay a supplier twice, and puts the advance on his bill', async () => {
    const { id: supplierId } = await user.ask('savePartner', { partnerType: 'supplier', name: SUPPLIER });
    // The advance is paid before there is any bill, so the automatic allocation finds nothing to
    // put it on.
    const money = { supplierId, amount: 500, allocationMode: 'auto', clientRequestId: 'advance' } as const;
    await user.ask('createPayment', money);
    await user.ask('saveProduct', { code: 'H700', specMode: 'single' });
    const [goods] = (await user.ask('searchProducts', 'H700')).products;
    // Ten pieces at 50 make 500, the same as the advance, and nothing is paid with the bill
    // itself.
    const { billNo } = await user.ask('createPurchaseOrder', {
      supplierId,
      paidAmount: 0,
      clientRequestId: 'goods',
      items: [{ productBusinessId: goods?.businessId ?? '', quantity: 10, unitPrice: 50 }],
    });
    await user.waitForSync();

    await user.press('Control+9', 'Control+k');
    await user.write(billNo);
    await user.press('Enter');
    // The button still offers the full 500, since the advance isn't on the bill yet. Pressing it
    // brings the message that nothing is owed, and no second payment.
    await page.getByRole('button', { name: '现金付清余款 500 元' }).press('Enter');
    await page.getByText(`账上只欠${SUPPLIER} ¥0.00`).waitFor();
    await user.press('Escape');

    await page.getByRole('button', { name: '供应商', exact: true }).press('Enter');
    await search(SUPPLIER);
    await user.choose('历史核销预览');
    await page.getByText('可补分摊 ¥500.00').waitFor();
    await user.choose('确认补分摊');
    // The button on the page and the one in the dialog have the same name, so this one is looked
    // up inside the dialog.
    await page.getByRole('dialog').getByRole('button', { name: '确认补分摊' }).press('Enter');
    await page.getByText('已补分摊 ¥500.00').waitFor();
    await page.getByText('暂无待补分摊的款项').waitFor();
    expect((await user.ask('settlementPreview', 'payment', supplierId)).candidates).toEqual([]);
  });

  it('gives a regular customer points', async () => {
    await user.enterRetail(1);
    await user.press('Control+3');
    await search(debtor);
    // Any number of points will do, with or without commas, because only the change of 20 matters
    // here.
    await page.getByText(/^现有 [\d,]+ 分$/).waitFor();
    await user.reach('加减积分');
    await user.write('20');
    await user.reach('原因');
    await user.write('老客户');
    await user.press('Enter');
    await page.getByText('客户积分已调整').waitFor();
    await page.getByRole('row', { name: /人工调整 老客户 .*\+20/ }).waitFor();
  });

  it('enters a customer for a bill, though the form for another one was left open', async () => {
    await user.press('Control+3', 'Control+k');
    await user.choose('新增客户');
    // The form is open and empty at this point, and it stays so while the user turns to the bill.
    await expect.poll(() => user.readFocus()).toBe('名称');
    await user.press('Control+1');
    await user.waitForFocus('扫码或搜索商品');
    await user.press('ArrowUp', 'Enter');
    await user.waitForFocus('搜索客户');
    await user.write(NEW_CUSTOMER);
    await user.press('Shift+Tab', 'Shift+Tab', 'Enter');
    // The name isn't typed a second time: it comes over from the search, and only the phone number
    // is added.
    await user.write('13700000007');
    await user.press('Enter');
    await page.getByRole('button', { name: `选择客户，当前：${NEW_CUSTOMER}` }).waitFor();
    // The list has to hold exactly one entry, so the form left open must not have made a second
    // customer.
    expect((await user.ask('listPartners', 'customer', NEW_CUSTOMER)).items).toMatchObject([
      { name: NEW_CUSTOMER, phone: '13700000007' },
    ]);
  });
});
