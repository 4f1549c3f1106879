import { useRef, useState } from 'react';
import { account } from '../account.ts';
import { Banner, Button, formatDesktopFriendlyError, Icon } from '../controls/index.ts';
import { countPending, type Till, useStore } from '../state/index.ts';

const UPLOADED = '待同步单据已补传';

export interface PendingSyncBarProps {
  readonly till: Till;
  readonly busy: boolean;
  readonly showCount?: boolean;
  readonly successMessage?: string;
  readonly onBusyChange?: (isBusy: boolean) => void;
  /** Reads the host's lists again. */
  readonly refresh?: () => Promise<unknown>;
  readonly onDone: (message: string) => void;
  readonly onError: (message: string) => void;
}

/** Offers to upload what the server doesn't have yet. */
export function PendingSyncBar({
  till,
  busy,
  showCount = false,
  successMessage = UPLOADED,
  onBusyChange,
  refresh,
  onDone,
  onError,
}: PendingSyncBarProps) {
  const [isRunning, setIsRunning] = useState(false);
  const [refreshError, setRefreshError] = useState('');
  const running = useRef(false);
  const count = useStore(till, countPending);
  if (count === 0 && !refreshError) return null;

  async function run(work: () => Promise<void>): Promise<void> {
    if (busy || running.current) return;
    running.current = true;
    setIsRunning(true);
    onBusyChange?.(true);
    try {
      await work();
    } finally {
      running.current = false;
      setIsRunning(false);
      onBusyChange?.(false);
    }
  }

  async function readAgain(done: string): Promise<boolean> {
    try {
      await refresh?.();
      onDone(done);
      return true;
    } catch (cause) {
      setRefreshError(
        `数据已补传，列表暂未更新。${formatDesktopFriendlyError(cause, '请稍后重试')}，请点「重新刷新列表」。`,
      );
      return false;
    }
  }

  async function upload(): Promise<void> {
    setRefreshError('');
    try {
      await account.upload();
    } catch (cause) {
      onError(formatDesktopFriendlyError(cause, '补传失败，请检查网络后重试'));
      return;
    }
    if (!(await readAgain(successMessage))) onDone(UPLOADED);
  }

  async function refreshAgain(): Promise<void> {
    if (await readAgain('列表已刷新')) setRefreshError('');
  }

  const isDisabled = busy || isRunning;
  return (
    <Banner
      actions={
        <>
          {count > 0 && (
            <Button size="sm" disabled={isDisabled} onClick={() => run(upload)}>
              <Icon name="sync" />
              补传待同步单据
            </Button>
          )}
          {refreshError && (
            <Button size="sm" disabled={isDisabled} onClick={() => run(refreshAgain)}>
              重新刷新列表
            </Button>
          )}
        </>
      }
    >
      {refreshError || (showCount && `当前仍有 ${count} 笔本地待同步记录`)}
    </Banner>
  );
}
