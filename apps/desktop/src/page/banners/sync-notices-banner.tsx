import { formatMoment } from '@marwinto/shared/calendar';
import { useState } from 'react';
import { account } from '../account.ts';
import { Banner, Button, formatDesktopFriendlyError } from '../controls/index.ts';
import { type Till, useStore } from '../state/index.ts';
import { useWorkspaceNavigation } from '../workspaces/index.ts';

export interface SyncNoticesBannerProps {
  readonly till: Till;
  readonly onError: (message: string) => void;
}

/** Work that the synchronisation had to give up: the user learns of each bill once. */
export function SyncNoticesBanner({ till, onError }: SyncNoticesBannerProps) {
  const { syncNotices: notices } = useStore(till);
  const { canOpen, openWith } = useWorkspaceNavigation();
  const [isBusy, setIsBusy] = useState(false);
  if (notices.length === 0) return null;
  const codes = [...new Set(notices.flatMap(({ toCount = [] }) => toCount))];

  async function acknowledge(): Promise<void> {
    setIsBusy(true);
    try {
      await account.acknowledgeSyncNotices({ ids: notices.map(({ id }) => id) });
    } catch (cause) {
      onError(formatDesktopFriendlyError(cause, '操作失败，请稍后重试'));
    } finally {
      setIsBusy(false);
    }
  }

  return (
    <Banner
      tone="warning"
      actions={
        <>
          {codes.length > 0 && canOpen('inventory-check') && (
            <Button size="sm" onClick={() => openWith('inventory-check', { codes })}>
              重新盘点
            </Button>
          )}
          <Button size="sm" disabled={isBusy} onClick={acknowledge}>
            知道了
          </Button>
        </>
      }
    >
      <ul>
        {notices.map(({ id, label, reason, at }) => (
          <li key={id}>{`${label}：${reason} · ${formatMoment(at)}`}</li>
        ))}
      </ul>
    </Banner>
  );
}
