/*
 * Measures the stock pages of a shop with 100,000 SKUs: opening them, searching them, and then
 * scrolling and typing on a long count. `fillCount` puts the count on the page and returns its
 * real size for the names of the reports. It has to run before the frames are timed.
 */
import { report, summarise } from '@marwinto/tools/bench';
import type { Page } from 'playwright-core';
import { openLargeBusiness } from './large-business.ts';
import {
  findGoods,
  percentile95,
  submitCodes,
  timeOpenings,
  timeSearches,
  timeTyping,
  watchFrames,
} from './paint-times.ts';

const COUNTED_SKUS = 5000;
const SEARCH_FIELD = '扫码或搜索商品';
const COUNT = 'section[aria-label="盘点单"]';

const { page, end } = await openLargeBusiness({ skus: 100_000, movements: 1_000_000 });

const openings = await timeOpenings(page, 'Control+5', '件');
report('Ctrl 5 to the stock of 100,000 SKUs', summarise(openings), { maxMs: 100 });
const searches = await timeSearches(page, '扫码，或输入款号、拼音');
report('a keystroke to the stock that it finds', summarise(searches), { maxMs: 50 });

const skus = await fillCount(page);
/**
 * Taken with the full count on the page but at rest. A median of 16.7 ms gives a limit of 25 ms.
 */
const frame = summarise(await page.evaluate(watchFrames, { count: 60 }));
// Half a frame more is a frame that was dropped.
const maxMs = frame.median * 1.5;
const scrolled = await page.evaluate(watchFrames, { count: 150, scrolled: COUNT });
report(`scrolling a count of ${skus} SKUs, 95th percentile`, summarise([percentile95(scrolled)]), { maxMs });
const typed = await timeTyping(page, SEARCH_FIELD, COUNT);
report(`typing on a count of ${skus} SKUs, 95th percentile`, summarise([percentile95(typed)]), { maxMs });
await end();

/** Resolves with the number of SKUs on the count. */
async function fillCount(page: Page): Promise<number> {
  await page.getByRole('tab', { name: '盘点', exact: true }).click();
  const codes: string[] = [];
  let skus = 0;
  for (const { barcode, skuCount } of await page.evaluate(findGoods, 'multi')) {
    // Whole goods are added, so the count may pass the target: at 12 SKUs each, 417 goods make
    // 5004.
    if (skus >= COUNTED_SKUS) break;
    codes.push(barcode);
    skus += skuCount;
  }
  await page.evaluate(submitCodes, { label: SEARCH_FIELD, codes });
  // The page shows the number of goods, not of SKUs, so the wait is for the number of codes.
  await page.getByText(`${codes.length} 款`).waitFor({ timeout: 120_000 });
  return skus;
}
