import type { RefObject } from 'react';

/** Goes to the field once a dialog that closes now has given the focus back to where it was. */
export function focusSoon(field: RefObject<{ focus(): void } | null>): void {
  setTimeout(() => field.current?.focus());
}
