/*
 * Takes a stock keeper through the life of a style: created from a delivery, changed while a
 * colleague changes it too, given a picture, sold without a price, taken off sale and deleted. The
 * first three tests follow F596 and need their order, while the last two make goods of their own.
 * `page` and `user` act on the screen, `readProduct` compares it with the records, and `otherTill`
 * is a second till of the same owner, whose changes arrive by way of the server.
 */
import type { Till } from '@marwinto/local-server/testing';
import type { SyncRecord } from '@marwinto/shared/sync';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { readMessage } from '../src/page/testing/send-keys.ts';
import { type OpenBusiness, OWNER, openBusiness } from './open-business.ts';
import type { User } from './user.ts';

const COLOURS = ['奶咖', '雾霾蓝', '焦糖', '燕麦', '墨绿', '酒红'];
/** Some of these colours are on file under a longer name. */
const FILED = ['奶咖', '雾霾蓝', '焦糖色', '燕麦', '墨绿色', '酒红色'];

/** Takes in the styles of a new season. */
describe.runIf(process.platform === 'linux')('a stock keeper', () => {
  let business: OpenBusiness;
  let page: Page;
  let user: User;
  let otherTill: Till;

  beforeAll(async () => {
    business = await openBusiness();
    ({ page, user } = business);
    otherTill = await business.server.signInElsewhere(OWNER);
  });
  afterAll(() => business.end());

  // Goes to a field by its label before it writes, so it works from wherever the focus is in the
  // form.
  const type = async (field: string, text: string) => {
    await user.reach(field);
    await user.write(text);
  };
  const open = async (code: string) => {
    await user.press('Control+2');
    // Workspaces opened before keep a search with the same label, so only the visible one tells
    // that the products are on screen.
    const search = page.getByLabel('扫码或搜索商品').filter({ visible: true });
    await search.waitFor();
    await user.press('Control+k');
    await user.write(code);
    await user.press('Enter');
    await page.getByRole('heading', { name: code }).waitFor();
  };
  // Takes the first hit of the search, and gives undefined when there is none.
  const readProduct = async (code: string) => (await user.ask('searchProducts', code)).products[0];
  /** Sets another price at a colleague's till. */
  const priceElsewhere = async (code: string, retailPrice: number) => {
    // Pulls afresh, so that the record pushed back is the current one with only its price changed.
    // The product must have reached the server by then, or there is no record to change.
    const { rows } = await otherTill.pull();
    const product = rows.products?.find((row) => row.code === code) as SyncRecord;
    const updated = [{ ...product, retailPrice }];
    return await otherTill.push({ products: { created: [], updated, deleted: [] } });
  };

  it('creates a style in six colours that a delivery brings, and goes on with the delivery', async () => {
    await user.press('Control+4');
    await page.getByLabel('扫码或搜索商品').fill('F596');
    await user.choose('添加商品');
    await expect.poll(() => user.readFocus()).toBe('款号');
    await user.write('F596');
    await user.reach('单规格');
    // From the single specification, one step to the left chooses colours and sizes.
    await user.press('ArrowLeft');
    await type('零售价', '168');
    await type('进价', '96');
    await type('包装', '手');
    await type('每手件数', '4');

    await user.choose('批量选颜色和尺码');
    await expect.poll(() => user.readFocus()).toBe('搜索或新增颜色');
    for (const colour of COLOURS) {
      await user.write(colour);
      await user.press('Enter');
    }
    await page.getByLabel('搜索或新增尺码').focus();
    await user.write('加大');
    // The first Enter adds the size and Control+Enter accepts the choice. Six colours in one size
    // make the 6 specifications expected below.
    await user.press('Enter', 'Control+Enter');
    await page.getByText('已设 6 个规格').waitFor();
    await user.press('Control+Enter', 'Enter');

    await page.getByRole('region', { name: '本单' }).locator('li', { hasText: 'F596' }).waitFor();
    // The quantity of the delivery is typed next.
    await expect.poll(() => user.readFocus()).toMatch(/加大数量$/);
    // Splits off the SKUs, so that the style and its colours are checked apart. A missing product
    // becomes an empty object, which fails the checks instead of throwing here.
    const { skus = [], ...product } = (await readProduct('F596')) ?? {};
    expect(product).toMatchObject({ retailPrice: 168, costPrice: 96, packUnitName: '手', packRatio: 4 });
    // The order of the SKUs doesn't matter, so both sides are sorted. 焦糖, 墨绿 and 酒红 were typed
    // short and have to come back under the names on file.
    expect(skus.map(({ colorName }) => colorName).toSorted()).toEqual(FILED.toSorted());
  });

  it('changes a price and the barcode of it, and hears that a colleague has set another price', async () => {
    // The other till can only change F596 once the server has it.
    await user.waitForSync();
    await open('F596');
    await user.choose('编辑');
    await type('条码', '6923450081207');
    await type('零售价', '178');
    // The colleague's price arrives while the form holds 178 that isn't saved yet. That is the
    // conflict under test.
    expect(await priceElsewhere('F596', 188)).toMatchObject({ success: true });
    // Names the price before and the price now. The change comes through the server, so it gets
    // more time than other messages.
    await page.getByText('这款商品刚在别处改过：零售价 168 → 188').waitFor({ timeout: 15_000 });
    await user.press('Enter', 'Enter');
    await page.getByText('商品资料已更新').waitFor();
    const product = await readProduct('F596');
    // The user's 178 wins over the colleague's 188, and the purchase price that nobody touched
    // stays at 96.
    expect(product).toMatchObject({ retailPrice: 178, costPrice: 96, barcode: '6923450081207' });
    // A set of one value means that all SKUs of the style took the new price.
    expect(new Set(product?.skus.map(({ retailPrice }) => retailPrice))).toEqual(new Set([178]));
  });

  it('puts a picture to it', async () => {
    await open('F596');
    await user.choose('编辑');
    await page
      .getByLabel('编辑商品')
      .locator('input[type=file]')
      .setInputFiles({
        name: '外套.png',
        mimeType: 'image/png',
        buffer: await page.screenshot({ clip: { x: 0, y: 0, width: 88, height: 88 } }),
      });
    // The picture has to be in the form before it is saved.
    await page.getByAltText('商品图片 1').waitFor();
    await user.press('Control+Enter', 'Control+Enter');
    await page.getByText('商品资料已更新').waitFor();
    // An image that failed to load is in the page as well, but its natural width is 0. Only a
    // width above 0 proves that the picture can be seen.
    const isShown = () =>
      page.getByAltText('商品图片 1').evaluate((image) => (image as HTMLImageElement).naturalWidth > 0);
    await expect.poll(isShown).toBe(true);
  });

  it('files a style by its code alone, and no till sells it for nothing', async () => {
    await user.press('Control+2');
    await user.choose('添加商品');
    await expect.poll(() => user.readFocus()).toBe('款号');
    await user.write('K701');
    await user.press('Enter', 'Enter');
    await page.getByText('新商品已创建').waitFor();

    await user.press('Control+1');
    // The workspace before has a search of the same name, so this waits for the new one.
    await page.getByText('新的一单').waitFor();
    await user.take('K701', '扫码或搜索商品');
    const bill = page.getByRole('region', { name: '本单' }).filter({ visible: true });
    await bill.getByText('K701').waitFor();
    await user.press('Control+Enter', 'Control+Enter');
    await bill.getByText('款号 K701 缺少单价，请明确录入后再提交').waitFor();
    // The refusal puts the focus into the missing price, which is why the 0 below is typed without
    // going to a field.
    await user.waitForFocus('K701单价');
    await readMessage(page);
    // Only a user can give goods away, by typing the price 0.
    await user.press('0', 'Enter', 'Control+Enter', 'Control+Enter');
    await page.getByText('销售开单已记账并保存').waitFor();
    await user.waitForSync();
  });

  it('takes last year’s styles off sale, and deletes what was never sold', async () => {
    // One style with stock and one without, because taking off sale and deleting treat them
    // differently.
    await user.ask('saveProduct', { code: 'OLD1', specMode: 'single', singleInitStock: 2 });
    await user.ask('saveProduct', { code: 'OLD2', specMode: 'single' });
    await user.press('Control+2');
    await user.choose('批量管理商品');
    await type('扫码或搜索商品', 'OLD');
    await user.press('Enter');
    // Reads the label of each checkbox and keeps its first four characters, which are the code,
    // such as OLD1.
    const listed = () =>
      page
        .getByRole('checkbox')
        .evaluateAll((boxes) =>
          boxes.map((box) => (box as HTMLInputElement).labels?.[0]?.textContent.slice(0, 4)),
        );
    await expect.poll(async () => (await listed()).sort()).toEqual(['OLD1', 'OLD2']);
    await page.getByRole('checkbox').first().focus();
    // Space ticks the first style, ArrowDown goes to the second, and space ticks that one too.
    await user.press(' ', 'ArrowDown', ' ');
    await page.getByRole('button', { name: '下架所选' }).press('Enter');
    // Both are chosen, but only OLD1 has stock, so the warning speaks of 1 style and 2 pieces.
    await page.getByText('选中的商品中有 1 个有库存（共 2 件），确定要下架吗？').waitFor();
    await user.choose('确认继续');
    // The two codes may come in either order.
    await page.getByText(/^已处理：OLD.、OLD.。未处理：无$/).waitFor();

    await user.choose('批量管理商品');
    await page.getByRole('tab', { name: '已下架' }).click();
    for (const [code, isStocked] of [
      ['OLD2', false],
      ['OLD1', true],
    ] as const) {
      await open(code);
      await user.choose('删除');
      await user.choose('确认删除');
      // A style with stock asks once more after the deletion is confirmed. The button and its
      // confirmation have the same words, so the step appears twice.
      if (isStocked) {
        await page.getByRole('button', { name: '清零库存并删除' }).press('Enter');
        await user.choose('清零库存并删除');
      }
      await page.getByText(`商品「${code}」已删除`).waitFor();
    }
    const archive = { keyword: 'OLD', status: 'inactive' } as const;
    // The list of inactive styles is empty too, so they are deleted and not just off sale.
    expect(await user.ask('archiveProductPage', archive)).toEqual({ items: [] });
  });
});
