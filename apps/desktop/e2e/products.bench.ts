/*
 * Times a business of 100,000 SKUs and a million stock movements: first opening the products, then
 * each keystroke of a search, reported with limits of 100 and 50 ms.
 */
import { report, summarise } from '@marwinto/tools/bench';
import { openLargeBusiness } from './large-business.ts';
import { timeOpenings, timeSearches } from './paint-times.ts';

const { page, end } = await openLargeBusiness({ skus: 100_000, movements: 1_000_000 });

const openings = await timeOpenings(page, 'Control+2', '零售');
report('Ctrl 2 to the products of 100,000 SKUs', summarise(openings), { maxMs: 100 });
const searches = await timeSearches(page, '扫码或搜索商品');
report('a keystroke to the products that it finds', summarise(searches), { maxMs: 50 });
await end();
