import type { Page } from 'playwright-core';

const PRESSED = 'button, a, summary, [role=option], [role=row], [role=radio], [role=tab], [role=gridcell]';
const PLACES = `${PRESSED}, label, td, b, span, input[readonly]`;
/** Behind a corner that refuses the work, keys are given up on purpose. */
const LEFT_OUT = 'nav, dialog, :disabled, [data-corner]';
/** Far longer than any key waits, also on a busy machine. */
const LOST_MS = 10_000;
/** No hand is sooner at the keys behind a click. By the clock of the page, which has drawn by then what was clicked. */
const HAND_MS = 50;

type Outcome = 'written' | 'asked' | 'lost';

/** Something to click on that isn't a field. */
interface Place {
  /** What looks the same is one kind. */
  readonly kind: string;
  readonly name: string;
  readonly x: number;
  readonly y: number;
}

/**
 * Clicks once on each kind of thing in a scene, and on what that has opened, types the keys behind each click, and answers
 * which of them no field has taken.
 */
export async function findLostKeys(open: () => Promise<Page>, keys: string): Promise<readonly string[]> {
  const lost: string[] = [];
  const clicked = new Set<string>();
  const findNext = async () => (await findPlaces(page)).find(({ kind }) => !clicked.has(kind));
  const openStill = async () => {
    const opened = await open();
    await opened.evaluate(keepTextOut);
    return opened;
  };
  let page = await openStill();
  for (;;) {
    let place = await findNext();
    if (!place) {
      // What an earlier click has put out of sight.
      page = await openStill();
      place = await findNext();
    }
    if (!place) return lost;
    clicked.add(place.kind);
    await page.mouse.click(place.x, place.y);
    await page.evaluate((ms) => new Promise((resolve) => setTimeout(resolve, ms)), HAND_MS);
    for (const key of keys) {
      const outcome = await press(page, key);
      if (outcome === 'lost') lost.push(`${key} behind ${place.name}`);
      if (outcome === 'written') continue;
      page = await openStill();
      break;
    }
  }
}

const findPlaces = (page: Page): Promise<readonly Place[]> =>
  page.evaluate(
    ([places, pressed, leftOut]) =>
      [...document.querySelectorAll<HTMLElement>(places)].flatMap((element) => {
        if (!element.checkVisibility() || element.closest(leftOut)) return [];
        if (!element.matches(pressed) && element.closest(pressed)) return [];
        const box = element.getBoundingClientRect();
        const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
        const top = document.elementFromPoint(x, y);
        if (!element.contains(top) || top?.matches('input:not([readonly]), textarea, select')) return [];
        const { tagName, role, className, ariaLabel, textContent } = element;
        return { kind: [tagName, role, className].join(), name: ariaLabel ?? textContent, x, y };
      }),
    [PLACES, PRESSED, LEFT_OUT] as const,
  );

/** Tells of each text that a field would take, and keeps it out, so that the scene stays as it is. Runs in the page. */
function keepTextOut(): void {
  // The last event at which a field can refuse a text. The page has heard of it before the window does.
  addEventListener('textInput', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    dispatchEvent(new Event('written'));
  });
}

/** Presses a key, and tells what has become of it. */
async function press(page: Page, key: string): Promise<Outcome> {
  const pressed = await page.evaluateHandle((lostMs) => {
    const outcome = new Promise<Outcome>((resolve) => {
      const look = (): void => {
        if (document.querySelector('dialog[open]')) resolve('asked');
        else requestAnimationFrame(look);
      };
      addEventListener('written', () => resolve('written'), { once: true });
      setTimeout(() => resolve('lost'), lostMs);
      look();
    });
    return { outcome };
  }, LOST_MS);
  await page.keyboard.press(key);
  return await pressed.evaluate(({ outcome }) => outcome);
}
