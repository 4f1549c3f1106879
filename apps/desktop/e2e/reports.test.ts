/*
 * Checks the sums on the report form of a running desktop application against figures that the
 * same window gives through `user.ask`. Both tests share one business and one page, and they
 * depend on their order: the second clicks a tab without opening the reports, so it needs the form
 * that the first leaves open, with the start date typed there.
 */
import { shiftIsoDay } from '@marwinto/shared/calendar';
import { safeAdd } from '@marwinto/shared/money';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type OpenBusiness, openBusiness } from './open-business.ts';
import type { User } from './user.ts';

describe.runIf(process.platform === 'linux')('an owner at the end of the month', () => {
  let business: OpenBusiness;
  let page: Page;
  let user: User;
  let days: { readonly startDay: string; readonly endDay: string };

  beforeAll(async () => {
    business = await openBusiness();
    ({ page, user } = business);
    const { today } = await user.ask('readTill');
    days = { startDay: shiftIsoDay(today, -30), endDay: today };
  });
  afterAll(() => business.end());

  const report = () => page.getByRole('form', { name: '经营报表' });
  // Takes the plain number from the `value` attribute instead of parsing the formatted text.
  // `evaluateAll` doesn't wait: where nothing matches yet the answer is an empty list, so callers
  // poll or wait for the place first.
  const moneyIn = (place: Locator) =>
    place.locator('data').evaluateAll((sums) => sums.map((sum) => Number(sum.getAttribute('value'))));

  /** The total of all sales and returns in the document centre. */
  async function sumBills(): Promise<number> {
    const amounts: number[] = [];
    for (const documentType of ['sales', 'salesReturn'] as const) {
      // Each answer supplies the offset of the next page, until `hasMore` is false. Returns are
      // added like sales, so their amounts must bring their own sign.
      for (let offset = 0, hasMore = true; hasMore; ) {
        const options = { ...days, documentType, hideVoided: true, keyword: '', limit: 200, offset };
        const found = await user.ask('listDocumentTimeline', options);
        amounts.push(...found.rows.flatMap((row) => (row.kind === 'document' ? (row.amount ?? 0) : [])));
        ({ hasMore, nextOffset: offset } = found);
      }
    }
    return safeAdd(...amounts);
  }

  it('sees by the keys alone what the month has brought, and who has brought it', async () => {
    await page.keyboard.press('Control+7');
    await user.reach('开始日期');
    await page.keyboard.press('Control+a');
    await user.write(days.startDay);
    await page.keyboard.press('Enter');
    const headline = report().locator('dl').first();
    const netSales = await sumBills();
    await expect.poll(async () => (await moneyIn(headline))[0]).toBe(netSales);

    const sellers = await user.ask('readBusinessReports', { ...days, part: 'sales' });
    const seller = sellers.staffSales[0]?.staffName ?? '';
    await user.choose(seller);
    const bill = report().getByRole('table', { name: seller }).getByRole('rowheader').first();
    const billNo = await bill.innerText();
    await user.choose(billNo);
    await page.getByRole('region', { name: new RegExp(billNo) }).waitFor();

    // The key of the reports leads back to the open report.
    await page.keyboard.press('Control+7');
    // `bill` is looked up afresh here, so this passes only if the seller's table is still unfolded
    // with the same bill on top.
    await bill.getByText(billNo).waitFor();
  });

  it('sees what sells, and on which bills', async () => {
    await page.getByRole('tab', { name: '畅销滞销' }).click();
    const best = report().getByRole('table', { name: '畅销' });
    const row = best.locator('tbody > tr').first();
    await row.waitFor();
    const [amount] = await moneyIn(row);
    await row.getByRole('button').press('Enter');
    // Unfolding puts the bills into the same table body as the goods; the start of the row's text
    // tells them apart.
    const bills = best.locator('tbody > tr', { hasText: /^(SO|EX)-/ });
    await expect
      .poll(async () => {
        const sums = await bills.evaluateAll((all) =>
          all.map((each) => Number(each.querySelector('data')?.getAttribute('value'))),
        );
        return safeAdd(...sums);
      })
      .toBe(amount);
  });
});
