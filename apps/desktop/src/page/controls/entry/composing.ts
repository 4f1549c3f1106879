import type { KeyboardEvent } from 'react';

/** The key belongs to the input method that is composing a text: Enter takes a word there, Escape drops it. */
export function isComposing(event: KeyboardEvent): boolean {
  return event.nativeEvent.isComposing || event.keyCode === 229;
}
