import { type RefObject, useEffect } from 'react';

/**
 * Up means what it does in the search wherever a button has no use for it: one that was clicked, or has the keys back from a
 * dialog. Whoever presses it then names the customer.
 */
export function useUpFromButtons(search: RefObject<HTMLInputElement | null>): void {
  useEffect(() => {
    function leadUp(event: KeyboardEvent): void {
      const { key, target, defaultPrevented } = event;
      const { activeElement } = document;
      const isUnused = activeElement === target && !defaultPrevented;
      if (key !== 'ArrowUp' || !isUnused || !activeElement?.matches('button:not(dialog *)')) return;
      if (search.current?.checkVisibility())
        search.current.dispatchEvent(new KeyboardEvent(event.type, event));
    }
    window.addEventListener('keydown', leadUp);
    return () => window.removeEventListener('keydown', leadUp);
  }, [search]);
}
