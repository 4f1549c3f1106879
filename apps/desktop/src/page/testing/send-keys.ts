import type { Page } from 'playwright-core';

const KEYS_PER_SECOND = 200;
const CTRL = 2;

/**
 * Sends keys as a scanner does, in one go. The time between them is the scanner's, however long a busy machine takes for
 * each. Answers when its next key is due, for a code that is sent in two parts.
 */
export async function sendKeys(
  page: Page,
  keys: readonly string[],
  start = Date.now() / 1000,
  isCtrlHeld = false,
): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await page.evaluate(setScannerTime, [start, KEYS_PER_SECOND] as const);
  const sent = keys.flatMap((key) => {
    const text = key === 'Enter' ? '\r' : key;
    const event = {
      key,
      code: key,
      windowsVirtualKeyCode: text.charCodeAt(0),
      modifiers: isCtrlHeld ? CTRL : 0,
    };
    const press = isCtrlHeld ? ({ type: 'rawKeyDown' } as const) : ({ type: 'keyDown', text } as const);
    return [
      session.send('Input.dispatchKeyEvent', { ...event, ...press }),
      session.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' }),
    ];
  });
  await Promise.all(sent);
  await page.evaluate(() => Reflect.deleteProperty(KeyboardEvent.prototype, 'timeStamp'));
  await session.detach();
  return start + keys.length / KEYS_PER_SECOND;
}

/** The browser gives each key the time at which it gets round to it. Runs in the page. */
function setScannerTime([start, keysPerSecond]: readonly [number, number]): void {
  const times = new WeakMap<Event, number>();
  let next = start * 1000 - performance.timeOrigin;
  Object.defineProperty(KeyboardEvent.prototype, 'timeStamp', {
    configurable: true,
    get(this: KeyboardEvent) {
      if (!times.has(this)) {
        times.set(this, next);
        if (this.type === 'keydown') next += 1000 / keysPerSecond;
      }
      return times.get(this);
    },
  });
}
