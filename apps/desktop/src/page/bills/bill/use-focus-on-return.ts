import { type RefObject, useEffect } from 'react';
import { isDialogOpen, isTypingUnread, UNSEEN_MS } from '../../keys/index.ts';
import type { Desk } from '../../state/index.ts';

/** The sums that a refusal may name. The labels of their fields say more: 实收（含原单）. */
const SUM = /优惠|实[收付退]/;

/**
 * A workspace that was left and is opened again has the keys where they were, a new one in its search. Work that is
 * done gives them back as well: the button that began it was off meanwhile, and has lost them. After a failure it has
 * them again by itself, for another try, or the field of a sum that the refusal names, to be corrected. No other refusal
 * leads to one: a quantity for the next customer would become the payment of this one.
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
    const note = ({ target }: FocusEvent): void => {
      if (target instanceof HTMLInputElement) last = target;
    };
    const leadToRefused = (): void => {
      const { isBusy, error } = store.get();
      const [name] = SUM.exec(error) ?? [];
      if (!name || isBusy || isTypingUnread()) return;
      const foot = document.activeElement?.closest('[data-corner]')?.parentElement;
      const labels = [...(foot?.querySelectorAll('label') ?? [])];
      labels.find(({ textContent }) => textContent.includes(name))?.control?.focus();
    };
    const takeKeys = (): void => {
      // A button that went off keeps the keys for a moment, though it can't use them.
      const isFree = document.activeElement?.matches('body, :disabled') ?? true;
      if (!workspace.checkVisibility() || !isFree || isDialogOpen()) return;
      (last?.isConnected ? last : search.current)?.focus();
    };
    const observer = new ResizeObserver(takeKeys);
    workspace.addEventListener('focusin', note);
    observer.observe(workspace);
    let wasBusy = false;
    const unsubscribe = store.subscribe(() => {
      const { isBusy, error } = store.get();
      if (wasBusy && !isBusy && !error) setTimeout(takeKeys);
      if (error) setTimeout(leadToRefused, UNSEEN_MS);
      wasBusy = isBusy;
    });
    return () => {
      workspace.removeEventListener('focusin', note);
      observer.disconnect();
      unsubscribe();
    };
  }, [search, tab, store]);
}
