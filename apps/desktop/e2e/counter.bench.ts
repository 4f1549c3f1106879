import { join } from 'node:path';
import { report, summarise } from '@marwinto/tools/bench';
import type { Page } from 'playwright-core';
import { createHome, removeHome, startApplication } from './application.ts';
import { BusinessServer } from './business-server.ts';
import { enlargeCatalog, signIn, waitForHome } from './large-business.ts';
import { User } from './user.ts';

const SALES = 6;
const LONG_BILL = 200;
const SERVER_DELAY_MS = 1000;
/** In Chinese, pinyin and style numbers. */
const KEYWORDS = ['niuzaiku', '衬衫', 'lianyiqun', '1024', '外套', 'weiyi'];
const SEARCH_FIELD = '扫码或搜索商品';
const BILL = 'section[aria-label="本单"]';

interface Times {
  readonly searches: readonly number[];
  readonly scans: readonly number[];
  readonly sales: readonly number[];
}

const small = await openCounter({ skus: 10_000, movements: 100_000 });
const smallTimes = await measureCounter(small.page);
await small.end();

const { page, server, end } = await openCounter({ skus: 100_000, movements: 1_000_000 });
const frame = summarise(await page.evaluate(watchFrames, { count: 60 }));
report('a frame of the idle page', frame);

const times = await measureCounter(page);
reportTimes('', times, { searches: 50, scans: 50, sales: 100 });
report('a keystroke to its results, 95th percentile', summarise([percentile95(times.searches)]), {
  maxMs: 100,
});
for (const [name, key] of [
  ['a keystroke to its results', 'searches'],
  ['the end of a scan to the line', 'scans'],
  ['Ctrl Enter to the completed sale', 'sales'],
] as const) {
  report(`${name}, ten times the shop`, summarise(times[key]), {
    beside: { name: 'a tenth of it', measured: summarise(smallTimes[key]) },
    maxRatio: 1.2,
  });
}

server.delayAnswers(SERVER_DELAY_MS);
reportTimes(' while the server is slow', await measureCounter(page), {
  searches: 50,
  scans: 50,
  sales: 100 + SERVER_DELAY_MS,
});
server.failWith(undefined);

await fillBill(page);
// Half a frame more is a frame that was dropped.
const maxMs = frame.median * 1.5;
const scrolled = await page.evaluate(watchFrames, { count: 150, scrolled: BILL });
report(`scrolling ${LONG_BILL} open lines, 95th percentile`, summarise([percentile95(scrolled)]), { maxMs });
report(
  `typing on ${LONG_BILL} open lines, 95th percentile`,
  summarise([percentile95(await typeOnBill(page))]),
  {
    maxMs,
  },
);
await end();

async function openCounter(size: Parameters<typeof enlargeCatalog>[1]) {
  const home = createHome();
  const server = await BusinessServer.start(join(home, 'lanpu', 'local-server'));
  const start = () => startApplication(home, '--server', server.address);
  await signIn(await start(), server);
  await enlargeCatalog(home, size);
  const { page, close } = await start();
  await waitForHome(page);
  await new User(page).openCounter();
  return {
    page,
    server,
    async end() {
      await close();
      await server.close();
      removeHome(home);
    },
  };
}

function reportTimes(
  when: string,
  { searches, scans, sales }: Times,
  limits: Record<keyof Times, number>,
): void {
  report(`a keystroke to its results${when}`, summarise(searches), { maxMs: limits.searches });
  report(`the end of a scan to the line${when}`, summarise(scans), { maxMs: limits.scans });
  report(`Ctrl Enter to the completed sale${when}`, summarise(sales), { maxMs: limits.sales });
}

/** The road of a queue of customers: two scans and a sale each, and searches at the end. */
async function measureCounter(page: Page): Promise<Times> {
  const user = new User(page);
  const goods = await page.evaluate(findGoods, 'single');
  const scans: number[] = [];
  const sales: number[] = [];
  for (let sale = 0; sale < SALES; sale++) {
    for (const { code, barcode } of [goods[sale * 2], goods[sale * 2 + 1]].filter(
      (each) => each !== undefined,
    )) {
      scans.push(await timeKey(page, 'Enter', `${BILL} li`, code, () => page.keyboard.type(barcode)));
    }
    // Nothing is sold before its price is known, and answers come in the order of the questions.
    await user.ask('catalog', '');
    await page.keyboard.press('Control+Enter');
    sales.push(await timeKey(page, 'Control+Enter', 'main', '销售开单已记账并保存'));
  }
  return { searches: await measureSearches(page), scans, sales };
}

async function measureSearches(page: Page): Promise<readonly number[]> {
  const search = page.getByLabel(SEARCH_FIELD);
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

/** From a key to the paint of a text that it brings about, as the page itself sees it. */
async function timeKey(
  page: Page,
  key: string,
  selector: string,
  text: string,
  before = async (): Promise<void> => undefined,
): Promise<number> {
  await before();
  await page.evaluate(watchText, { selector, text });
  await page.keyboard.press(key);
  return await page.evaluate(() => globalThis.painted);
}

async function fillBill(page: Page): Promise<void> {
  const goods = await page.evaluate(findGoods, 'multi');
  const codes = goods.slice(0, LONG_BILL).map(({ barcode }) => barcode);
  await page.evaluate(submitCodes, { label: SEARCH_FIELD, codes });
  await page.getByText(`${LONG_BILL} 款`).waitFor({ timeout: 60_000 });
}

async function typeOnBill(page: Page): Promise<readonly number[]> {
  await page.getByLabel(SEARCH_FIELD).press('ArrowDown');
  await page.locator(`${BILL} li input:focus`).waitFor();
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

function percentile95(times: readonly number[]): number {
  return times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.95)] ?? Number.NaN;
}

declare global {
  var painted: Promise<number>;
  var paints: number[];
}

interface Goods {
  readonly code: string;
  readonly barcode: string;
}

/** Runs in the page, as all that follows: products with a hang tag that a scanner reads. */
async function findGoods(specMode: string): Promise<readonly Goods[]> {
  type Found = { readonly products: readonly (Goods & { readonly specMode: string })[] };
  const { products } = (await desktop.request('account', 'searchProducts', '', { limit: 1500 })) as Found;
  return products
    .filter((product) => product.barcode && product.specMode === specMode)
    .map(({ code, barcode }) => ({ code, barcode }));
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
    setTimeout(
      () =>
        reject(
          new Error(`No "${text}" in: ${document.querySelector('section[aria-label="本单"]')?.textContent}`),
        ),
      10_000,
    );
    addEventListener('keydown', note, true);
    observer.observe(document.body, { subtree: true, childList: true, characterData: true });
  });
}

/** Each letter counts: the list tells for which words its products were found, also if they are the same as before. */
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
  }).observe(document.body, { subtree: true, attributeFilter: ['data-products'] });
}

/** All in one go: the search takes them one after the other. */
async function submitCodes({ label, codes }: { label: string; codes: readonly string[] }): Promise<void> {
  const field = document.querySelector<HTMLInputElement>(`input[aria-label="${label}"]`);
  if (!field) throw new Error(`No field "${label}"`);
  const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value') ?? {};
  for (const code of codes) {
    // Past React's own property, or it would see no change.
    set?.call(field, code);
    field.dispatchEvent(new Event('input', { bubbles: true }));
    await new Promise((resolve) => setTimeout(resolve));
    field.form?.requestSubmit();
  }
}

/** With a selector, its list moves by a line in each frame, as under a wheel that is turned fast. */
function watchFrames({ count, scrolled }: { count: number; scrolled?: string }): Promise<number[]> {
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
