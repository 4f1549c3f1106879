import { STORED_VALUE_METHOD, STORED_VALUE_TOP_UP } from '@marwinto/shared/retail';
import { dbWriteTransaction } from '../database/index.ts';
import type { CashierScope, OnlineTradeCommandClient } from './online-trade.ts';

interface PaidDocument {
  readonly paymentMethod?: string | null | undefined;
  /** The document gives, takes or takes back points. */
  readonly hasPointsActivity?: boolean | undefined;
}

/** A planned write, with the facts that decide whether this device or the server does it. */
export type DomainWriteSpec =
  | (PaidDocument & {
      readonly kind: 'sale';
      /** The rows are only prepared: the server stores them together with its own. */
      readonly captureForRemoteCommit?: boolean | undefined;
    })
  | (PaidDocument & { readonly kind: 'sale.cancel' | 'exchange.cancel' })
  | (PaidDocument & {
      readonly kind: 'exchange';
      /** The tenant settles all trades in full at the counter. */
      readonly retail?: boolean | undefined;
      /** The exchange refunds a sale that was settled in full at the counter. */
      readonly historicalRefund?: boolean | undefined;
    })
  | { readonly kind: 'top-up' | 'linked-receipt'; readonly retail?: boolean | undefined }
  | { readonly kind: 'top-up.cancel'; readonly receiptKind?: string | null | undefined }
  | { readonly kind: 'points.adjust' | 'local-only' };

export type DomainWriteKind = DomainWriteSpec['kind'];

export type DomainWriteRoute =
  { readonly channel: 'local' } | { readonly channel: 'online'; readonly intentKind: DomainWriteKind };

/** The local books don't know what other devices have taken of a balance, so such a trade is the server's. */
export class OnlineWriteRequiredError extends Error {
  override readonly name = 'OnlineWriteRequiredError';
  readonly intentKind: DomainWriteKind;
  readonly userMessage = '这笔业务须由服务器记账，请联网后重试';

  constructor(intentKind: DomainWriteKind) {
    super(`该交易须通过 V2 在线命令提交（${intentKind}），不能写入本地离线账本`);
    this.intentKind = intentKind;
  }
}

export function resolveDomainWriteChannel(spec: DomainWriteSpec): DomainWriteRoute {
  return isOnline(spec) ? { channel: 'online', intentKind: spec.kind } : { channel: 'local' };
}

function isOnline(spec: DomainWriteSpec): boolean {
  switch (spec.kind) {
    case 'sale':
      return !spec.captureForRemoteCommit && movesCustomerAssets(spec);
    case 'sale.cancel':
    case 'exchange.cancel':
      return movesCustomerAssets(spec);
    case 'exchange':
      return !!spec.retail || !!spec.historicalRefund || movesCustomerAssets(spec);
    case 'top-up':
    case 'linked-receipt':
      return !!spec.retail;
    case 'top-up.cancel':
      return spec.receiptKind === STORED_VALUE_TOP_UP;
    case 'points.adjust':
      return true;
    case 'local-only':
      return false;
  }
}

function movesCustomerAssets({ paymentMethod, hasPointsActivity }: PaidDocument): boolean {
  return paymentMethod === STORED_VALUE_METHOD || !!hasPointsActivity;
}

/** Gives the local writer. Throws when the trade is the server's, or when another one on the bill is still open. */
export async function resolveDomainTransactionWriter({
  spec,
  scope,
  input,
  onlineTrade,
}: {
  readonly spec: DomainWriteSpec;
  readonly scope: CashierScope;
  /** Names the bill that is written, and the form that it comes from. */
  readonly input?:
    | {
        readonly billNo?: string | null | undefined;
        readonly clientRequestId?: string | null | undefined;
      }
    | undefined;
  readonly onlineTrade?:
    | Pick<OnlineTradeCommandClient, 'assertBillNotPending' | 'assertRequestNotPending'>
    | undefined;
}): Promise<typeof dbWriteTransaction> {
  const route = resolveDomainWriteChannel(spec);
  if (route.channel === 'online') throw new OnlineWriteRequiredError(route.intentKind);
  const { billNo, clientRequestId } = input ?? {};
  if (billNo) await onlineTrade?.assertBillNotPending(scope, billNo);
  if (clientRequestId) await onlineTrade?.assertRequestNotPending(scope, clientRequestId);
  return dbWriteTransaction;
}
