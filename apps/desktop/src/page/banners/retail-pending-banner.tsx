import type { TillState } from '@marwinto/shared/bridge';
import { formatRetailRecoveryNotice, nameTrade } from '@marwinto/shared/retail';
import { account } from '../account.ts';
import { Banner, Button, formatDesktopFriendlyError } from '../controls/index.ts';
import { type Till, useStore } from '../state/index.ts';

export interface RetailPendingBannerProps {
  readonly till: Till;
  readonly busy: boolean;
  readonly onBusyChange?: (isBusy: boolean) => void;
  readonly onResolved: (notice: string) => void;
  readonly onError: (message: string) => void;
}

/** Trades that were sent and never answered. The next customer can be served all the same. */
export function RetailPendingBanner(props: RetailPendingBannerProps) {
  const { till, busy, onBusyChange, onResolved, onError } = props;
  const items = pendingOf(useStore(till));
  if (items.length === 0) return null;

  async function recover(): Promise<void> {
    onBusyChange?.(true);
    try {
      const recovered = await account.recoverRetailPending();
      const notice = formatRetailRecoveryNotice({
        ...recovered,
        remainingCount: pendingOf(till.get()).length,
        emptyMessage: '待确认收银已全部处理完成',
      });
      onResolved(notice);
    } catch (cause) {
      onError(formatDesktopFriendlyError(cause, '查看待确认交易失败，请稍后再试'));
    } finally {
      onBusyChange?.(false);
    }
  }

  const hasOneNumber = items.length === 1 && items[0]?.billNo;
  const named = `（${hasOneNumber ? '单号 ' : ''}${items.map(nameTrade).join('、')}）`;
  return (
    <Banner
      tone="warning"
      actions={
        <Button variant="primary" size="sm" disabled={busy} onClick={recover}>
          查一下有没有成功
        </Button>
      }
    >
      {`有 ${items.length} 笔待确认收银${named}，可继续为其他客户开单`}
    </Banner>
  );
}

function pendingOf({ pendingRetailList, pendingRetailCheckout }: TillState): TillState['pendingRetailList'] {
  if (pendingRetailList.length > 0) return pendingRetailList;
  return pendingRetailCheckout ? [pendingRetailCheckout] : [];
}
