import type { Page } from 'playwright-core';
import { waitForHome } from './large-business.ts';

/** Measures how long users wait for what they see, with the page's own clock. */

const OPENINGS = 5;
/** Words in Chinese, pinyin and style numbers. */
const KEYWORDS = ['niuzaiku', '衬衫', 'lianyiqun', '1024', '外套', 'weiyi'];

/** The time from a key to the paint of a text that it brings about. */
export async function timeKey(
  page: Page,
  key: string,
  selector: string,
  text: string,
  typedBefore?: Promise<unknown>,
): Promise<number> {
  await typedBefore;
  await page.evaluate(watchText, { selector, text });
  await page.keyboard.press(key);
  return await page.evaluate(() => globalThis.painted);
}

/** The time from the end of a scan to its line on a bill. */
export async function timeScan(page: Page, { code, barcode }: Goods, bill: string): Promise<number> {
  const { keyboard } = page;
  // All at once, because a busy machine would pause between single keys as no scanner does.
  const typed = Promise.all([...barcode].flatMap((key) => [keyboard.down(key), keyboard.up(key)]));
  return await timeKey(page, 'Enter', `${bill} li`, code, typed);
}

/** The times from the key of a workspace to the paint of its list with the text in it, each in a new page. */
export async function timeOpenings(page: Page, key: string, text: string): Promise<readonly number[]> {
  const times: number[] = [];
  for (let opening = 0; opening < OPENINGS; opening++) {
    await page.reload();
    await waitForHome(page);
    times.push(await timeKey(page, key, '[data-found] li', text));
  }
  return times;
}

/** The times from each letter of some words to the paint of what it finds. */
export async function timeSearches(page: Page, label: string): Promise<readonly number[]> {
  const search = page.getByLabel(label).filter({ visible: true });
  await page.evaluate(watchSearch);
  for (const keyword of KEYWORDS) {
    await search.fill('');
    await page.waitForTimeout(300);
    await search.pressSequentially(keyword, { delay: 120 });
    await page.waitForTimeout(500);
  }
  await search.fill('');
  return await page.evaluate(() => globalThis.paints);
}

/** The frames while somebody types one quantity after the other. */
export async function timeTyping(page: Page, searchLabel: string, bill: string): Promise<readonly number[]> {
  await page.getByLabel(searchLabel).filter({ visible: true }).press('ArrowDown');
  await page.locator(`${bill} li input:focus`).waitFor();
  let isWatching = true;
  const frames = page.evaluate(watchFrames, { count: 150 }).finally(() => {
    isWatching = false;
  });
  while (isWatching) {
    await page.keyboard.press('1');
    await page.keyboard.press('ArrowDown');
    await page.waitForTimeout(80);
  }
  return await frames;
}

export function percentile95(times: readonly number[]): number {
  return times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.95)] ?? Number.NaN;
}

declare global {
  var painted: Promise<number>;
  var paints: number[];
}

export interface Goods {
  readonly code: string;
  readonly barcode: string;
  readonly skuCount: number;
}

/** Runs in the page, as all that follows: products with a hang tag that a scanner reads. */
export async function findGoods(specMode: string): Promise<readonly Goods[]> {
  type Found = {
    readonly products: readonly (Goods & { readonly specMode: string; readonly skus: readonly unknown[] })[];
  };
  const { products } = (await desktop.request('account', 'searchProducts', '', { limit: 1500 })) as Found;
  return products
    .filter((product) => product.barcode && product.specMode === specMode)
    .map(({ code, barcode, skus }) => ({ code, barcode, skuCount: skus.length }));
}

/** The time of the home screen. Looks in every frame, because a test that waits for a text looks ever more seldom. */
export function findHome(): Promise<number> {
  return new Promise((resolve) => {
    const look = (): void => {
      const home = document.querySelector('section[aria-label="首页销售预览"]');
      if (home?.textContent?.includes('今日已开')) setTimeout(() => resolve(Date.now()));
      else requestAnimationFrame(look);
    };
    look();
  });
}

function watchText({ selector, text }: { selector: string; text: string }): void {
  globalThis.painted = new Promise((resolve, reject) => {
    let pressedAt = 0;
    const note = (event: KeyboardEvent): void => {
      pressedAt = event.timeStamp;
    };
    const observer = new MutationObserver(() => {
      const places = [...document.querySelectorAll(selector)];
      if (pressedAt === 0 || !places.some(({ textContent }) => textContent?.includes(text))) return;
      observer.disconnect();
      removeEventListener('keydown', note, true);
      requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - pressedAt)));
    });
    // A refused sale must end the run, and say why.
    setTimeout(() => {
      const shown = [...document.querySelectorAll('main')].find((each) => each.checkVisibility());
      reject(new Error(`No "${text}" in: ${shown?.textContent}`));
    }, 10_000);
    addEventListener('keydown', note, true);
    observer.observe(document.body, { subtree: true, childList: true, characterData: true });
  });
}

/** Watches for which words the list was filtered, because the products may be the same as before. */
function watchSearch(): void {
  globalThis.paints = [];
  let pressedAt = 0;
  addEventListener(
    'keydown',
    (event) => {
      pressedAt = event.timeStamp;
    },
    true,
  );
  new MutationObserver(() => {
    const startedAt = pressedAt;
    pressedAt = 0;
    if (startedAt === 0) return;
    requestAnimationFrame(() => setTimeout(() => globalThis.paints.push(performance.now() - startedAt)));
  }).observe(document.body, { subtree: true, attributeFilter: ['data-products', 'data-found'] });
}

/** Submits all codes at once. The search takes them one after the other. */
export async function submitCodes({
  label,
  codes,
}: {
  label: string;
  codes: readonly string[];
}): Promise<void> {
  const fields = [...document.querySelectorAll<HTMLInputElement>(`input[aria-label="${label}"]`)];
  const field = fields.find((each) => each.checkVisibility());
  if (!field) throw new Error(`No field "${label}"`);
  const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value') ?? {};
  for (const code of codes) {
    // Sets the value past React's own property, or it would see no change.
    set?.call(field, code);
    field.dispatchEvent(new Event('input', { bubbles: true }));
    await new Promise((resolve) => setTimeout(resolve));
    field.form?.requestSubmit();
  }
}

/** The times between frames. With a selector, its list scrolls a line in each, like under a fast-turned wheel. */
export function watchFrames({ count, scrolled }: { count: number; scrolled?: string }): Promise<number[]> {
  const list = scrolled && document.querySelector(`${scrolled} li`)?.parentElement;
  return new Promise((resolve) => {
    const times: number[] = [];
    let last = 0;
    const draw = (at: number): void => {
      if (last > 0) times.push(at - last);
      last = at;
      if (list) list.scrollBy(0, 100);
      if (times.length < count) requestAnimationFrame(draw);
      else resolve(times);
    };
    requestAnimationFrame(draw);
  });
}
