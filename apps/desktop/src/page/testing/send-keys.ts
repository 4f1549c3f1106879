import type { Page } from 'playwright-core';

/** Sends keys as a scanner does, in one go: the time between them is the scanner's, however busy the machine is. */
export async function sendKeys(page: Page, keys: readonly string[]): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const start = Date.now() / 1000;
  const sent = keys.flatMap((key, index) => {
    const text = key === 'Enter' ? '\r' : key;
    const event = {
      key,
      code: key,
      windowsVirtualKeyCode: text.charCodeAt(0),
      timestamp: start + index / 200,
    };
    return [
      session.send('Input.dispatchKeyEvent', { ...event, type: 'keyDown', text }),
      session.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' }),
    ];
  });
  await Promise.all(sent);
  await session.detach();
}
