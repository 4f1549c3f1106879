import type { KeyboardEvent as ReactKeyboardEvent } from 'react';

/** The key belongs to the input method that is composing a text: Enter takes a word there, Escape drops it. */
export function isComposing(event: KeyboardEvent | ReactKeyboardEvent): boolean {
  const { isComposing: isOn, keyCode } = 'nativeEvent' in event ? event.nativeEvent : event;
  return isOn || keyCode === 229;
}
