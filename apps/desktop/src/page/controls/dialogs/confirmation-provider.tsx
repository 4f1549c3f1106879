import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import { Button } from '../actions/button.tsx';
import { ConfirmationContext, type ConfirmationRequest } from './confirmation.ts';
import { Dialog } from './dialog.tsx';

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
  return (
    <Dialog
      title={title}
      description={description}
      onClose={() => answer(false)}
      actions={
        <>
          <Button data-autofocus onClick={() => answer(false)}>
            取消
          </Button>
          <Button variant="danger" onClick={() => answer(true)}>
            {confirmLabel}
          </Button>
        </>
      }
    />
  );
}
