import type { AiStreamEvent, AnalyticsQuestion } from '@marwinto/shared/bridge';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { openScenes } from '../testing/open-scenes.ts';
import { ASKS_BACK, HISTORY } from './testing/conversation.ts';

const screens = openScenes(import.meta.dirname, 'analytics.scenes.tsx');
const { conversationId } = HISTORY;
const field = (page: Page) => page.getByLabel('经营问题');
const tell = (event: AiStreamEvent, id = conversationId) =>
  screens.emit('analytics-event', { conversationId: id, event });

async function ask(page: Page, question: string): Promise<void> {
  await expect.poll(() => field(page).isEnabled()).toBe(true);
  await field(page).fill(question);
  await page.keyboard.press('Enter');
}

const asked = async () =>
  (await screens.calls('askAnalytics')).map(([question]) => question as AnalyticsQuestion);

it('shows an answer while it is written, and takes a choice as the next question', async () => {
  const { promise, resolve } = Promise.withResolvers<readonly AiStreamEvent[]>();
  const answers = [promise, Promise.resolve([{ type: 'text_delta', delta: '陈秀兰' }, { type: 'done' }])];
  const page = await screens.show('问答', { askAnalytics: async () => (await answers.shift()) as never });
  await ask(page, ' 老客户里谁最近没来拿货？ ');
  await page.getByRole('button', { name: '分析中…' }).waitFor();
  await tell({ type: 'text_delta', delta: '别人的' }, 'd0000000-0000-4000-8000-000000000001');
  for (const event of ASKS_BACK) await tell(event);
  await page.getByText('「最近」按多久算？').waitFor();
  const option = page.getByRole('button', { name: '超过 30 天' });
  expect([await option.isDisabled(), await page.getByText('别人的').count()]).toEqual([true, 0]);

  resolve(ASKS_BACK);
  await expect.poll(() => field(page).inputValue()).toBe('');
  await option.click();
  await page.getByText('陈秀兰').waitFor();
  expect(await option.isDisabled()).toBe(true);
  const reply = {
    type: 'card_reply_turn',
    cardId: '选一个时间',
    selectedId: '30',
    selectedLabel: '超过 30 天',
  };
  expect((await asked())[1]).toMatchObject({
    owner: HISTORY.owner,
    messages: [
      { turn: { text: '老客户里谁最近没来拿货？' } },
      { content: '「最近」按多久算？' },
      { turn: reply },
    ],
  });
  const kept = (await screens.calls('appendAnalyticsMessage')).map(([input]) => Object(input).message);
  expect(kept).toMatchObject([
    { conversationId, role: 'user', content: '老客户里谁最近没来拿货？' },
    { role: 'assistant', content: '「最近」按多久算？', cards: [{ title: '选一个时间' }] },
    { role: 'user', content: '超过 30 天', turn: reply },
    { role: 'assistant', content: '陈秀兰' },
  ]);
});

it.each<[string, readonly AiStreamEvent[] | Error, string]>([
  [
    'breaks off',
    [
      { type: 'text_delta', delta: '本月' },
      { type: 'error', message: '查询超时，请重试' },
    ],
    '查询超时，请重试',
  ],
  ['says nothing', [{ type: 'done' }], '未收到分析结果'],
  ['never comes', new Error('经营分析需要联网'), '经营分析需要联网'],
])('a question whose answer %s stays in the field', async (_, events, message) => {
  const page = await screens.show('问答', {
    askAnalytics: async () => {
      if (events instanceof Error) throw events;
      return events;
    },
  });
  const place = await field(page).boundingBox();
  await ask(page, '今天卖了多少？');
  await page.getByRole('alert').getByText(message).waitFor();
  expect(await field(page).boundingBox()).toEqual(place);
  expect(await field(page).inputValue()).toBe('今天卖了多少？');
  expect(await page.getByRole('listitem').getByText('今天卖了多少？').count()).toBe(0);
  expect(await screens.calls('appendAnalyticsMessage')).toHaveLength(1);
});

