import { UNSEEN_MS, writeText } from '../../state/index.ts';

/** The field that a recorded bill in hand has for figures, such as its payment. */
const FIGURES = '[data-figures]:enabled';

/**
 * Leads each key to the field that it is for. Beside a recorded bill figures are for the bill and letters for the next
 * search, wherever the page has left the keyboard, but whoever has gone to a field by himself writes there.
 */
export class KeyAim {
  /** Where the user has gone by himself since the last Enter. */
  private chosen: EventTarget | null = null;
  /** What was struck without a pause: the number of a bill may begin with figures. */
  private word = '';
  private struckAt = Number.NEGATIVE_INFINITY;

  noteStep(place: EventTarget | null): void {
    this.chosen = place;
  }

  /** Hears of keys that write nothing. */
  noteKey({ key, ctrlKey }: KeyboardEvent, search: HTMLElement): void {
    if (key === 'Enter') this.chosen = null;
    if (ctrlKey && key.toLowerCase() === 'k') this.chosen = search;
    if (key !== 'Shift') this.word = '';
  }

  lead(key: string, { timeStamp: at, isComposing }: KeyboardEvent, search: HTMLElement): void {
    const { activeElement: focused } = document;
    const begun = at - this.struckAt < UNSEEN_MS ? this.word : '';
    this.word = begun + key;
    this.struckAt = at;
    const figures = search.closest('main')?.querySelector<HTMLElement>(FIGURES) ?? undefined;
    const isLeft = focused !== this.chosen && (focused === search || focused === figures);
    if (key === ' ' || isComposing || (isWritable(focused) && !isLeft)) return;
    if (figures && /[\d.]/.test(key)) figures.focus();
    else if (focused !== figures) search.focus();
    else if (/\p{L}/u.test(key)) {
      search.focus();
      writeText(begun);
    }
  }
}

export function isWritable(element: Element | null): boolean {
  return element?.matches('input, textarea, select') ?? false;
}
