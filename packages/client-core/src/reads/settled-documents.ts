/*
 * Ties the three tables whose documents can be settled to their model, amount, direction and cash
 * records, and reads those documents. A free table name is first narrowed by `isSettledTable`;
 * after that the map supplies the model, so the reads need no branch per table. Cancelled
 * documents are returned along with the others, and `isCancelledRow` tells them apart.
 */
import { type Database, eq, type RowOf } from '@marwinto/object-store';
import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import type { SettlementOrderTable } from '@marwinto/shared/finance';
import type { SettlementDirection } from '@marwinto/shared/tables';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import {
  type BillKey,
  fetchByTenantAndFieldChunks,
  latestHeaderByBillNo,
  Payment,
  PurchaseOrder,
  Receipt,
  SalesExchange,
  SalesOrder,
} from '../database/index.ts';

/** The documents that receipts, payments and return credit settle, and the money that is recorded with them. */
export const SETTLED_DOCUMENTS = {
  sales_orders: {
    model: SalesOrder,
    kind: 'sales_order',
    amountColumn: 'final_amount',
    direction: 'receipt',
    partnerColumn: 'customer_id',
    cashModel: Receipt,
    cashReferenceTypes: [REFERENCE_TYPES.SALES, REFERENCE_TYPES.SALES_CANCELLATION],
  },
  sales_exchanges: {
    model: SalesExchange,
    kind: 'sales_exchange',
    amountColumn: 'net_amount',
    direction: 'receipt',
    partnerColumn: 'customer_id',
    cashModel: Receipt,
    cashReferenceTypes: [REFERENCE_TYPES.SALES_EXCHANGE_OUT, REFERENCE_TYPES.SALES_EXCHANGE_OUT_CANCEL],
  },
  purchase_orders: {
    model: PurchaseOrder,
    kind: 'purchase_order',
    amountColumn: 'final_amount',
    direction: 'payment',
    partnerColumn: 'supplier_id',
    cashModel: Payment,
    cashReferenceTypes: [REFERENCE_TYPES.PURCHASE, REFERENCE_TYPES.PURCHASE_CANCELLATION],
  },
} as const;

export type SettledDocument = SalesOrder | SalesExchange | PurchaseOrder;
export type SettledHeader = RowOf<SalesOrder> | RowOf<SalesExchange> | RowOf<PurchaseOrder>;

export function isSettledTable(table: string): table is SettlementOrderTable {
  // Own keys alone count, so a name that objects inherit, such as `toString`, is refused.
  return Object.hasOwn(SETTLED_DOCUMENTS, table);
}

export function directionOf(table: SettlementOrderTable): SettlementDirection {
  return SETTLED_DOCUMENTS[table].direction;
}

/** The total of the document: negative for an exchange that refunds the customer. */
export function documentAmountOf(header: SettledHeader): number {
  // An exchange row is told by the presence of `net_amount`, not by its value, so a net amount of
  // 0 is returned as 0. Both kinds of order carry `final_amount`.
  return 'net_amount' in header ? header.net_amount : header.final_amount;
}

/**
 * Asks for two fields instead of a settled header, so that rows of other tables, such as purchase
 * returns, can be judged by the same rule.
 */
export function isCancelledRow(header: {
  readonly status: string;
  readonly cancelled_at: number | null;
}): boolean {
  return isDocumentTerminalCancelled({ status: header.status, cancelledAt: header.cancelled_at });
}

/** The latest versions that aren't deleted. */
export function fetchLiveHeads(
  database: Database,
  table: SettlementOrderTable,
  tenantId: string,
  billNos: readonly string[],
): SettledHeader[] {
  const { model } = SETTLED_DOCUMENTS[table];
  // A bill number without such a version yields no row, so match the result by `bill_no` and not
  // by position.
  return fetchByTenantAndFieldChunks<SettledDocument>(database, model, tenantId, 'bill_no', billNos, [
    eq('is_latest', true),
    eq('is_deleted', false),
  ]);
}

/**
 * Yields a model where `fetchLiveHeads` yields rows, and null when nothing matches.
 */
export function findLatestSettledDocument(
  database: Database,
  table: SettlementOrderTable,
  key: BillKey,
): SettledDocument | null {
  return latestHeaderByBillNo<SettledDocument>(database, SETTLED_DOCUMENTS[table].model, key).first();
}
