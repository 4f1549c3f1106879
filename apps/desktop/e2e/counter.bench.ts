/*
 * Measures how fast the counter reacts, first in a small shop, then in one ten times its size,
 * then in the large one while the server answers late. `measureCounter` plays the same queue of
 * customers each time, so the three sets of times can be compared. At the end a bill of the
 * greatest length is filled to time scrolling and typing. The steps run from top to bottom as the
 * module loads, and each relies on the state that the one before has left.
 */
import { MAX_SALE_LINES } from '@marwinto/shared/documents';
import { report, summarise } from '@marwinto/tools/bench';
import type { Page } from 'playwright-core';
import { openLargeBusiness } from './large-business.ts';
import {
  findGoods,
  percentile95,
  submitCodes,
  timeKey,
  timeScan,
  timeSearches,
  timeTyping,
  watchFrames,
} from './paint-times.ts';
import { User } from './user.ts';

const SALES = 6;
/** Each with several colours and sizes. */
const LONG_BILL = MAX_SALE_LINES;
const SERVER_DELAY_MS = 1000;
const SEARCH_FIELD = '扫码或搜索商品';
const BILL = 'section[aria-label="本单"]';
const FOOT = 'section[aria-label="结算"]';

interface Times {
  readonly searches: readonly number[];
  readonly scans: readonly number[];
  readonly sales: readonly number[];
}

/**
 * The small shop is ended before the large one opens, so the two don't compete for the machine.
 */
const small = await openLargeBusiness({ skus: 10_000, movements: 100_000 });
const smallTimes = await measureCounter(small.page);
await small.end();

const { page, server, end } = await openLargeBusiness({ skus: 100_000, movements: 1_000_000 });
/**
 * The idle page is the yardstick for scrolling and typing further down. A median frame of 16.7 ms
 * makes their limit 25 ms.
 */
const frame = summarise(await page.evaluate(watchFrames, { count: 60 }));
report('a frame of the idle page', frame);

const times = await measureCounter(page);
reportTimes('', times, { searches: 50, scans: 50, sales: 100 });
// The percentile is a single number, so the limit applies to it and not to the median of all
// searches.
report('a keystroke to its results, 95th percentile', summarise([percentile95(times.searches)]), {
  maxMs: 100,
});
for (const [name, key] of [
  ['a keystroke to its results', 'searches'],
  ['the end of a scan to the line', 'scans'],
  ['Ctrl Enter to the completed sale', 'sales'],
] as const) {
  // Ten times the data may cost a fifth more time at most: 30 ms in the small shop allow 36 ms
  // here.
  report(`${name}, ten times the shop`, summarise(times[key]), {
    beside: { name: 'a tenth of it', measured: summarise(smallTimes[key]) },
    maxRatio: 1.2,
  });
}

server.delayAnswers(SERVER_DELAY_MS);
// Searches and scans keep their limits of 50 ms, since they mustn't wait for the server. A sale
// may take the delay on top, 1100 ms in all.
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
report(`scrolling ${LONG_BILL} open styles, 95th percentile`, summarise([percentile95(scrolled)]), { maxMs });
report(
  `typing on ${LONG_BILL} open styles, 95th percentile`,
  summarise([percentile95(await timeTyping(page, SEARCH_FIELD, BILL))]),
  {
    maxMs,
  },
);
await end();

function reportTimes(
  when: string,
  { searches, scans, sales }: Times,
  limits: Record<keyof Times, number>,
): void {
  report(`a keystroke to its results${when}`, summarise(searches), { maxMs: limits.searches });
  report(`the end of a scan to the line${when}`, summarise(scans), { maxMs: limits.scans });
  report(`Ctrl Enter to the completed sale${when}`, summarise(sales), { maxMs: limits.sales });
}

/** Serves a queue of customers: two scans and a sale each, and searches at the end. */
async function measureCounter(page: Page): Promise<Times> {
  const user = new User(page);
  await user.openCounter();
  const goods = await page.evaluate(findGoods, 'single');
  const scans: number[] = [];
  const sales: number[] = [];
  for (let sale = 0; sale < SALES; sale++) {
    // Each sale takes the next two goods of the list, so sale 2 scans those at index 4 and 5.
    for (const each of goods.slice(sale * 2, sale * 2 + 2)) scans.push(await timeScan(page, each, BILL));
    // A sale waits for its prices. Answers come in the order of the questions, so after this one the prices are there.
    await user.ask('catalog', '');
    // This first press isn't timed. The second one is, and it completes the sale.
    await page.keyboard.press('Control+Enter');
    // The message that a bill is booked stays in sight over the next one.
    sales.push(await timeKey(page, 'Control+Enter', FOOT, '开始下一单'));
  }
  return { searches: await timeSearches(page, SEARCH_FIELD), scans, sales };
}

async function fillBill(page: Page): Promise<void> {
  const goods = await page.evaluate(findGoods, 'multi');
  // The shop must have at least this many goods with several SKUs, or the wait below runs out
  // after a minute.
  const codes = goods.slice(0, LONG_BILL).map(({ barcode }) => barcode);
  await page.evaluate(submitCodes, { label: SEARCH_FIELD, codes });
  await page.getByText(`${LONG_BILL} 款`).waitFor({ timeout: 60_000 });
}
