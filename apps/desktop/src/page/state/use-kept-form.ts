import { useEffect, useRef } from 'react';
import { DraftKeeper, type KeptDraft, type KeptText, type ResumableForm, readDraft } from './draft-keeper.ts';

/** Fills the form with what was written down of it, and writes down what becomes of it. Nothing is kept without a text. */
export function useKeptForm<Draft extends KeptDraft>(
  form: ResumableForm<Draft>,
  kept: KeptText | undefined,
): void {
  const first = useRef(kept);
  useEffect(() => {
    if (!first.current) return;
    const { text, write } = first.current;
    const draft = readDraft<Draft>(text);
    if (draft) form.resume(draft);
    const keeper = new DraftKeeper(form, write);
    form.writeDown = keeper.flush;
    return keeper.start();
  }, [form]);
}
