import { useEffect } from 'react';
import { loadInventoryCheckDraft, saveInventoryCheckDraft } from './check-drafts.ts';
import type { CheckForm } from './check-form.ts';

/** A long count takes a moment to write: nobody may be typing then. */
const PAUSE_MS = 3000;

/** Those that are shared already: one form may stand in several workspaces. */
const sharedForms = new WeakSet<CheckForm>();

/** Lets a colleague at this computer go on with a count, and goes on with his. */
export function useSharedCheckDraft(form: CheckForm, key: string): void {
  useEffect(() => {
    if (sharedForms.has(form)) return;
    sharedForms.add(form);
    const draft = loadInventoryCheckDraft(key);
    if (draft && (draft.lines.length > 0 || draft.remark.trim())) form.restore(draft);

    let timer: ReturnType<typeof setTimeout> | undefined;
    const save = (): void => {
      clearTimeout(timer);
      saveInventoryCheckDraft(key, { lines: form.bill.lines, remark: form.store.get().remark });
    };
    save();
    const unsubscribe = form.subscribe(() => {
      clearTimeout(timer);
      // What was submitted must not come back.
      if (form.draft) timer = setTimeout(save, PAUSE_MS);
      else save();
    });
    window.addEventListener('pagehide', save);
    return () => {
      sharedForms.delete(form);
      unsubscribe();
      window.removeEventListener('pagehide', save);
      save();
    };
  }, [form, key]);
}
