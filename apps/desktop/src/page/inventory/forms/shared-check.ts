import {
  type DraftStorage,
  loadBookedChecks,
  loadInventoryCheckDraft,
  noteBookedCheck,
  saveInventoryCheckDraft,
} from './check-drafts.ts';
import type { CheckForm } from './check-form.ts';

/** Writing a long count takes a moment, so it waits until the typing pauses. */
const PAUSE_MS = 3000;

export interface SharedCheck {
  readonly save: () => void;
  readonly stop: () => void;
}

/** Shares a count with the other users of this computer, and goes on with theirs. */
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
    // An emptied form is stored at once, so that a count that was submitted never comes back.
    if (form.draft) timer = setTimeout(save, PAUSE_MS);
    else save();
  });
  const stop = (): void => {
    unsubscribe();
    save();
  };
  return { save, stop };
}
