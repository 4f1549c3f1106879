import { expect, it } from 'vitest';
import { findFaintTexts } from '../../e2e/contrast.ts';
import { openScenes } from '../page/testing/open-scenes.ts';

const screens = openScenes(import.meta.dirname, 'all-scenes.ts');

it.each([
  ['light', 1280, 800],
  ['dark', 1024, 700],
] as const)(
  'every scene is legible and within its window in the %s at %i x %i',
  async (colorScheme, width, height) => {
    const page = await screens.show('parts/小件', {}, { colorScheme, width, height });
    const faults: Record<string, unknown> = {};
    for (const name of await page.evaluate(() => sceneNames)) {
      await page.evaluate((next) => changeScene(next), name);
      const faint = await page.evaluate(findFaintTexts);
      const size = await page.evaluate(() => [document.body.scrollWidth, document.body.scrollHeight]);
      if (faint.length > 0 || String(size) !== String([width, height])) faults[name] = { faint, size };
    }
    expect(faults).toEqual({});
  },
);
