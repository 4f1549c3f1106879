/*
 * Alternates between an empty and a full statement of one customer, and keeps looking up the same
 * barcode in the page while each arrives. The slowest lookup of each round goes into one of two
 * series, and the report sets the full statements beside the empty ones.
 */
import { report, summarise } from '@marwinto/tools/bench';
import { openLargeBusiness } from './large-business.ts';
import { findGoods } from './paint-times.ts';

/** Measures how long the counter waits while the account of a customer is read who has bought for years. */

const ROUNDS = 7;
const [NO_SALES, ALL_SALES] = ['2026-12-01', '2020-01-01'];

const { page, end } = await openLargeBusiness({ skus: 100_000, movements: 1_000_000 });
const [goods] = await page.evaluate(findGoods, 'single');
const barcode = goods?.barcode ?? '';

await page.keyboard.press('Control+3');
await page.getByRole('option', { name: '散户' }).click();
await page.getByRole('tab', { name: '往来对账' }).click();
/**
 * Resolves after the click, not when the statement is there, so the lookups start while it is
 * being read.
 */
const read = async (startDay: string) => {
  await page.getByLabel('开始日期').fill(startDay);
  await page.getByRole('button', { name: '查询对账单' }).click();
};
const alone: number[] = [];
const beside: number[] = [];
// Taking turns makes the sum change each time, so the statement before cannot pass for the new
// one.
for (let round = 0; round < ROUNDS; round++) {
  await read(NO_SALES);
  alone.push(await page.evaluate(findLongestLookup, { barcode, isOver: '¥0.00' }));
  await read(ALL_SALES);
  beside.push(await page.evaluate(findLongestLookup, { barcode, isOver: /[1-9]/ }));
}
report('the slowest scan while a long statement arrives', summarise(beside), {
  beside: { name: 'an empty one', measured: summarise(alone) },
  maxMs: 30,
});
await end();

/** Looks goods up, one after the other, until the statement with such a sum is shown. */
async function findLongestLookup({
  barcode,
  isOver,
}: {
  barcode: string;
  isOver: string | RegExp;
}): Promise<number> {
  const readSum = (): string => {
    const names = [...document.querySelectorAll('dt')];
    return names.find(({ textContent }) => textContent === '本期增加')?.nextSibling?.textContent ?? '';
  };
  let longest = 0;
  // Counts only lookups that end with the sum shown. If it appears during the fifth, the loop ends
  // after the fourteenth.
  for (let after = 0; after < 10; after += readSum().search(isOver) < 0 ? 0 : 1) {
    const start = performance.now();
    await desktop.request('account', 'lookupBarcode', barcode);
    longest = Math.max(longest, performance.now() - start);
  }
  return longest;
}
