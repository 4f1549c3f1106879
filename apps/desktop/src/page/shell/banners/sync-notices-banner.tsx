import type { CatalogView, SyncNotice } from '@marwinto/shared/bridge';
import { useState } from 'react';
import { account } from '../../account.ts';
import { Banner, Button, formatDesktopFriendlyError } from '../../controls/index.ts';

export interface SyncNoticesBannerProps {
  readonly notices: readonly SyncNotice[];
  readonly onAcknowledged: (view: CatalogView) => void;
  readonly onError: (message: string) => void;
}

/** Work that the synchronisation had to give up: the user learns of each bill once. */
export function SyncNoticesBanner({ notices, onAcknowledged, onError }: SyncNoticesBannerProps) {
  const [isBusy, setIsBusy] = useState(false);
  if (notices.length === 0) return null;

  async function acknowledge(): Promise<void> {
    setIsBusy(true);
    try {
      onAcknowledged(await account.acknowledgeSyncNotices({ ids: notices.map(({ id }) => id) }));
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
        <Button size="sm" disabled={isBusy} onClick={acknowledge}>
          知道了
        </Button>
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

const momentFormat = new Intl.DateTimeFormat('zh-CN', {
  month: 'numeric',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});

function formatMoment(at: number): string {
  return momentFormat.format(at);
}
