import { useEffect, useRef } from 'react';
import { type GlobalShortcut, resolveGlobalShortcut } from './shortcuts.ts';

/** Acts on a shortcut and answers whether it did: else the key is left to the page. */
type Act = (shortcut: GlobalShortcut) => boolean;

/** Listens to the keys that mean the same everywhere. */
export function useGlobalKeys(act: Act): void {
  const latest = useRef(act);
  useEffect(() => {
    latest.current = act;
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent): void => {
      const shortcut = resolveGlobalShortcut(event);
      if (shortcut && latest.current(shortcut)) event.preventDefault();
    };
    window.addEventListener('keydown', listen);
    return () => window.removeEventListener('keydown', listen);
  }, []);
}

const SEARCH_FIELDS = 'input[type="search"], [role="search"] input:not([type="date"])';

/** Goes to the first search of what is shown. */
export function focusSearch(): void {
  const fields = [...document.querySelectorAll<HTMLInputElement>(SEARCH_FIELDS)];
  const field = fields.find((each) => each.checkVisibility() && !each.disabled);
  field?.focus();
  field?.select();
}
