import { type RefObject, useEffect } from 'react';

/** Where Escape leads to as well. */
export const SEARCH = '[role="search"] input, [type="search"]';

/**
 * A button that is off while it works loses the keys: afterwards it has them again. A form that is done takes them
 * along: then they go back to the search. Whoever has put them elsewhere meanwhile keeps them there.
 */
export function useKeptKeys(place: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const workspace = place.current;
    if (!workspace) return;
    let working: EventTarget | undefined;

    const giveTo = (field: HTMLElement | null): void => {
      const isFree = document.activeElement === document.body && !document.querySelector('dialog[open]');
      if (isFree && field?.checkVisibility()) field.focus();
    };
    const observer = new MutationObserver((changes) => {
      for (const { target } of changes) {
        if (!(target instanceof HTMLElement)) continue;
        const isOff = target.matches(':disabled');
        // It keeps them until the page is drawn.
        if (isOff && target === document.activeElement) working = target;
        if (isOff || target !== working) continue;
        working = undefined;
        setTimeout(() => giveTo(target));
      }
    });
    const followRemoval = ({ target, relatedTarget }: FocusEvent): void => {
      if (relatedTarget) return;
      setTimeout(() => {
        if (!(target as Node).isConnected) giveTo(workspace.querySelector(SEARCH));
      });
    };

    observer.observe(workspace, { subtree: true, attributeFilter: ['disabled'] });
    workspace.addEventListener('focusout', followRemoval);
    return () => {
      observer.disconnect();
      workspace.removeEventListener('focusout', followRemoval);
    };
  }, [place]);
}
