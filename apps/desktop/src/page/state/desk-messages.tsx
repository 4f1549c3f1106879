import { type ReactNode, useEffect } from 'react';
import { Button, Notice } from '../controls/index.ts';
import { CommandConflictNotice } from './command-conflict.tsx';
import type { Desk } from './desk.ts';
import { useStore } from './store.ts';
import { usePassingError } from './use-passing-error.ts';

export interface DeskMessagesProps {
  readonly desk: Desk;
  /**
   * What has been done lies over the end of the place: where that goes on being used it passes by itself, and where the
   * place tells it already it is hidden.
   */
  readonly status?: 'stays' | 'passes' | 'hidden';
  /** What can be done about an error, which then stays until it is done. */
  readonly errorActions?: ReactNode;
}

const SHOWN_MS = 8000;

/** Everything that a desk has to say, for the `Messages` of its place. */
export function DeskMessages({ desk, status: look = 'stays', errorActions }: DeskMessagesProps) {
  const { isBusy, error, status, refreshError, conflict } = useStore(desk.store);
  const isPassing = look === 'passes';
  const passing = isPassing && !refreshError ? status : '';
  useEffect(() => {
    if (!passing) return;
    const timer = setTimeout(() => desk.setStatus(''), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [desk, passing]);
  usePassingError(desk, Boolean(errorActions));
  const shownStatus = look === 'hidden' ? '' : status;
  return (
    <>
      {error && (
        <Notice tone="error">
          {errorActions ? <p>{error}</p> : error}
          {errorActions}
        </Notice>
      )}
      {!refreshError && <Notice tone="info">{shownStatus}</Notice>}
      {refreshError && (
        <Notice tone="warning">
          {shownStatus && <h3>{shownStatus}</h3>}
          <p>{refreshError}</p>
          <Button size="sm" disabled={isBusy} onClick={() => void desk.refreshAgain()}>
            重新刷新列表
          </Button>
        </Notice>
      )}
      {conflict && <CommandConflictNotice {...conflict} conflict={conflict.info} busy={isBusy} />}
    </>
  );
}
