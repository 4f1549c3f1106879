import type { Page } from 'playwright-core';
import { describe, expect, it } from 'vitest';
import { openScenes } from '../../testing/open-scenes.ts';

const screens = openScenes(import.meta.dirname, 'bill.scenes.tsx');
const focused = (page: Page) =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent,
  );

async function press(page: Page, keys: string): Promise<string | null | undefined> {
  for (const key of keys.split(' ')) await page.keyboard.press(key);
  return await focused(page);
}

it('the arrow keys lead through the sizes of a colour and on to the next one', async () => {
  const page = await screens.show('一单商品');
  await page.getByRole('textbox', { name: '藏青XL数量' }).focus();
  for (const [keys, place] of [
    ['ArrowDown', '藏青2XL数量'],
    ['ArrowDown', '米白M数量'],
    ['ArrowUp', '米白每码数量'],
    ['ArrowUp', '藏青2XL数量'],
    ['ArrowRight', '藏青2XL单价'],
    ['PageDown', '米白2XL单价'],
    ['ArrowLeft', '米白2XL数量'],
  ] as const) {
    expect(await press(page, keys), keys).toBe(place);
  }
  expect(await press(page, 'ArrowLeft')).toContain('米白');
  expect(await press(page, 'End ArrowRight')).toBe('黑色M数量');
});

it('what is typed into a size counts at once in its colour, its line and its sum', async () => {
  const page = await screens.show('一单商品');
  await page.getByRole('textbox', { name: '藏青M数量' }).focus();
  await page.keyboard.type('100');
  expect(await page.getByRole('tab', { name: /藏青/ }).textContent()).toBe('藏青1001210·122');
  await page.getByText('¥14,110.00').waitFor();
});

describe('Ctrl Enter', () => {
  const watch = (page: Page) =>
    page.getByRole('button', { name: /结账收银/ }).evaluate((corner: HTMLElement) => {
      corner.addEventListener('click', () => {
        corner.title = `${corner.title}已结账`;
      });
    });
  const clicks = (page: Page) => page.getByRole('button', { name: /结账收银/ }).getAttribute('title');

  it('presses the corner from the foot, and leads to it from elsewhere', async () => {
    const page = await screens.show('一单商品');
    await watch(page);
    await page.getByLabel('扫码或搜索商品').focus();
    expect(await press(page, 'Control+Enter')).toContain('结账收银');
    expect(await clicks(page)).toBe(null);
    await page.getByLabel('备注').focus();
    await press(page, 'Control+Enter');
    expect(await clicks(page)).toBe('已结账');
  });
});

it('one of a few is chosen by the arrow keys, and Tab passes by the others', async () => {
  const page = await screens.show('一单商品');
  await page.getByRole('radio', { name: '微信' }).focus();
  expect(await press(page, 'ArrowRight ArrowRight ArrowRight')).toBe('现金');
  expect(await page.getByRole('radio', { checked: true }).textContent()).toBe('现金');
  expect(await press(page, 'Tab')).not.toBe('微信');
});

it('magnified, the window scrolls to the sums that it has no room for, and by itself to the total', async () => {
  const page = await screens.show('一单商品', {}, { width: 683, height: 467 });
  const cutOff = await page.locator('ol').evaluate((bill) => bill.scrollWidth - bill.clientWidth);
  expect(cutOff).toBe(0);
  const sum = page.getByRole('button', { name: /结账收银/ }).locator('data');
  await page.getByLabel('扫码或搜索商品').focus();
  await expect.poll(() => sum.evaluate((figure) => figure.getBoundingClientRect().right)).toBeLessThan(683);
});

it('what narrows a list is pressed beside its words too', async () => {
  const page = await screens.show('一单商品');
  const filter = page.getByRole('group', { name: '筛选商品' }).getByRole('button').nth(1);
  const { x = 0, y = 0 } = (await filter.boundingBox()) ?? {};
  await page.mouse.click(x - 4, y - 4);
  expect(await filter.getAttribute('aria-pressed')).toBe('true');
});
