import type { CatalogView, PendingRetailCheckout } from '@marwinto/shared/bridge';
import { formatRetailRecoveryNotice, isRetailBlockingErrorMessage } from '@marwinto/shared/retail';
import { account } from '../../account.ts';
import { Banner, Button, formatDesktopFriendlyError } from '../../controls/index.ts';

/** After a failed write: asks in the background what became of a trade that the server may have booked. */
export function refreshRetailPendingOnError(cause: unknown, onRecovered: (view: CatalogView) => void): void {
  const message = cause instanceof Error ? cause.message : String(cause);
  if (!isRetailBlockingErrorMessage(message)) return;
  // The banner's own button reports a failure; here the screen shows its own error.
  account.recoverRetailPending().then(onRecovered, () => undefined);
}

export interface RetailPendingBannerProps {
  readonly pending?: PendingRetailCheckout | undefined;
  readonly pendingList?: readonly PendingRetailCheckout[] | undefined;
  readonly busy: boolean;
  readonly onBusyChange?: (isBusy: boolean) => void;
  readonly onResolved: (view: CatalogView, notice: string) => void;
  readonly onError: (message: string) => void;
}

/** Trades that were sent and never answered. The next customer can be served all the same. */
export function RetailPendingBanner({
  pending,
  pendingList = [],
  busy,
  onBusyChange,
  onResolved,
  onError,
}: RetailPendingBannerProps) {
  const items = pendingList.length > 0 ? pendingList : pending ? [pending] : [];
  if (items.length === 0) return null;

  async function recover(): Promise<void> {
    onBusyChange?.(true);
    try {
      const view = await account.recoverRetailPending();
      const remainingCount = view.pendingRetailList?.length ?? (view.pendingRetailCheckout ? 1 : 0);
      const notice = formatRetailRecoveryNotice({
        ...view.recoveredRetail,
        remainingCount,
        emptyMessage: '待确认收银已全部处理完成',
      });
      onResolved(view, notice);
    } catch (cause) {
      onError(formatDesktopFriendlyError(cause, '查看待确认交易失败，请稍后再试'));
    } finally {
      onBusyChange?.(false);
    }
  }

  const references = items.map(({ billNo, operationId }) => billNo || operationId).join('、');
  const named = items.length === 1 ? `（单号 ${references}）` : `（${references}）`;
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
