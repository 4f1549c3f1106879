import { type RefObject, useEffect } from 'react';
import { type Desk, UNSEEN_MS } from '../../state/index.ts';

/**
 * A workspace that was left and is opened again has the keys where they were, a new one in its search. Work that is
 * done gives them back as well: the button that began it was off meanwhile, and has lost them. After a failure it has
 * them again by itself, for another try, but a field of the foot that has led there gets them back to be corrected.
 */
export function useFocusOnReturn(
  search: RefObject<HTMLInputElement | null>,
  tab: string,
  { store }: Desk,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: each tab has a search of its own.
  useEffect(() => {
    const workspace = search.current?.closest('main');
    if (!workspace) return;
    let last: HTMLElement | undefined;
    let before: EventTarget | null = null;
    const note = ({ target, relatedTarget }: FocusEvent): void => {
      if (target instanceof HTMLInputElement) last = target;
      before = relatedTarget;
    };
    const leadBack = (): void => {
      const { isBusy, error } = store.get();
      const foot = document.activeElement?.closest('[data-corner]')?.parentElement;
      if (error && !isBusy && before instanceof HTMLElement && foot?.contains(before)) before.focus();
    };
    const takeKeys = (): void => {
      // A button that went off keeps the keys for a moment, though it can't use them.
      const isFree = document.activeElement?.matches('body, :disabled') ?? true;
      if (!workspace.checkVisibility() || !isFree || document.querySelector('dialog[open]')) return;
      (last?.isConnected ? last : search.current)?.focus();
    };
    const observer = new ResizeObserver(takeKeys);
    workspace.addEventListener('focusin', note);
    observer.observe(workspace);
    let wasBusy = false;
    const unsubscribe = store.subscribe(() => {
      const { isBusy, error } = store.get();
      if (wasBusy && !isBusy && !error) setTimeout(takeKeys);
      if (error) setTimeout(leadBack, UNSEEN_MS);
      wasBusy = isBusy;
    });
    return () => {
      workspace.removeEventListener('focusin', note);
      observer.disconnect();
      unsubscribe();
    };
  }, [search, tab, store]);
}
