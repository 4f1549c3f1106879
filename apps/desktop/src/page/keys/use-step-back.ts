import { type RefObject, useEffect } from 'react';
import { isComposing } from './composing.ts';
import { BEGINNING } from './use-kept-keys.ts';

/**
 * Escape leads one step back, wherever the keys are: out of what was opened within the workspace, which marks its way
 * out by `data-back`, else to the search.
 */
export function useStepBack(place: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    function stepBack(event: KeyboardEvent): void {
      const workspace = place.current;
      if (event.key !== 'Escape' || event.repeat || event.defaultPrevented || isComposing(event)) return;
      if (!workspace?.checkVisibility() || document.querySelector('dialog[open]')) return;
      const { activeElement: focused } = document;
      if (focused !== document.body && !workspace.contains(focused)) return;
      // A search is emptied first.
      if (focused instanceof HTMLInputElement && focused.matches(BEGINNING) && focused.value) return;
      event.preventDefault();
      const ways = [...workspace.querySelectorAll<HTMLButtonElement>('[data-back]')];
      const way = ways.findLast((button) => button.checkVisibility());
      if (way) way.click();
      else workspace.querySelector<HTMLElement>(BEGINNING)?.focus();
    }
    window.addEventListener('keydown', stepBack);
    return () => window.removeEventListener('keydown', stepBack);
  }, [place]);
}
