import { type Dispatch, type SetStateAction, useEffect, useRef, useState } from 'react';
import { account } from '../account.ts';
import { Button, formatDesktopFriendlyError, Pill } from '../controls/index.ts';
import { namePending, type Till, useDelayed, usePassing, useStore } from '../state/index.ts';
import styles from './app-shell.module.css';
import { useOnline } from './use-online.ts';

export interface PendingUploadsProps {
  readonly till: Till;
  readonly busy: boolean;
  /** Reads again what is shown. */
  readonly refresh: () => Promise<unknown>;
  readonly setMessage: Dispatch<SetStateAction<string>>;
  readonly onWaiting: (isWaiting: boolean) => void;
}

/** Changes that wait for less than this are sent by the next synchronisation, and need no button. */
const UPLOADS_BY_ITSELF_MS = 30_000;

/** How much the server doesn't have yet, and a way to send it that has its place before it is needed. */
export function PendingUploads({ till, busy, refresh, setMessage, onWaiting }: PendingUploadsProps) {
  const isOnline = useOnline();
  const pending = useStore(till, namePending);
  const isFresh = useStore(till, (state) => state.isFresh);
  const isWaiting = pending !== '';
  const isStuck = useDelayed(isWaiting, UPLOADS_BY_ITSELF_MS) || (isWaiting && isOnline === false);
  const [isRunning, setIsRunning] = useState(false);
  const [done, setDone] = useState('');
  const failure = useRef('');
  usePassing(done, () => setDone(''));
  useEffect(() => onWaiting(isWaiting), [isWaiting, onWaiting]);

  // Neither a failure is true once nothing waits any more, nor a success once something waits again.
  useEffect(() => {
    if (isWaiting) setDone('');
    else setMessage((shown) => (shown === failure.current ? '' : shown));
  }, [isWaiting, setMessage]);

  async function upload(): Promise<void> {
    setIsRunning(true);
    try {
      await account.upload();
      await refresh();
      setDone('待同步单据已补传');
    } catch (cause) {
      failure.current = formatDesktopFriendlyError(cause, '补传失败，请检查网络后重试');
      setMessage(failure.current);
    } finally {
      setIsRunning(false);
    }
  }

  const settled = isFresh ? '已全部同步' : isOnline === false ? '等待联网同步' : '正在同步…';
  return (
    <>
      <Pill icon="sync" tone={isWaiting ? 'pending' : undefined}>
        {pending || settled}
      </Pill>
      <span className={styles.upload}>
        {done && <Pill role="status">{done}</Pill>}
        {!done && isStuck && (
          <Button size="sm" disabled={busy || isRunning} onClick={() => void upload()}>
            补传待同步单据
          </Button>
        )}
      </span>
    </>
  );
}
