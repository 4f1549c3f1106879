/*
 * Takes an empty business through its first days with two tills, the owner's and a cashier's, on
 * one server, and with a printer that keeps the tickets it receives. The tests build on each other
 * in order: the shop name and address saved first are expected on a ticket printed offline, and
 * the role and cashier created later are changed, removed and moved at the end. Settings are
 * reached through `openSection`, which needs the focus in the index, so `backToIndex` comes before
 * it when another section is open.
 */
import { readEscPos } from '@marwinto/client-core/printing/testing';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { createHome, type RunningApplication, removeHome, startApplication } from './application.ts';
import { type OpenBusiness, OWNER, openBusiness } from './open-business.ts';
import { ReceiptPrinter } from './receipt-printer.ts';
import { PATIENCE_MS, User } from './user.ts';

const CASHIER = '13922222222';

/** A shop that opened this morning, with a till for its owner and one for the cashier whom she hires. */
describe.runIf(process.platform === 'linux')('an owner on the first day', () => {
  const counter = createHome();
  let business: OpenBusiness;
  let printer: ReceiptPrinter;
  let till: RunningApplication;
  let page: Page;
  let owner: User;
  let cashier: User;

  // The server has to run before the second till starts, because the till gets its address as an
  // argument.
  beforeAll(async () => {
    printer = await ReceiptPrinter.start();
    business = await openBusiness({ empty: true });
    ({ page, user: owner } = business);
    till = await startApplication(counter, '--server', business.server.address);
    till.page.setDefaultTimeout(PATIENCE_MS);
    cashier = new User(till.page);
    // The stock is the base of a later check: one sale in each of the first two tests and one by
    // the cashier turn 50 into 47. Another sale of W66 before that check changes the expected
    // number.
    await owner.ask('saveProduct', {
      code: 'W66',
      specMode: 'single',
      retailPrice: 100,
      singleInitStock: 50,
    });
    await page.keyboard.press('Control+8');
    await owner.waitForFocus('账号与门店');
  });
  afterAll(async () => {
    till?.process.kill();
    printer.close();
    await business.end();
    removeHome(counter);
  });

  // Walks the index by arrow keys: up to 11 steps down, then up to 10 back up, for an entry that
  // lies above the starting point. It throws when none of them reaches the name.
  const openSection = async (name: string) => {
    for (let steps = 0; (await owner.readFocus()) !== name; steps++) {
      if (steps > 20) throw new Error(`No key leads to ${name}`);
      await owner.press(steps > 10 ? 'ArrowUp' : 'ArrowDown');
    }
    await owner.press('Enter');
    await page.locator('[aria-current]', { hasText: name }).waitFor();
  };
  const backToIndex = () =>
    page.getByRole('region', { name: '设置' }).first().locator('[aria-current]').focus();
  const type = async (field: string, text: string) => {
    await owner.reach(field);
    await page.keyboard.insertText(text);
  };

  /** Resolves with the lines of the ticket. */
  async function sellAndPrint(): Promise<readonly string[]> {
    // Taken before the sale, the count is also the index of the ticket to come. After the test
    // page it is 1, so the poll waits for 2 tickets and reads `tickets[1]`.
    const count = printer.tickets.length;
    await owner.openCounter();
    await owner.scan('W66');
    await owner.checkOut();
    await page.getByRole('button', { name: '打印小票' }).first().click();
    await expect.poll(() => printer.tickets.length).toBe(count + 1);
    const { lines } = readEscPos(printer.tickets[count] ?? Buffer.alloc(0), 48);
    // Without the padding, whole lines can be compared with the expected texts.
    return lines.map((line) => line.trim());
  }

  it('names the shop, finds the printer and puts her address on the receipts, all by the keys', async () => {
    await openSection('门店管理');
    await owner.choose('改名');
    // The text goes to whatever has the focus, so the button before has to move it into the name
    // field.
    await page.keyboard.insertText('岚记女装');
    await owner.press('Enter', 'Enter');
    await page.getByText('老板 · 岚记女装').waitFor();

    await backToIndex();
    await openSection('打印与扫码');
    await owner.reach('打印机');
    await owner.press('ArrowUp');
    await type('打印机地址', printer.host);
    await owner.choose('打印测试页');
    await expect.poll(() => printer.tickets.length).toBe(1);
    await owner.press('Control+Enter', 'Control+Enter');
    await page.getByText('设备设置已保存在这台电脑').waitFor();

    await backToIndex();
    await openSection('单位、规格与小票');
    await type('底部信息', '四季青一楼 1086 号');
    await owner.choose('保存小票设置');
    await page.getByText('小票设置已保存到所有门店').waitFor();

    expect(await sellAndPrint()).toEqual(expect.arrayContaining(['岚记女装', '四季青一楼 1086 号']));
  });

  it('prints it after a start without the server, too', async () => {
    // The server leaves before the restart, so the name and address on this ticket must come from
    // what the till has kept itself.
    await business.server.leave();
    // The restart brings a new page and user. The helpers above read these variables at each call,
    // so they follow the reassignment.
    ({ page, user: owner } = await business.losePower());
    expect(await sellAndPrint()).toEqual(expect.arrayContaining(['岚记女装', '四季青一楼 1086 号']));
    await business.server.comeBack();
    await owner.press('Control+8');
    await owner.waitForFocus('账号与门店');
    // Leaves a section open, because `backToIndex` in the next test looks for an entry marked as
    // current.
    await openSection('打印与扫码');
  });

  it('hires a cashier, whose till closes with her right while she sells', async () => {
    await owner.press('Control+8');
    await backToIndex();
    await openSection('角色与权限');
    await owner.choose('新建角色');
    for (const right of ['查看商品', '查看销售单', '销售开单']) {
      await owner.reach(right);
      await owner.press('Space');
    }
    await type('角色名称', '收银员');
    await owner.press('Enter', 'Enter');
    await page.getByText('新角色已创建').waitFor();

    await backToIndex();
    await openSection('员工管理');
    await type('新员工姓名', '小李');
    await type('手机号', CASHIER);
    await owner.reach('角色');
    // The role is picked by its position, three steps down, and not by its name; a further role
    // above it would shift the choice.
    await owner.press('ArrowDown', 'ArrowDown', 'ArrowDown', 'Control+Enter');
    await page.getByText('员工已添加').waitFor();

    const { page: counterPage } = till;
    await counterPage.getByRole('form', { name: '登录' }).waitFor();
    // A first sign-in also asks for a new password, which `User.signIn` doesn't handle, so the
    // steps are taken one by one. The code is read after `askForCode` has seen the countdown.
    await cashier.askForCode(CASHIER);
    await cashier.enterCode(business.server.lastCode);
    await counterPage.getByLabel('新密码').fill('lanpu2026');
    await counterPage.keyboard.press('Enter');
    await counterPage.getByRole('region', { name: '首页销售预览' }).first().waitFor();
    await cashier.openCounter();
    await cashier.scan('W66');
    await cashier.checkOut();
    // This second bill stays unpaid, so the right is withdrawn in the middle of a sale, and the
    // stock counts just the first.
    await cashier.scan('W66');

    await backToIndex();
    await openSection('角色与权限');
    await page.getByRole('tab', { name: '收银员' }).click();
    await owner.reach('销售开单');
    // Space toggles the right, which was ticked when the role was created, so here it takes it
    // away.
    await owner.press('Space', 'Control+Enter', 'Control+Enter');
    await page.getByRole('button', { name: '继续保存' }).click();
    await counterPage
      .getByText('「销售」已关闭。您没有「销售 / 销售开单」权限，请联系管理员开通。')
      .waitFor();
    // The clerk's earlier sales are in the books.
    await expect
      .poll(async () => (await owner.ask('searchProducts', 'W66')).products[0]?.totalStock)
      .toBe(47);
  });

  it('switches the retail mode for both tills, opens a second shop and goes there', async () => {
    await backToIndex();
    await openSection('业务设置');
    await owner.reach('启用零售模式（禁用挂账与核销）');
    await owner.press('Space', 'Enter');
    await owner.press('Tab', 'Enter');
    await page.getByLabel('启用零售积分').waitFor();
    // Nothing was pressed on the cashier's till, so the mode has to reach it from the owner's
    // change.
    await expect.poll(async () => (await cashier.ask('readTill')).confirmedRetailMode).toBe(true);
    await expect.poll(async () => (await owner.ask('readTill')).confirmedRetailMode).toBe(true);

    await backToIndex();
    await openSection('门店管理');
    await type('新门店名称', '二店');
    await owner.press('Enter', 'Enter', 'Tab', 'Enter');
    await page.getByText('新门店已创建').waitFor();
    await backToIndex();
    await openSection('账号与门店');
    await owner.reach('切换到');
    await owner.press('ArrowDown', 'Tab', 'Enter');
    await page.getByText('已切换当前门店为 二店').waitFor();
    await page.getByText('老板 · 二店').waitFor();
  });

  it('lets the cashier go, takes her back and moves her: all that she has sold offline is in the books', async () => {
    const { staff, shops } = await owner.ask('readOrgAdmin');
    const { id = '', shops: [post] = [] } = staff.find(({ name }) => name === '小李') ?? {};
    const { id: roleId = '' } = post?.role ?? {};
    const permissions = ['goods.product.view', 'sales.view', 'sales.create'];
    // Gives back the right to sell that the hiring test took away; the counter stays closed
    // without it.
    await owner.ask('updateOrgRole', { id: roleId, name: '收银员', description: '', permissions });
    // The counter is there again, behind the home screen.
    await till.page.getByLabel('扫码或搜索商品').waitFor({ state: 'attached' });
    // A separate session of the owner, whose commands must get through while the server has left
    // the tills, since `meanwhile` runs before `comeBack`.
    const boss = await business.server.signInElsewhere(OWNER);
    const countSales = async () => (await boss.pull()).rows.sales_orders?.length ?? 0;
    const sales = await countSales();
    const command = boss.client.command.bind(boss.client);
    const inShop = { shopId: boss.shopId };
    const postIn = (shopId = '') => ({ shopRoles: [{ shopId, roleId, isDefault: true }] });
    // The sale is made before the change to the staff but arrives after it. Waiting for exactly
    // one pending sale requires that earlier ones have been sent.
    const sellOffline = async (meanwhile: () => Promise<unknown>) => {
      await business.server.leave();
      await cashier.openCounter();
      await cashier.scan('W66');
      await cashier.checkOut();
      await till.page.getByText('待同步 1 笔').waitFor();
      await meanwhile();
      await business.server.comeBack();
    };

    await sellOffline(async () => {
      // The steps below go on using `id`, so adding the same phone again has to bring back the
      // same member of staff.
      await command('org.deleteStaff', { id }, inShop);
      await command('org.addStaff', { phone: CASHIER, name: '小李', ...postIn(post?.id) }, inShop);
    });
    await cashier.signIn(CASHIER, business.server);
    await expect.poll(countSales).toBe(sales + 1);

    const branch = shops.find(({ name }) => name === '二店')?.id;
    // Her only post is now in the second shop, while the waiting sale was made in the first.
    await sellOffline(() => command('org.updateStaffShopRoles', { id, ...postIn(branch) }, inShop));
    await till.page.getByRole('heading', { name: '当前门店无开单权限' }).waitFor();
    await till.page.getByRole('button', { name: '二店' }).click();
    await till.page.getByText('小李 · 二店').waitFor();
    // Counted once, without polling: the sale must have arrived by the time she has changed shops.
    expect(await countSales()).toBe(sales + 2);
    await owner.ask('deleteStaffMember', id);
    await till.page.getByRole('alert').getByText('您的账号已被移出店铺，请联系店主').waitFor();
  });
});
