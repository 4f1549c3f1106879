import { useEffect } from 'react';
import type { CheckForm } from './check-form.ts';
import { shareCheck } from './shared-check.ts';

/** Forms that are shared already: one form may stand in several workspaces. */
const sharedForms = new WeakSet<CheckForm>();

export function useSharedCheckDraft(form: CheckForm, key: string): void {
  useEffect(() => {
    if (sharedForms.has(form)) return;
    sharedForms.add(form);
    const { save, stop } = shareCheck(form, key);
    window.addEventListener('pagehide', save);
    return () => {
      sharedForms.delete(form);
      window.removeEventListener('pagehide', save);
      stop();
    };
  }, [form, key]);
}
