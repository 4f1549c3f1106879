/*
 * Opens the gallery's scenes in a real browser and measures each one there. The first suite goes
 * through them by group, in two schemes and window sizes, and looks for faint text and overflow.
 * The last test looks for figures too far from their names in a very wide window. The functions at
 * the end are handed to `page.evaluate`, so they can use only their argument and what the page
 * itself has.
 */
import { globSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { beforeAll, describe, expect, it } from 'vitest';
import { findFaintTexts } from '../../e2e/contrast.ts';
import { openScenes } from '../page/testing/open-scenes.ts';

const screens = openScenes(import.meta.dirname, 'all-scenes.ts');
const files = globSync('**/*.scenes.tsx', { cwd: join(import.meta.dirname, '..', 'page') });
/**
 * Yields the same names as the groups in all-scenes.ts, also from Windows paths:
 * `controls\parts.scenes.tsx` becomes `controls/parts`.
 */
const groups = files.map((file) => file.replaceAll('\\', '/').replace('.scenes.tsx', '')).sort();

describe.each([
  ['light', 1280, 800],
  ['dark', 1024, 700],
] as const)('in the %s at %i x %i', (colorScheme, width, height) => {
  // One page serves all groups of a suite; `showAtRest` switches its scene in place.
  let page: Page;
  beforeAll(async () => {
    page = await screens.show('controls/parts/小件', {}, { colorScheme, width, height });
  });

  it.each(groups)('every scene of %s is legible and within its window', async (group) => {
    const all = await page.evaluate(() => sceneNames);
    const names = all.filter((name) => name.startsWith(`${group}/`));
    // Without this, a group that matches no scene would pass with nothing checked.
    expect(names).not.toEqual([]);
    // Faults are collected rather than thrown, so one run names every failing scene.
    const faults: Record<string, unknown> = {};
    for (const name of names) {
      const size = await page.evaluate(showAtRest, name);
      const faint = await page.evaluate(findFaintTexts);
      if (faint.length > 0 || String(size) !== String([width, height])) faults[name] = { faint, size };
    }
    expect(faults).toEqual({});
  });
});

// A window 2560 wide, less its sidebar.
it('the eye can follow every line from its name to its figure in the widest window', async () => {
  const page = await screens.show('controls/parts/小件', {}, { width: 2384, height: 1440 });
  const faults: Record<string, readonly string[]> = {};
  for (const name of await page.evaluate(() => sceneNames)) {
    await page.evaluate(showAtRest, name);
    const far = await page.evaluate(findFarFigures);
    if (far.length > 0) faults[name] = far;
  }
  expect(faults).toEqual({});
});

/** The lines whose name and figure stand too far apart. Runs in the page. */
function findFarFigures(): readonly string[] {
  // Measures the text itself, as the box of a cell may be much wider.
  const placeOf = (element: Element) => {
    const text = document.createRange();
    text.selectNodeContents(element);
    return text.getBoundingClientRect();
  };
  return [...document.querySelectorAll('main :is(li, tr)')].flatMap((line) => {
    const name = line.querySelector(':is(b, th):not(:empty)');
    const figure = line.querySelector('data');
    if (!name || !figure) return [];
    const gap = placeOf(figure).left - placeOf(name).right;
    // A name ending at 300 and a figure starting at 1450 leave 1150, which is reported.
    return gap < 1100 ? [] : [`${name.textContent}: ${gap.toFixed()}`];
  });
}

/** Resolves with the size of the scene once its own answers are there. Runs in the page. */
async function showAtRest(name: string): Promise<readonly number[]> {
  changeScene(name);
  await new Promise((resolve) => requestIdleCallback(resolve));
  return [document.body.scrollWidth, document.body.scrollHeight];
}
