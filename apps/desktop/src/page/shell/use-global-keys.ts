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

/** Goes to the first search of what is shown, if there is one. */
export function focusSearch(): boolean {
  const fields = [...document.querySelectorAll<HTMLInputElement>(SEARCH_FIELDS)];
  const field = fields.find((each) => each.checkVisibility() && !each.disabled);
  field?.focus();
  field?.select();
  return field !== undefined;
}

/** What stands first in a workspace without a search: what it marks so, else what the Tab key would lead to. */
const FIRST_FIELDS = ['[data-autofocus]', 'button:enabled:not([tabindex="-1"])'];

/**
 * Whoever opens a workspace goes on with the keys: in its search, else where it begins, unless it has put them
 * elsewhere by itself.
 */
export function useKeysOnOpening(workspace: string, isThere: boolean): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: each workspace that is opened.
  useEffect(() => {
    if (!isThere) return;
    let frame = 0;
    // By then a workspace that was left has given the keys back to where they were.
    const lookSoon = (): void => {
      frame = requestAnimationFrame(() => {
        frame = requestAnimationFrame(look);
      });
    };
    function look(): void {
      const place = [...document.querySelectorAll('main')].find((each) => each.checkVisibility());
      // A screen may first read what was written down of its forms.
      if (!place) lookSoon();
      else if (!place.contains(document.activeElement) && !document.querySelector('dialog[open]')) {
        if (!focusSearch()) focusFirst(place);
      }
    }
    lookSoon();
    return () => cancelAnimationFrame(frame);
  }, [workspace, isThere]);
}

function focusFirst(place: Element): void {
  const first = FIRST_FIELDS.map((fields) => place.querySelector<HTMLElement>(fields));
  first.find((field) => field !== null)?.focus();
}
