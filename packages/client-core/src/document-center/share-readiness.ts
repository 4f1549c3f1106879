import type { Database } from '@marwinto/object-store';
import { type CancellableDocument, isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import { V2_ERROR_CODES } from '@marwinto/shared/server-api';

/** The server builds what is shared from its own data, so it must have the documents first. */

export class SalesOrderTicketShareError extends Error {
  override readonly name = 'SalesOrderTicketShareError';
}

/** The current header of a document, as far as it decides whether the document can be shared. */
export interface ShareableHead {
  readonly status: string | null;
  readonly cancelled_at: number | null;
  readonly _status: string;
}

type RequestSync = () => Promise<unknown>;

/** Answers the header once the server has it. `findHead` reads it afresh on every call. */
export async function ensureTicketShareReady<Head extends ShareableHead>(
  findHead: () => Head | undefined,
  requestSync: RequestSync,
): Promise<Head> {
  const head = assertShareable(findHead());
  if (head._status === 'synced') return head;
  await synchronise(requestSync);
  const current = assertShareable(findHead());
  if (current._status === 'synced') return current;
  throw new SalesOrderTicketShareError('单据尚未同步到服务器，请稍后再分享电子小票');
}

function assertShareable<Head extends CancellableDocument & ShareableHead>(head: Head | undefined): Head {
  if (!head) throw new SalesOrderTicketShareError('未找到该销售单');
  if (isDocumentTerminalCancelled({ status: head.status, cancelledAt: head.cancelled_at })) {
    throw new SalesOrderTicketShareError('单据已作废，不能分享电子小票');
  }
  return head;
}

async function synchronise(requestSync: RequestSync): Promise<void> {
  try {
    await requestSync();
  } catch (error) {
    // The application handles this error itself: it starts a new catalog and asks again.
    if (error instanceof Error && error.message === V2_ERROR_CODES.CATALOG_CURSOR_EXPIRED) throw error;
    throw new SalesOrderTicketShareError('同步失败，请检查网络后重试', { cause: error });
  }
}

export interface StatementOwner {
  readonly tenantId: string;
  readonly shopId: string;
  readonly customerId: string;
}

const STATEMENT_TABLES: readonly (readonly [table: string, customerColumn: string])[] = [
  ['sales_orders', 'customer_id'],
  ['sales_exchanges', 'customer_id'],
  ['receipts', 'customer_id'],
  ['partner_ar_flows', 'partner_id'],
  ['customer_asset_flows', 'customer_id'],
];

/** Waits only for the documents of this customer: other pending rows may never be sent. */
export async function ensureStatementShareReady(
  database: Database,
  requestSync: RequestSync,
  owner: StatementOwner,
): Promise<void> {
  if (!hasPendingRows(database, owner)) return;
  await synchronise(requestSync);
  if (hasPendingRows(database, owner)) {
    throw new SalesOrderTicketShareError('该客户有单据尚未同步到服务器，请稍后再分享对账单');
  }
}

function hasPendingRows({ storage }: Database, { tenantId, shopId, customerId }: StatementOwner): boolean {
  // The plus signs keep SQLite on the index of the few pending rows.
  return STATEMENT_TABLES.some(([table, customerColumn]) =>
    storage.first(
      `select 1 from ${table}
      where _status <> 'synced' and +tenant_id = ? and +shop_id = ? and +${customerColumn} = ? limit 1`,
      [tenantId, shopId, customerId],
    ),
  );
}
