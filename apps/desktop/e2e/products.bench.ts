import { report, summarise } from '@marwinto/tools/bench';
import { openLargeBusiness, waitForHome } from './large-business.ts';
import { timeKey, timeSearches } from './paint-times.ts';

const OPENINGS = 5;
/** In Chinese, pinyin and style numbers. */
const KEYWORDS = ['niuzaiku', '衬衫', 'lianyiqun', '1024', '外套', 'weiyi'];

const { page, end } = await openLargeBusiness({ skus: 100_000, movements: 1_000_000 });

const openings: number[] = [];
for (let opening = 0; opening < OPENINGS; opening++) {
  await page.reload();
  await waitForHome(page);
  openings.push(await timeKey(page, 'Control+2', '[data-found] li', '零售'));
}
report('Ctrl 2 to the products of 100,000 SKUs', summarise(openings), { maxMs: 100 });
const searches = await timeSearches(page, '扫码或搜索商品', KEYWORDS);
report('a keystroke to the products that it finds', summarise(searches), { maxMs: 50 });
await end();
