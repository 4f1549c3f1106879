import type { KeyboardEvent } from 'react';

/** Enter that is held down counts once: it must not press what it has led to as well. */
export function dropHeldEnter(event: KeyboardEvent): void {
  if (event.key !== 'Enter' || !event.repeat || event.target instanceof HTMLTextAreaElement) return;
  event.preventDefault();
  event.stopPropagation();
}
