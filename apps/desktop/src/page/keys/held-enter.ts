import type { KeyboardEvent } from 'react';
import { UNSEEN_MS } from './dropped-keys.ts';

/** Enter that is held down counts once: it must not press what it has led to as well. */
export function dropHeldEnter(event: KeyboardEvent): void {
  if (event.key !== 'Enter' || !event.repeat || event.target instanceof HTMLTextAreaElement) return;
  event.preventDefault();
  event.stopPropagation();
}

/**
 * Enter that has booked something may be pressed once too often, before anybody can have seen what became of it: it must press
 * nothing in what comes next. Whatever is typed or clicked first ends that.
 */
export function dropSecondEnter(work: Promise<unknown>): void {
  const ended = new AbortController();
  let seenAt = Number.POSITIVE_INFINITY;
  const noteAnswer = (): void => {
    seenAt = performance.now() + UNSEEN_MS;
  };
  work.then(noteAnswer, noteAnswer);
  const listen = (type: 'keydown' | 'beforeinput' | 'pointerdown', hear: (event: never) => void): void =>
    window.addEventListener(type, hear as (event: Event) => void, { capture: true, signal: ended.signal });
  listen('keydown', (event: globalThis.KeyboardEvent) => {
    if (event.repeat || ['Control', 'Meta', 'Shift'].includes(event.key)) return;
    ended.abort();
    if (event.key !== 'Enter' || event.timeStamp > seenAt) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  });
  // Handwriting and dictation have no keys. The first Enter itself writes no text.
  listen('beforeinput', ({ data }: InputEvent) => data && ended.abort());
  listen('pointerdown', () => ended.abort());
}
