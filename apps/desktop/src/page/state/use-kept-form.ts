import { useEffect, useRef } from 'react';
import { DraftKeeper, type KeptDraft, type KeptText, type ResumableForm, readDraft } from './draft-keeper.ts';

/** Forms that are stored already: one form may stand in several workspaces. */
const keptForms = new WeakSet<object>();

/** Fills the form from its stored text, then stores its changes. Without `kept` nothing is stored. */
export function useKeptForm<Draft extends KeptDraft>(
  form: ResumableForm<Draft>,
  kept: KeptText | undefined,
): void {
  const first = useRef(kept);
  useEffect(() => {
    if (!first.current || keptForms.has(form)) return;
    keptForms.add(form);
    const { text, write } = first.current;
    const draft = readDraft<Draft>(text);
    if (draft) form.resume(draft);
    const keeper = new DraftKeeper(form, write);
    form.writeDown = keeper.flush;
    const stop = keeper.start();
    return () => {
      keptForms.delete(form);
      stop();
    };
  }, [form]);
}
