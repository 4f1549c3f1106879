import type { Page } from 'playwright-core';

const KEYS_PER_SECOND = 200;
const CTRL = 2;

/**
 * Sends keys as a scanner does, in one go: the time between them is the scanner's, however busy the machine is.
 * Answers when its next key is due, for a code that is sent in two parts.
 */
export async function sendKeys(
  page: Page,
  keys: readonly string[],
  start = Date.now() / 1000,
  isCtrlHeld = false,
): Promise<number> {
  const session = await page.context().newCDPSession(page);
  const sent = keys.flatMap((key, index) => {
    const text = key === 'Enter' ? '\r' : key;
    const event = {
      key,
      code: key,
      windowsVirtualKeyCode: text.charCodeAt(0),
      timestamp: start + index / KEYS_PER_SECOND,
      modifiers: isCtrlHeld ? CTRL : 0,
    };
    const press = isCtrlHeld ? ({ type: 'rawKeyDown' } as const) : ({ type: 'keyDown', text } as const);
    return [
      session.send('Input.dispatchKeyEvent', { ...event, ...press }),
      session.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' }),
    ];
  });
  await Promise.all(sent);
  await session.detach();
  return start + keys.length / KEYS_PER_SECOND;
}
