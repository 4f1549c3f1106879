import type { CatalogView } from '@marwinto/shared/bridge';
import { useRef, useState } from 'react';
import { account } from '../../account.ts';
import { Banner, Button, formatDesktopFriendlyError, Icon } from '../../controls/index.ts';
import { countPending } from '../workspaces/catalog-view.ts';

const UPLOADED = '待同步单据已补传';

export interface PendingSyncBarProps {
  readonly catalog: CatalogView;
  readonly busy: boolean;
  readonly showCount?: boolean;
  readonly successMessage?: string;
  readonly onBusyChange?: (isBusy: boolean) => void;
  /** Reads the host's view again. */
  readonly refresh?: () => Promise<CatalogView>;
  readonly onDone: (view: CatalogView, message: string) => void;
  readonly onError: (message: string) => void;
}

/** Offers to upload what the server doesn't have yet. */
export function PendingSyncBar({
  catalog,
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
  const count = countPending(catalog);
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

  function reportRefreshError(cause: unknown): void {
    setRefreshError(
      `数据已补传，列表暂未更新。${formatDesktopFriendlyError(cause, '请稍后重试')}，请点「重新刷新列表」。`,
    );
  }

  async function upload(): Promise<void> {
    setRefreshError('');
    let uploaded: CatalogView;
    try {
      uploaded = await account.upload();
    } catch (cause) {
      onError(formatDesktopFriendlyError(cause, '补传失败，请检查网络后重试'));
      return;
    }
    try {
      onDone(refresh ? await refresh() : uploaded, successMessage);
    } catch (cause) {
      // The host's own lists stay; what the upload has changed is taken from its answer.
      const { pendingSales, pendingMasterData, pendingPurchases, pendingInventory, pendingFinance } =
        uploaded;
      const counts = { pendingSales, pendingMasterData, pendingPurchases, pendingInventory, pendingFinance };
      const { attempt, attemptSynced } = uploaded;
      onDone({ ...uploaded, ...catalog, ...counts, attempt, attemptSynced }, UPLOADED);
      reportRefreshError(cause);
    }
  }

  async function refreshAgain(): Promise<void> {
    if (!refresh) return;
    try {
      const view = await refresh();
      setRefreshError('');
      onDone(view, '列表已刷新');
    } catch (cause) {
      reportRefreshError(cause);
    }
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
