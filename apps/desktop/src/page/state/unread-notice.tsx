import { createContext, use } from 'react';
import { createPortal } from 'react-dom';
import { Banner, Button, Notice } from '../controls/index.ts';
import { usePassingError } from './use-passing-error.ts';

interface Sight {
  readonly workspace: string;
  /** The line over another workspace, while that one is shown. */
  readonly elsewhere: Element | null;
}

/** Whether a screen is in sight. */
export const SightContext = createContext<Sight>({ workspace: '', elsewhere: null });

interface UnreadNoticeProps {
  readonly error: string;
  /** Stays until somebody says that he has seen it. */
  readonly stays?: boolean;
  readonly onRead: () => void;
}

/** What came to nothing. Whoever leaves the workspace before he can have read it is told wherever he is. */
export function UnreadNotice({ error, stays = false, onRead }: UnreadNoticeProps) {
  const { workspace, elsewhere } = use(SightContext);
  usePassingError(stays || elsewhere ? '' : error, onRead);
  if (!error) return null;
  const answer = (
    // The keys stay where the next bill begins.
    <Button size="sm" onMouseDown={(event) => event.preventDefault()} onClick={onRead}>
      知道了
    </Button>
  );
  if (elsewhere) {
    return createPortal(
      <Banner tone="warning" actions={answer}>{`「${workspace}」${error}`}</Banner>,
      elsewhere,
    );
  }
  return (
    <Notice tone="error">
      {stays ? <p>{error}</p> : error}
      {stays && answer}
    </Notice>
  );
}
