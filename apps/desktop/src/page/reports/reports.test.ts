/*
 * Drives the report scenes in a browser and checks what a user sees and which reads the page
 * makes. A test shows a scene, in some cases with answers of its own, acts by role and label, and
 * then waits for text or polls. Recorded calls, fetched by name, tell how often something was read
 * and with which arguments. The expected sums and counts come from the fixtures, so a changed
 * fixture changes them here too.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { openScenes } from '../testing/open-scenes.ts';
import { STAFF_DOCUMENTS } from './testing/reports.ts';

const screens = openScenes(import.meta.dirname, 'reports.scenes.tsx');
/**
 * Without exact, a name would also match buttons that merely contain it.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

it('shows how the sums are made up', async () => {
  const page = await screens.show('经营报表');
  const sumsOf = (title: string) =>
    page.locator('section', { has: page.getByRole('heading', { name: title, exact: true }) }).innerText();
  // The text of a section is read once, without retrying, so the figures must have arrived before.
  await page.getByText('供应商进货排行').waitFor();
  // The fixture holds the net 625,440 and the returns 12,960; the page has to add them up to
  // 638,400. Whitespace is removed because the layout decides where it falls.
  expect((await sumsOf('进货')).replaceAll(/\s/g, '')).toContain(
    '进货¥638,400.00退货−¥12,960.00进货净额¥625,440.00',
  );
  expect((await sumsOf('库存')).replaceAll(/\s/g, '')).toContain('数量18,432件');
});

it('marks the period of the figures, whatever is typed', async () => {
  const page = await screens.show('经营报表');
  const marked = page.getByRole('group', { name: '期间' }).locator('[aria-pressed="true"]');
  // A typed day doesn't count until 查询 is pressed. The tab therefore still marks today, and only
  // the query turns the typed 1 December into this month.
  await page.getByLabel('开始日期').fill('2026-12-01');
  await page.getByRole('tab', { name: '当日' }).click();
  expect(await marked.innerText()).toBe('今天');
  await press(page, '查询');
  await expect.poll(() => marked.innerText()).toBe('本月');
});

it('opens a seller into bills, and shows nobody those of another', async () => {
  // Holds back the bills of u1 until those of u2 are on the page, so that the answers arrive in
  // the opposite order of the clicks.
  const first = Promise.withResolvers<void>();
  const page = await screens.show('经营报表', {
    async staffDocuments({ staffId }) {
      if (staffId === 'u1') await first.promise;
      return STAFF_DOCUMENTS.map((bill) => ({ ...bill, customerName: `${staffId} 的客户` }));
    },
  });
  await press(page, '周敏');
  await press(page, '陈立');
  await page.getByRole('table', { name: '陈立' }).getByText('u2 的客户').first().waitFor();
  first.resolve();
  // Absence can't be waited for, so the late answer gets a moment in which it could wrongly
  // appear.
  await page.waitForTimeout(100);
  expect(await page.getByText('u1 的客户').count()).toBe(0);
});

it('tells why the bills of a seller are missing', async () => {
  // The cause says just "x"; the alert has to carry a sentence that the user understands.
  const page = await screens.show('经营报表', { staffDocuments: () => Promise.reject(new Error('x')) });
  await press(page, '周敏');
  await page.getByRole('alert').getByText('店员单据读取失败，请稍后重试').waitFor();
});

it('opens the money into its flows, page by page, and each flow into its document', async () => {
  const page = await screens.show('经营报表');
  await press(page, '本月');
  await press(page, '账户变动明细');
  const flows = page.getByRole('list', { name: '账户变动明细' });
  await press(page, '更多资金明细');
  // Two pages of 4 flows make 8 rows. The direct child selector leaves out items nested within a
  // row.
  await expect.poll(() => flows.locator('> li').count()).toBe(8);
  expect(await page.getByText('更多资金明细').count()).toBe(0);
  // The first read has no cursor, and the second passes on the one that came with the first page.
  expect(await screens.calls('accountFlows')).toMatchObject([
    [{ startDay: '2026-12-01', endDay: '2026-12-23' }],
    [{ cursor: { receipt: 2, payment: 1, expense: 1 } }],
  ]);
  await flows.getByRole('button', { name: '查看原单' }).first().click();
  await page
    .getByLabel('资金原单')
    .getByText('杭州丽人坊 陈秀兰 · ¥5,000.00 · 微信 货到后补齐尾款')
    .waitFor();
  // Another period has other account flows.
  await press(page, '今天');
  // A new period closes the list instead of reading it again, unlike a repeated query for the same
  // period.
  await flows.waitFor({ state: 'detached' });
});

it('what is open follows the figures above it', async () => {
  const page = await screens.show('经营报表');
  await press(page, '开单');
  await press(page, '账户变动明细');
  await press(page, '更多资金明细');
  await press(page, '供应商进货排行');
  await page.getByRole('table', { name: '开单明细' }).getByText('¥1,286,430.00').waitFor();
  const reads = async () =>
    Promise.all(
      ['figureDocuments', 'accountFlows', 'purchaseBreakdown'].map(
        async (name) => (await screens.calls(name)).length,
      ),
    );
  expect(await reads()).toEqual([1, 2, 1]);
  // Other tills have sold and paid something meanwhile.
  await press(page, '查询');
  // The flows are read twice more, since two pages were open and the refresh has to bring back 8
  // rows. The other details take one read each.
  await expect.poll(reads).toEqual([2, 4, 2]);
  await expect.poll(() => page.getByRole('list', { name: '账户变动明细' }).locator('> li').count()).toBe(8);
});

it('says that a period has no purchases', async () => {
  const page = await screens.show('经营报表', {
    purchaseBreakdown: async () => ({ suppliers: [], orders: [] }),
  });
  await press(page, '供应商进货排行');
  await page.getByText('期间暂无供应商进货').waitFor();
  await page.getByText('期间暂无采购订单').waitFor();
});

it('ranks by what is asked for, and opens a style into its bills', async () => {
  const page = await screens.show('畅销滞销');
  await press(page, '按件数');
  const headings = page.getByRole('table', { name: '畅销' }).getByRole('columnheader');
  await expect.poll(() => headings.allInnerTexts()).toContain('件数');
  // The chosen measure moves to the front of the figures, behind the four leading columns.
  await expect
    .poll(async () => (await headings.allInnerTexts()).slice(4))
    .toEqual(['件数', '销售额', '毛利', '库存']);
  // The right edges of the headings show whether opening a row shifts the columns.
  const edges = () =>
    headings.evaluateAll((cells) => cells.map((cell) => cell.getBoundingClientRect().right));
  const closed = await edges();
  await press(page, 'M307 加绒连帽卫衣');
  await page.getByRole('button', { name: 'SO-20261223-110524-4em' }).waitFor();
  expect(await edges()).toEqual(closed);
  expect(await screens.calls('productDocuments')).toEqual([
    [{ startDay: '2026-12-23', endDay: '2026-12-23', productBusinessId: 'M307 加绒连帽卫衣' }],
  ]);
});

it('names a bill that does not add up beside the figures', async () => {
  const page = await screens.show('单据有误');
  await page.getByRole('alert').getByText('SO-20261221-151203-9hd').waitFor();
  await page.getByRole('heading', { name: '店员业绩' }).waitFor();
});

it('takes the arrival days with Enter', async () => {
  const page = await screens.show('畅销滞销');
  await press(page, '滞销');
  await page.getByLabel('最小到货天数').fill('90');
  await page.getByLabel('最大到货天数').fill('');
  await page.keyboard.press('Enter');
  // The emptied maximum follows the minimum, so 90 and nothing are asked for as 90 to 90, not as
  // 90 to the former 60.
  await expect
    .poll(async () => (await screens.calls('readSellerRanking')).at(-1))
    .toMatchObject([{ arrivalDaysMin: 90, arrivalDaysMax: 90 }]);
});
