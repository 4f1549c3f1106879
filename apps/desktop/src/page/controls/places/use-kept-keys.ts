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
    let working: Element | undefined;

    /** Without a field to the search. */
    const giveTo = (field: Element | null = workspace.querySelector(SEARCH)): void => {
      const isFree = document.activeElement === document.body && !document.querySelector('dialog[open]');
      if (isFree && field instanceof HTMLElement && field.checkVisibility()) field.focus();
    };
    const observer = new MutationObserver(() => {
      const { activeElement } = document;
      // It keeps them until the page is drawn.
      if (activeElement?.matches(':disabled') && workspace.contains(activeElement)) working = activeElement;
      if (!working || (working.isConnected && working.matches(':disabled'))) return;
      const last = working;
      working = undefined;
      setTimeout(() => giveTo(last.isConnected ? last : undefined));
    });
    const followRemoval = ({ target, relatedTarget }: FocusEvent): void => {
      if (relatedTarget) return;
      setTimeout(() => {
        if (!(target as Node).isConnected) giveTo();
      });
    };

    observer.observe(workspace, { subtree: true, childList: true, attributeFilter: ['disabled'] });
    workspace.addEventListener('focusout', followRemoval);
    return () => {
      observer.disconnect();
      workspace.removeEventListener('focusout', followRemoval);
    };
  }, [place]);
}
