import type { Page } from 'playwright-core';
import { findProduct } from '../../bills/testing/goods.ts';
import { sendKeys } from '../../testing/send-keys.ts';

/** The hands and eyes of a cashier at the counter. */
export const focused = (page: Page) =>
  page.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent);
export const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });
/** Shows the colours and sizes of a line. */
export const openLine = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true, expanded: false }).click();
export const corner = (page: Page) => page.locator('[data-corner]');

/** Waits until the corner's next step has been there long enough to be meant. */
export const cornerReady = (page: Page, step: string) =>
  page.locator('[data-corner]:not([data-state])', { hasText: step }).waitFor();

/** Submits the empty search as soon as the corner has a next step, however slow the machine is. */
export const submitAtOnce = (page: Page, step: string) =>
  page.evaluate((wanted) => {
    const look = (): void => {
      const field = document.activeElement;
      const isThere = document.querySelector('[data-corner]')?.textContent.includes(wanted);
      const isReady = isThere && field instanceof HTMLInputElement && field.ariaLabel === '扫码或搜索商品';
      if (isReady) field.form?.requestSubmit();
      else requestAnimationFrame(look);
    };
    look();
  }, step);

/** The time for which a person holds a key, which is longer than a scanner's. */
const KEY_HELD_MS = 60;

export async function press(page: Page, keys: string): Promise<void> {
  for (const key of keys.split(' ')) {
    await page.keyboard.press(key, key.length === 1 ? { delay: KEY_HELD_MS } : {});
  }
}

/** Nobody scans in the moment in which he lets the last key go. */
export async function type(page: Page, text: string): Promise<void> {
  await page.keyboard.type(text, { delay: KEY_HELD_MS });
  await page.waitForTimeout(KEY_HELD_MS);
}

/** From now on the page is late with all that it leaves for later, as on a slow computer. */
export const slowDown = (page: Page, byMs = 100) =>
  page.evaluate((late) => {
    const { setTimeout } = window;
    const setLate = (act: () => void, delay = 0) => setTimeout(act, delay + late);
    window.setTimeout = setLate as typeof setTimeout;
  }, byMs);

export async function scan(page: Page, ...productIds: readonly string[]): Promise<void> {
  const codes = productIds.map((id) => [...(findProduct(id).barcode ?? ''), 'Enter']);
  await sendKeys(page, codes.flat());
}
