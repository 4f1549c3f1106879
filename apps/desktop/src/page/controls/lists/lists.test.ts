import type { Page } from 'playwright-core';
import { describe, expect, it } from 'vitest';
import { openScenes } from '../../testing/open-scenes.ts';

const screens = openScenes(import.meta.dirname, 'lists.scenes.tsx');

describe('a list of ten thousand', () => {
  const list = (page: Page) => page.getByRole('listbox', { name: '单据列表' });

  it('moves its choice by keys and keeps it in sight', async () => {
    const page = await screens.show('一万张单据');
    await list(page).focus();
    const places: string[] = [];
    for (const key of ['ArrowDown', 'End', 'PageUp', 'Home', 'ArrowUp']) {
      await page.keyboard.press(key);
      const option = list(page).getByRole('option', { selected: true });
      await option.waitFor();
      const isInSight = await option.evaluate((row) => {
        const inner = row.getBoundingClientRect();
        const outer = row.parentElement?.getBoundingClientRect();
        return outer !== undefined && inner.top >= outer.top + 27 && inner.bottom <= outer.bottom + 1;
      });
      places.push(
        `${key}: ${await page.getByRole('region', { name: /单 SO/ }).getAttribute('aria-label')} ${isInSight}`,
      );
    }
    expect(places).toEqual([
      'ArrowDown: 进货单 SO-9997 true',
      'End: 进货单 SO-1 true',
      'PageUp: 销售单 SO-18 true',
      'Home: 销售单 SO-10000 true',
      'ArrowUp: 销售单 SO-10000 true',
    ]);
  });

  it('keeps the heading of what is in sight at its top, and renders little more than that', async () => {
    const page = await screens.show('一万张单据');
    const read = () =>
      list(page).evaluate((element) => {
        const { left, top } = element.getBoundingClientRect();
        return [document.elementFromPoint(left + 20, top + 12)?.textContent, element.children.length < 60];
      });
    expect(await read()).toEqual(['昨天', true]);
    await list(page).evaluate((element) => element.scrollTo(0, 170_000));
    await expect.poll(read).toEqual(['122 天前', true]);
  });
});
