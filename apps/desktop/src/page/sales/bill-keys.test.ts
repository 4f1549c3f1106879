import { expect, it } from 'vitest';
import { openScenes } from '../testing/open-scenes.ts';
import { focused, press } from './testing/hands.ts';

const screens = openScenes(import.meta.dirname, 'counter.scenes.tsx');

it('the arrow keys lead out of the sizes of an open line to the lines around it', async () => {
  const page = await screens.show('一单商品');
  const line = page.locator('li', { hasText: 'M307 加绒连帽卫衣' }).last();
  await line.getByRole('tab').last().click();
  await line.getByRole('textbox', { name: /数量$/ }).last().focus();
  await press(page, 'ArrowDown');
  await expect.poll(() => focused(page)).toBe('T118 纯棉圆领T恤数量');
});

it('a product that is on the bill already gets the keys, however far its line is', async () => {
  const page = await screens.show('一单商品');
  await page.getByText(/^9 款/).waitFor();
  const list = page.locator('ol');
  await list.evaluate((element) => {
    element.style.maxHeight = '40px';
    for (const line of element.children) (line as HTMLElement).style.marginBottom = '900px';
  });
  await page.getByLabel('扫码或搜索商品').focus();
  await page.keyboard.type('Y613', { delay: 60 });
  await press(page, 'Enter');
  await expect.poll(() => focused(page)).toBe('雾蓝M数量');
  // The line stays drawn once the list has followed the keys.
  await page.waitForTimeout(200);
  expect(await focused(page)).toBe('雾蓝M数量');
});

it('down from the search leads to the first line, however far the bill was scrolled', async () => {
  const page = await screens.show('一单商品');
  const list = page.locator('ol');
  const first = list.locator('li:has([data-product])').first();
  const field = first.getByRole('textbox', { name: /数量$/ }).nth(1);
  await field.waitFor();
  const name = await field.getAttribute('aria-label');
  await list.evaluate((element) => {
    element.style.maxHeight = '40px';
    for (const line of element.children) (line as HTMLElement).style.marginBottom = '900px';
    element.scrollTop = element.scrollHeight;
  });
  await field.waitFor({ state: 'detached' });
  await page.getByLabel('扫码或搜索商品').focus();
  await press(page, 'ArrowDown');
  await expect.poll(() => focused(page)).toBe(name);
});
