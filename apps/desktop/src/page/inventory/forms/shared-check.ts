import {
  type DraftStorage,
  loadBookedChecks,
  loadInventoryCheckDraft,
  noteBookedCheck,
  saveInventoryCheckDraft,
} from './check-drafts.ts';
import type { CheckForm } from './check-form.ts';

/** A long count takes a moment to write: nobody may be typing then. */
const PAUSE_MS = 3000;

export interface SharedCheck {
  readonly save: () => void;
  readonly stop: () => void;
}

/** Lets a colleague at this computer go on with a count, and goes on with his. */
export function shareCheck(form: CheckForm, key: string, storage?: DraftStorage): SharedCheck {
  form.forgetBooked(loadBookedChecks(key, storage));
  const draft = loadInventoryCheckDraft(key, storage);
  if (draft && (draft.lines.length > 0 || draft.remark.trim())) form.restore(draft);

  let timer: ReturnType<typeof setTimeout> | undefined;
  const save = (): void => {
    clearTimeout(timer);
    const { bill, store, life } = form;
    const { remark } = store.get();
    saveInventoryCheckDraft(key, { lines: bill.lines, remark, requestId: life.requestId }, storage);
  };
  save();
  form.noteBooked = (check) => noteBookedCheck(key, check, storage);
  const unsubscribe = form.subscribe(() => {
    clearTimeout(timer);
    // What was submitted must not come back.
    if (form.draft) timer = setTimeout(save, PAUSE_MS);
    else save();
  });
  const stop = (): void => {
    unsubscribe();
    save();
  };
  return { save, stop };
}
