import type { Page } from 'playwright-core';

/** Presses all keys at once, because on a busy machine single ones would come as slowly as a typist's. */
export async function scan(page: Page, code: string): Promise<void> {
  await Promise.all([...code, 'Enter'].map((key) => page.keyboard.press(key)));
}
