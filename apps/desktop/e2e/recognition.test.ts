/*
 * Turns photographs into a purchase and a sale, and puts questions about the business to an
 * assistant. Recorded answers stand in for the recognition, so the tests are about what the till
 * makes of an answer: which lines it asks about, which prices it fills in and what it books. The
 * goods on file come from `RECORDED_GOODS`, and `ids` leads from their recorded ids to the ones
 * that the business gave them. The purchase is booked before the sale, in the same business.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { orderLine, RECORDED_ANSWERS } from '@marwinto/local-server/testing';
import { RECORDED_GOODS, RECORDED_PURCHASE_NOTES } from '@marwinto/shared/ocr/testing';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type OpenBusiness, openBusiness } from './open-business.ts';
import type { User } from './user.ts';

/**
 * What the picture shows makes no difference, because the recorded answers below don't look at
 * their input.
 */
const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/** Turns paper into bills, and answers the owner's questions about the business. */
describe.runIf(process.platform === 'linux')('a shop with a server that reads and answers', () => {
  // Filled while the goods are saved, and read when the answer for the sale is asked for.
  const ids = new Map<string, string>();
  let business: OpenBusiness;
  let photograph: string;
  let page: Page;
  let user: User;

  beforeAll(async () => {
    // The answers written out here replace those of the same name in the general set. The one for
    // the sale is a function, so it looks up its ids when a photograph is read, long after the
    // goods were saved. Its first two lines name their goods, while the third has two candidates
    // and so has to be asked about.
    business = await openBusiness({
      empty: true,
      recorded: {
        ...RECORDED_ANSWERS,
        'ocr.recognizePurchaseTable': () => RECORDED_PURCHASE_NOTES[0]?.answer as never,
        'ocr.recognizeSalesOrder': () => ({
          items: [
            {
              ...orderLine('M307 藏青 L', 2, { businessId: idOf('M307') }),
              colorName: '藏青',
              sizeName: 'L',
            },
            { ...orderLine('围巾', 3, { businessId: idOf('W66') }), rawUnit: '条', rawQuantityText: '3条' },
            {
              ...orderLine('灯芯绒 黑 M', 1),
              rawUnit: null,
              candidateBusinessIds: [idOf('F590'), idOf('D905')],
            },
          ],
          metadata: { source: 'qwen', duration: 1200, catalogSize: 11, strategy: 'single_pass' },
        }),
      },
    });
    ({ page, user } = business);
    photograph = join(business.home, '单据.png');
    // The photograph has to be a real file, since both the file chooser and the drop are given its
    // path.
    writeFileSync(photograph, Buffer.from(PICTURE, 'base64'));
    for (const {
      id,
      code,
      cost,
      colors = [],
      sizes = [],
      pack,
      baseUnitName,
      measureUnit,
    } of RECORDED_GOODS) {
      // Goods with colours get a SKU for each colour in each size, the others a single one. The
      // retail price is twice the cost. Units and packs are left out where the recorded goods have
      // none.
      const { businessId } = await user.ask('saveProduct', {
        code,
        specMode: colors.length > 0 ? 'multi' : 'single',
        costPrice: cost,
        retailPrice: cost * 2,
        isPackPrice: pack !== undefined,
        ...(baseUnitName && { baseUnitName }),
        ...(measureUnit && { measureUnit }),
        ...(pack && { packConversion: { packRatio: pack.ratio, packUnitName: pack.unitName } }),
        ...(colors.length > 0 && {
          skus: colors.flatMap((colorName) => sizes.map((sizeName) => ({ colorName, sizeName }))),
        }),
      });
      ids.set(id, businessId);
    }
    await user.ask('savePartner', { partnerType: 'supplier', name: '石狮恒泰制衣' });
  });
  afterAll(() => business.end());

  // An id that isn't on file gives an empty string.
  const idOf = (id: string) => ids.get(id) ?? '';
  const stockOf = async (code: string) =>
    (await user.ask('searchProducts', code)).products[0]?.totalStock ?? 0;

  /** Drops the photograph onto the window, as from the desktop. */
  async function drop(): Promise<void> {
    // Playwright's mouse can't bring files from outside the browser, so the drag is sent over the
    // DevTools protocol. It enters, moves and drops at one point, in the order of a real drag.
    const session = await page.context().newCDPSession(page);
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await session.send('Input.dispatchDragEvent', {
        type,
        x: 700,
        y: 400,
        data: { items: [], files: [photograph], dragOperationsMask: 1 },
      });
    }
    await session.detach();
  }

  it('takes in a delivery note: a figure is corrected, a new style created, and the prices are right', async () => {
    await user.press('Control+4');
    await page.getByText('石狮恒泰制衣').first().waitFor();
    // Listens before the click, or the file chooser could open unnoticed.
    const dialog = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: '图片识别录单' }).click();
    await (await dialog).setFiles(photograph);
    await page.getByText('2 行要核对').waitFor();
    // The first of the two lines to check: its quantity is corrected to 22, and Enter leads on to
    // the second line.
    await user.waitForFocus('基础数量');
    await user.write('22');
    await user.press('Enter');
    // The second line matches nothing on file, so a style is created for it from here.
    await user.waitForFocus('匹配规格');
    await page.getByRole('button', { name: '添加商品' }).click();
    await page.getByLabel('款号').fill('F596 短外套');
    await page.getByRole('button', { name: '保存商品' }).click();
    // The purchase price is filled in for the new style without being typed.
    await expect.poll(() => page.getByLabel('基础单价').inputValue()).toBe('96.00');
    await page.getByLabel('基础单价').press('Enter');
    await user.waitForFocus('合计');
    await user.press('Enter');
    await page.getByText('4 款 · 102 件 · 46 条').waitFor();
    await user.press('Control+Enter', 'Control+Enter');
    await page.getByText(/^进货单已创建（/).waitFor();

    const { items } = await user.ask('listPurchaseOrders', '');
    // 1012 is taken off the 6525 and the corrected line put in its place: 22 at 46 make 1012
    // again, so the bill stays at 6525. The 102 件 and 46 条 are 148 together.
    expect(items[0]).toMatchObject({ finalAmount: 6525 - 1012 + 22 * 46, totalQuantity: 148 });
    expect([await stockOf('T118'), await stockOf('F596')]).toEqual([50, 20]);
  });

  it('sells a customer’s order: what may be several goods is asked for, what has no price costs what he pays', async () => {
    await user.press('Control+1');
    await page.getByText('新的一单').waitFor();
    await drop();
    // Only the corduroy line with its two candidates is open.
    await page.getByText('1 行要核对').waitFor();
    await user.waitForFocus('匹配规格');
    await page.getByLabel('匹配规格').selectOption({ label: 'F590 灯芯绒阔腿裤 黑色 M（条）' });
    await page.getByLabel('匹配规格').press('Enter');
    await user.press('Enter');
    // Two of M307 are counted in 件. The three scarves and one pair of trousers make the 4 条.
    await page.getByText('3 款 · 2 件 · 4 条').waitFor();
    await user.checkOut();
    // 208 + 126 + 88, which is 422, all paid in cash.
    const sold = 2 * 104 + 3 * 42 + 88;
    expect(await user.ask('readTill')).toMatchObject({ attempt: { completed: true, input: { cash: sold } } });
  });

  it('tells its owner how business goes, and remembers it', async () => {
    await page.getByRole('button', { name: '经营分析' }).click();
    await user.waitForFocus('经营问题');
    await user.write('哪些卖得好？');
    await user.press('Enter');
    // The question named no period, so the assistant asks for one, and the button answers it.
    await page.getByRole('button', { name: '本周' }).click();
    await page.getByText('本周卖得最好的是外套。').waitFor();
    await page.getByText('¥12,800.00').waitFor();
    const readTexts = async () => {
      const { messages } = await user.ask('loadAnalyticsHistory');
      return messages.map(({ content }) => content);
    };
    // The history keeps both sides in order, with the question that came back and the period that
    // was chosen by button.
    await expect
      .poll(readTexts)
      .toEqual(['哪些卖得好？', '您想看哪段时间？', '本周', '本周卖得最好的是外套。']);
    await page.getByLabel('经营问题').fill('上次呢？');
    await user.press('Enter');
    // Buttons of the same name that can't be pressed are passed over.
    await page.getByRole('button', { name: '本月', disabled: false }).click();
    await page.getByText('本月卖得最好的是外套。').waitFor();
  });
});
