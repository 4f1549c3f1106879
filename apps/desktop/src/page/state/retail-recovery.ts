import { isRetailBlockingErrorMessage } from '@marwinto/shared/retail';
import { account } from '../account.ts';

/** After a failed write: asks in the background what became of a trade that the server may have booked. */
export function refreshRetailPendingOnError(cause: unknown): void {
  const message = cause instanceof Error ? cause.message : String(cause);
  if (!isRetailBlockingErrorMessage(message)) return;
  // The till tells what was found. The banner's own button reports a failure; here the screen shows its own error.
  account.recoverRetailPending().catch(() => undefined);
}
