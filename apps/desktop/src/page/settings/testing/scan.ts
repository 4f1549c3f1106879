import type { Page } from 'playwright-core';

/** All keys at once: on a busy machine they would else come as slowly as a typist's. */
export async function scan(page: Page, code: string): Promise<void> {
  await Promise.all([...code, 'Enter'].map((key) => page.keyboard.press(key)));
}