it('shows each cell under its heading, the months beside each other, and a sum beside its name', async () => {
  const page = await screens.show('各种卡片');
  const table = (name: string) =>
    page
      .getByRole('listitem')
      .locator('section', { has: page.getByRole('heading', { name }) })
      .evaluate((card) =>
        Array.from(card.querySelectorAll('tr'), ({ cells }) => Array.from(cells, (cell) => cell.textContent)),
      );
  const [headings, ...rows] = await table('欠款客户');
  expect(headings?.slice(0, 3)).toEqual(['客户', '欠款', '1月拿货']);
  expect(rows.map((row) => [row.length, ...row.slice(0, 3), row.at(-1)])).toEqual([
    [13, '郑州梨花潮牌店', '¥16,151.00', '1,096', '2019'],
    [13, '杭州小鹿', '', '12', ''],
  ]);
  expect(await table('和上个月比')).toEqual([
    ['', '上月', '本月', '变化'],
    ['净销售额', '1,020,000', '1,244,390', '+22.0%'],
    ['退货件数', '1,310', '1,280.5', '-2.3%'],
  ]);
  const words = await page.locator('body').innerText();
  expect(words).toMatch(/建议\s+先补 M307 黑色/);
  const topOf = async (text: string) => (await page.getByText(text, { exact: true }).last().boundingBox())?.y;
  expect(await topOf('应收')).toBeCloseTo((await topOf('¥16,151.00')) ?? 0, -1);
  expect(words).toContain('全部门店');
  expect(words).not.toMatch(/mode|confirm|customer_id/);
});

it('begins a long answer at its question, and keeps in sight whose figures a wide table shows', async () => {
  const page = await screens.show('各种卡片', {}, { width: 1024, height: 700 });
  const isSeen = (text: string) =>
    page
      .getByText(text)
      .first()
      .evaluate((element) => {
        const { left, right, top } = element.getBoundingClientRect();
        return element.contains(document.elementFromPoint((left + right) / 2, top + 5));
      });
  await expect.poll(() => isSeen('整体看一下')).toBe(true);
  await page
    .locator('div:has(> table)')
    .first()
    .evaluate((table) => table.scrollBy(1000, 0));
  expect([await isSeen('10月拿货'), await isSeen('郑州梨花潮牌店')]).toEqual([true, true]);
});

it('lets a choice whose answer failed be pressed again', async () => {
  const answers = [
    () => Promise.reject(new Error('请求超时，请稍后重试')),
    async () => [{ type: 'text_delta', delta: '三位' }, { type: 'done' }] as const,
  ];
  const page = await screens.show('选项很多', {
    askAnalytics: async () => (await answers.shift()?.()) ?? [],
  });
  const last = page.getByRole('button', { name: '过去 24 个月' });
  await last.click();
  await page.getByRole('alert').getByText('请求超时，请稍后重试').waitFor();
  await last.click();
  await page.getByText('三位').waitFor();
  expect(await page.getByRole('listitem').getByText('过去 24 个月').count()).toBe(2);
  expect(await last.isDisabled()).toBe(true);
});

it('goes on after long answers and long conversations, and reads again what could not be read', async () => {
  const entry = { role: 'assistant', content: '长'.repeat(30_000) } as const;
  let read = (): Promise<typeof HISTORY> => Promise.reject(new Error('请先完成首次同步'));
  const page = await screens.show('问答', { loadAnalyticsHistory: () => read() });
  await page.getByText('请先完成首次同步').waitFor();
  expect(await field(page).isDisabled()).toBe(true);
  read = async () => ({ ...HISTORY, requestHistory: Array.from({ length: 120 }, () => entry) });
  await page.getByRole('button', { name: '重试' }).click();
  await ask(page, '今天卖了多少？');
  await page.getByText('「最近」按多久算？').waitFor();
  const [question] = await asked();
  expect(question?.messages).toHaveLength(99);
  expect(Object(question?.messages[0]).content).toHaveLength(20_000);
});
