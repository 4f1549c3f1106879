import { tabStopsOf } from './dialog-focus.ts';
import { findOpenDialog } from './shown.ts';

const TAKES_KEYS = 'input, textarea, select, button, summary, a[href], [tabindex]';
const PRESSED_BY_KEYS = 'button, summary, a[href], [type="checkbox"], [type="radio"]';
const EDITS: Readonly<Record<string, string>> = { Backspace: 'delete', Delete: 'forwardDelete' };
const MOVES: Readonly<Record<string, readonly [direction: string, by: string]>> = {
  ArrowLeft: ['backward', 'character'],
  ArrowRight: ['forward', 'character'],
  Home: ['backward', 'lineboundary'],
  End: ['forward', 'lineboundary'],
};

/** Does where the keyboard is what the browser does by itself for a real key, but not for one that a page sends. */
export function pressKey({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): void {
  const field = document.activeElement;
  const move = MOVES[key];
  if (altKey || !(field instanceof HTMLElement)) return;
  if (ctrlKey || metaKey) {
    if (key.toLowerCase() === 'a') document.execCommand('selectAll');
  } else if (key === 'Tab') {
    leadOn(field, shiftKey ? -1 : 1);
  } else if (field.matches(PRESSED_BY_KEYS)) {
    if (key === ' ' || (key === 'Enter' && !field.matches('input'))) field.click();
  } else if (key.length === 1) {
    writeText(key);
  } else if (EDITS[key]) {
    document.execCommand(EDITS[key]);
  } else if (move) {
    getSelection()?.modify(shiftKey ? 'extend' : 'move', ...move);
  } else if (key === 'Enter') {
    if (field instanceof HTMLTextAreaElement) document.execCommand('insertLineBreak');
    else if (field instanceof HTMLInputElement) submit(field.form);
  }
}

export function writeText(text: string): void {
  document.execCommand('insertText', false, text);
}

/** Gives the keyboard to what the mouse button goes down on. */
export function pressMouse(target: Element): void {
  const field = target.closest<HTMLElement>(TAKES_KEYS);
  if (field) field.focus();
  else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  if (field instanceof HTMLSelectElement && navigator.userActivation.isActive) field.showPicker();
  const isText = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
  // A number selects itself.
  if (isText && field.selectionEnd === 0) field.setSelectionRange(field.value.length, field.value.length);
}

function leadOn(from: HTMLElement, step: 1 | -1): void {
  const place = findOpenDialog() ?? document.body;
  const stops = tabStopsOf(place);
  const next = stops[stops.indexOf(from) + step];
  next?.focus();
  if (next instanceof HTMLInputElement) next.select();
}

function submit(form: HTMLFormElement | null): void {
  const elements = [...(form?.elements ?? [])];
  const button = elements.find((each) => 'type' in each && each.type === 'submit');
  if (button) (button as HTMLElement).click();
  else if (elements.filter((each) => each.matches('input')).length === 1) form?.requestSubmit();
}
