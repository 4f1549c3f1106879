/**
 * A press counts only for what was there to be pressed. The second click of a double click meets what the first one
 * has put under the pointer, such as the next line of a bill or the corner behind a dialog, and a finger meets buttons
 * that show only once it is there. Enter after a click that has changed a figure means that it is done.
 */
export function keepPressesSteady(): () => void {
  let begun: Element | null = null;
  let last: Element | null = null;
  let isStray = false;

  const isLate = ({ detail, target }: MouseEvent): boolean => {
    const pressed = findPressed(target);
    return detail > 1 && (pressed !== last || pressed?.matches(SWITCHES) === true);
  };
  const begin = ({ target }: MouseEvent): void => {
    begun = findPressed(target);
  };
  /** The focus stays where the first click has led. */
  const keepFocus = (event: MouseEvent): void => {
    if (isLate(event)) event.preventDefault();
  };
  const end = (event: MouseEvent): void => {
    // Pressed by a key or by the page.
    if (event.detail === 0) return;
    const pressed = findPressed(event.target);
    isStray = pressed !== null && (pressed !== begun || isLate(event));
    last = pressed;
    dropStray(event);
  };
  const dropStray = (event: MouseEvent): void => {
    if (!isStray) return;
    event.preventDefault();
    event.stopPropagation();
  };
  const endFigure = (event: KeyboardEvent): void => {
    // Where Tab has led, Enter presses the button.
    if (event.key === 'Tab') last = null;
    const isEnd = event.key === 'Enter' && !event.ctrlKey && event.target === last;
    if (isEnd && last?.matches(STEPS)) event.preventDefault();
  };

  const listeners = { pointerdown: begin, mousedown: keepFocus, click: end, dblclick: dropStray };
  const kinds = Object.keys(listeners) as (keyof typeof listeners)[];
  for (const kind of kinds) window.addEventListener(kind, listeners[kind], { capture: true });
  window.addEventListener('keydown', endFigure, { capture: true });
  return () => {
    window.removeEventListener('keydown', endFigure, { capture: true });
    for (const kind of kinds) window.removeEventListener(kind, listeners[kind], { capture: true });
  };
}

/** A second click would take back what the first one has done. */
const SWITCHES = '[aria-pressed], [aria-expanded]';
/** The buttons that change a figure or its unit. */
const STEPS = '[data-step]';

/** A button, a label with its field, or the row of a list. */
function findPressed(target: EventTarget | null): Element | null {
  return target instanceof Element ? target.closest('button, label, li') : null;
}
