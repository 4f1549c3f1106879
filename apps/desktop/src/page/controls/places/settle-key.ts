import type { KeyboardEvent } from 'react';
import { isComposing } from '../entry/composing.ts';

/** Ctrl Enter, pressed in the element itself and not in a dialog that was opened from it. */
export function isPressToSettle(event: KeyboardEvent<HTMLElement>): boolean {
  const isPressed = event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !event.altKey;
  const isHere = event.currentTarget.contains(event.target as Node);
  return isPressed && isHere && !event.defaultPrevented && !isComposing(event);
}
