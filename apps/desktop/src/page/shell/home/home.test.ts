import { join } from 'node:path';
import { expect, it } from 'vitest';
import { DASHBOARD } from '../../reports/testing/reports.ts';
import { openScenes } from '../../testing/open-scenes.ts';
import { TILL_STATE } from '../../testing/till.ts';

const screens = openScenes(join(import.meta.dirname, '..'), 'app-shell.scenes.tsx');
const cashier = openScenes(import.meta.dirname, 'home.scenes.tsx');

it('leads from a figure to the report of its day', async () => {
  const page = await screens.show('首页', { readBusinessReports: () => new Promise(() => undefined) });
  await page.getByText('今日已开 86 单').waitFor();
  await page.getByRole('button', { name: '今日净销量' }).click();
  await page.getByRole('form', { name: '经营报表' }).getByRole('textbox', { name: '结束日期' }).waitFor();
  await expect
    .poll(() => screens.calls('readBusinessReports'))
    .toMatchObject([[{ startDay: '2026-12-23', endDay: '2026-12-23' }]]);
});

it('offers no way that the user may not go, and no figure that he may not see', async () => {
  const page = await cashier.show('收银员');
  await page.getByText(TILL_STATE.today).waitFor();
  expect(await page.getByText('****').count()).toBe(0);
  expect(await page.getByRole('button').allInnerTexts()).toEqual([expect.stringContaining('开单收银')]);
});

it('leads to the first goods as long as there is nothing to sell', async () => {
  const page = await screens.show('首页', {
    readTodayDashboard: async () => ({ ...DASHBOARD, currentTotalStock: 0 }),
    archiveProductPage: async () => ({ items: [] }),
  });
  const corner = page.getByRole('group', { name: '常用业务入口' }).getByRole('button').last();
  await corner.getByText('添加商品').waitFor();
  await expect.poll(() => corner.evaluate((button) => button === document.activeElement)).toBe(true);
});

it('names a bill that does not add up beside the figures', async () => {
  const doubt = '单据 SO-1 的合计与明细不一致，请核对';
  const page = await screens.show('首页', { readTodayDashboard: async () => ({ ...DASHBOARD, doubt }) });
  await page.getByRole('alert').getByText(doubt).waitFor();
  await page.getByText('今日已开 86 单').waitFor();
});

it('says that the clock is behind what has happened already', async () => {
  const page = await screens.show('首页', {
    readTill: async () => ({ ...TILL_STATE, timestamp: Date.now() + 7_200_000 }),
  });
  await page.getByRole('alert').getByText('请校正系统时间').waitFor();
});

it('goes on to the new day while the server is away', async () => {
  const page = await screens.show('首页');
  await page.clock.install({ time: new Date('2026-12-23T23:59:00') });
  let today = '2026-12-23';
  await screens.show('首页', { readTill: async () => ({ ...TILL_STATE, today }) });
  await page.getByText('今日已开 86 单').waitFor();
  today = '2026-12-24';
  await page.clock.fastForward('02:00');
  await expect.poll(() => screens.calls('readTodayDashboard')).toEqual([['2026-12-23'], ['2026-12-24']]);
});
