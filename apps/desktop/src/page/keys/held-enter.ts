import type { KeyboardEvent } from 'react';
import { UNSEEN_MS } from './dropped-keys.ts';

/** Enter that is held down counts once: it must not press what it has led to as well. */
export function dropHeldEnter(event: KeyboardEvent): void {
  if (event.key !== 'Enter' || !event.repeat || event.target instanceof HTMLTextAreaElement) return;
  event.preventDefault();
  event.stopPropagation();
}

/**
 * Enter that saves a form at once may be pressed a second time, as at a corner, before anybody can have seen what it has
 * done: it must press nothing in what comes next, nor save over what the form has been refused for.
 */
export function dropSecondEnter(work: Promise<unknown>): void {
  let seenAt = Number.POSITIVE_INFINITY;
  const end = (): void => {
    seenAt = performance.now() + UNSEEN_MS;
  };
  work.then(end, end);
  const drop = (event: globalThis.KeyboardEvent): void => {
    if (event.repeat || ['Control', 'Meta', 'Shift'].includes(event.key)) return;
    window.removeEventListener('keydown', drop, { capture: true });
    if (event.key !== 'Enter' || event.timeStamp > seenAt) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('keydown', drop, { capture: true });
}
