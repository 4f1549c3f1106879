import { type RefObject, useContext, useLayoutEffect } from 'react';
import { Button, ConfirmationContext, focusSoon } from '../../controls/index.ts';
import type { BillLife } from './bill-life.ts';

export interface ClearButtonProps {
  readonly life: Pick<BillLife<unknown, unknown>, 'canClear' | 'clear' | 'confirm'>;
  readonly search: RefObject<HTMLInputElement | null>;
}

/** Gives up the bill in hand, and leads to the next one. */
export function ClearButton({ life, search }: ClearButtonProps) {
  const confirm = useContext(ConfirmationContext);

  // The last line asks the same question.
  useLayoutEffect(() => {
    life.confirm = confirm;
  }, [life, confirm]);

  async function clear(): Promise<void> {
    if (await life.clear()) focusSoon(search);
  }

  return (
    <Button variant="ghost" size="sm" disabled={!life.canClear} onClick={() => void clear()}>
      清空
    </Button>
  );
}
