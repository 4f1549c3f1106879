export const RETAIL_BLOCKING_ERROR_PATTERN =
  /请返回原单核对|请先恢复收银|本单待确认|交易正在确认|正在等待收银确认/;
export const INVENTORY_SNAPSHOT_CONFLICT_PATTERN = /inventory snapshot conflict/i;
export const INVENTORY_HAS_MOVED = '库存已变动，请刷新库存后重新核对盘点';

/** Whether the message says that an earlier trade of the bill still waits for the server's answer. */
export function isRetailBlockingErrorMessage(message: string): boolean {
  return RETAIL_BLOCKING_ERROR_PATTERN.test(message);
}

export function isInventorySnapshotConflictMessage(message: string): boolean {
  return INVENTORY_SNAPSHOT_CONFLICT_PATTERN.test(message);
}

export function formatRetailOrInventoryError(message: string): string {
  if (isRetailBlockingErrorMessage(message)) {
    return '该笔待确认交易正在核实，不影响为其他客户开单，可点击上方提示条查一下进度';
  }
  if (isInventorySnapshotConflictMessage(message)) return INVENTORY_HAS_MOVED;
  return message;
}

export interface RecoveredTrade {
  readonly billNo?: string | null | undefined;
  /** The table in which the server books the trade first. */
  readonly table?: string | undefined;
  /** The customer and the amount, as a text. */
  readonly subject?: string | undefined;
  /** The trade voids the bill that it names. */
  readonly isVoid?: boolean | undefined;
}

const TRADE_NAMES: Readonly<Record<string, string>> = {
  sales_orders: '销售单',
  sales_exchanges: '退换货单',
  receipts: '充值',
  customer_asset_flows: '积分调整',
};

/** The bill number, or, before the trade has one, its kind with customer and amount. */
export function nameTrade({ billNo, table = '', subject }: RecoveredTrade): string {
  return billNo || [TRADE_NAMES[table] ?? '交易', subject].filter(Boolean).join(' ');
}

export interface UnsettledTrade extends RecoveredTrade {
  readonly message?: string | null | undefined;
}

export interface RetailRecoveryNotice {
  readonly confirmed?: readonly RecoveredTrade[] | undefined;
  readonly rejected?: readonly UnsettledTrade[] | undefined;
  readonly needsReview?: readonly UnsettledTrade[] | undefined;
  readonly remainingCount?: number | undefined;
  readonly rejectedPrefix?: string | undefined;
  readonly needsReviewPrefix?: string | undefined;
  readonly emptyMessage?: string | undefined;
  readonly separator?: string | undefined;
}

/** Lists the pending trades by their outcome, in one line. */
export function formatRetailRecoveryNotice({
  confirmed = [],
  rejected = [],
  needsReview = [],
  remainingCount = 0,
  rejectedPrefix = '未成交已清理',
  needsReviewPrefix = '请核对历史流水/单据，切勿直接重录',
  emptyMessage = '',
  separator = '；',
}: RetailRecoveryNotice): string {
  const isVoid = (trade: RecoveredTrade) => trade.isVoid === true;
  const isBooking = (trade: RecoveredTrade) => !isVoid(trade);
  const groups = [
    describeTrades('已确认入账', confirmed.filter(isBooking).map(nameTrade)),
    describeTrades('已确认作废', confirmed.filter(isVoid).map(nameTrade)),
    describeTrades(rejectedPrefix, rejected.filter(isBooking).map(withMessage)),
    describeTrades('作废没有成功', rejected.filter(isVoid).map(withMessage)),
    describeTrades(needsReviewPrefix, needsReview.map(withMessage)),
    remainingCount > 0 ? `仍有 ${remainingCount} 笔待确认，请检查网络后重试` : '',
  ];
  return groups.filter(Boolean).join(separator) || emptyMessage;
}

function describeTrades(heading: string, trades: readonly string[]): string {
  return trades.length > 0 ? `${heading}：${trades.join('、')}` : '';
}

function withMessage(trade: UnsettledTrade): string {
  return `${nameTrade(trade)}（${trade.message ?? ''}）`;
}
