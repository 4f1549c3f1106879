import { type ReactNode, useCallback, useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { Button } from './button.tsx';
import { ConfirmationContext, type ConfirmationRequest } from './confirmation.ts';
import { trapDialogTabKey } from './dialog-focus.ts';

interface Question extends ConfirmationRequest {
  answer(isConfirmed: boolean): void;
}

/** Lets everything inside it ask the user to confirm, one question at a time. */
export function ConfirmationProvider({ children }: { readonly children: ReactNode }) {
  const [question, setQuestion] = useState<Question | null>(null);
  const open = useRef<Question | null>(null);

  const confirm = useCallback((request: ConfirmationRequest) => {
    if (open.current) return Promise.resolve(false);
    return new Promise<boolean>((resolve) => {
      const answer = (isConfirmed: boolean): void => {
        open.current = null;
        setQuestion(null);
        resolve(isConfirmed);
      };
      open.current = { ...request, answer };
      setQuestion(open.current);
    });
  }, []);

  useEffect(() => () => open.current?.answer(false), []);

  return (
    <ConfirmationContext value={confirm}>
      {children}
      {question && <ConfirmationDialog {...question} />}
    </ConfirmationContext>
  );
}

function ConfirmationDialog({ title, description, confirmLabel, answer }: Question) {
  const id = useId();
  const dialog = useRef<HTMLDialogElement>(null);
  const refusal = useRef<HTMLButtonElement>(null);

  useLayoutEffect(() => {
    const element = dialog.current;
    element?.showModal();
    refusal.current?.focus();
    // Closing it gives the focus back to whatever had it before.
    return () => element?.close();
  }, []);

  return (
    <dialog
      ref={dialog}
      className="dialog"
      aria-labelledby={`${id}title`}
      aria-describedby={`${id}text`}
      onKeyDown={trapDialogTabKey}
      onCancel={(event) => {
        event.preventDefault();
        answer(false);
      }}
    >
      <h2 id={`${id}title`}>{title}</h2>
      <p id={`${id}text`}>{description}</p>
      <div className="dialog-actions">
        <Button ref={refusal} onClick={() => answer(false)}>
          取消
        </Button>
        <Button variant="danger" onClick={() => answer(true)}>
          {confirmLabel}
        </Button>
      </div>
    </dialog>
  );
}
