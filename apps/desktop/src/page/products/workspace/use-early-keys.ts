import { type RefObject, useEffect } from 'react';
import type { ProductArchive } from './product-archive.ts';

/** Keys that follow each other faster than this were typed without looking. */
const SAME_TEXT_MS = 700;

/**
 * Drops what is typed for a new product while its form still waits for the last one to be saved, and all that follows
 * without a pause: the end of a code would be saved as a code.
 */
export function useEarlyKeys(search: RefObject<HTMLElement | null>, archive: ProductArchive): void {
  useEffect(() => {
    let droppedAt = Number.NEGATIVE_INFINITY;
    function drop(event: KeyboardEvent): void {
      const { key, target, timeStamp } = event;
      const isRest = timeStamp - droppedAt < SAME_TEXT_MS;
      // Whoever has clicked into a field meanwhile types there.
      const isEarly = archive.isFormAwaited && target instanceof HTMLButtonElement;
      const leadsElsewhere = event.ctrlKey && key !== 'Enter';
      if (!(isRest || isEarly) || leadsElsewhere || !search.current?.checkVisibility()) return;
      // An impatient second Enter is no text.
      if (isRest || key.length === 1) droppedAt = timeStamp;
      event.preventDefault();
      event.stopPropagation();
    }
    window.addEventListener('keydown', drop, { capture: true });
    return () => window.removeEventListener('keydown', drop, { capture: true });
  }, [search, archive]);
}
