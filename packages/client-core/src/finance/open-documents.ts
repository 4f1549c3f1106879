import type { Database } from '@marwinto/object-store';
import { hasUnsettledBalance } from '@marwinto/shared/documents';
import type { SettlementCandidate, SettlementOrderTable } from '@marwinto/shared/finance';
import {
  documentAmountOf,
  loadDocumentSettlementFactsBatch,
  readEffectiveRowsByField,
  SETTLED_DOCUMENTS,
  type SettledDocument,
  type SettledHeader,
} from '../reads/index.ts';

/** A document that still waits for money. */
export interface OpenDocument {
  readonly table: SettlementOrderTable;
  readonly head: SettledHeader;
  readonly total: number;
  /** The paid amount, linked settlements included. */
  readonly paid: number;
  readonly unpaid: number;
}

export interface OpenDocumentsScope {
  readonly database: Database;
  readonly tenantId: string;
  readonly shopId?: string | undefined;
  readonly partnerId?: string | undefined;
}

export function readOpenDocuments(table: SettlementOrderTable, scope: OpenDocumentsScope): OpenDocument[] {
  const { database, tenantId } = scope;
  const heads = readEffectiveRowsByField<SettledDocument>(database, {
    model: SETTLED_DOCUMENTS[table].model,
    tenantId,
    field: 'id',
    values: findPossiblyOpen(table, scope),
  });
  const headers = dedupeLatestByBillNo(heads);
  const facts = loadDocumentSettlementFactsBatch({
    database,
    table,
    tenantId,
    headers,
    includeEmbeddedCash: false,
  });
  return headers.flatMap((head) => {
    const total = documentAmountOf(head);
    const { settled: paid = head.paid_amount, unpaid = 0 } = facts.get(head.bill_no) ?? {};
    const { status, cancelled_at: cancelledAt } = head;
    const isOpen = hasUnsettledBalance({ finalAmount: total, paidAmount: paid, status, cancelledAt });
    return isOpen ? [{ table, head, total, paid, unpaid }] : [];
  });
}

/**
 * Most documents are paid at once, and those of the walk-in customer are too many to be judged one by one. A document
 * whose header says that it is paid can only be open if the header includes money that was linked later: that money
 * may have been taken back.
 */
function findPossiblyOpen(
  table: SettlementOrderTable,
  { database, tenantId, shopId, partnerId }: OpenDocumentsScope,
): string[] {
  const { amountColumn, partnerColumn } = SETTLED_DOCUMENTS[table];
  const scope = [
    { column: 'tenant_id', value: tenantId },
    { column: 'shop_id', value: shopId },
    { column: partnerColumn, value: partnerId },
  ].flatMap(({ column, value }) => (value ? [{ column, value }] : []));
  const sql = `select id from ${table} as head
    where ${scope.map(({ column }) => `${column} = ?`).join(' and ')} and is_latest = 1 and is_deleted = 0
      and ${amountColumn} > 0
      and (paid_amount < ${amountColumn} or exists (
        select 1 from settlement_allocations where order_bill_no = head.bill_no and order_sequence is not null
      ))`;
  return database.storage
    .all<{ id: string }>(
      sql,
      scope.map(({ value }) => value),
    )
    .map(({ id }) => id);
}

export function toSettlementCandidate({ table, head, unpaid }: OpenDocument): SettlementCandidate {
  return {
    id: head.id,
    billNo: head.bill_no,
    orderTable: table,
    ...(table !== 'purchase_orders' && { documentType: SETTLED_DOCUMENTS[table].kind }),
    billDate: head.bill_date,
    createdAt: head.created_at,
    unpaidAmount: unpaid,
  };
}

/** The highest version of each document, in the order in which the documents first appear. */
export function dedupeLatestByBillNo<
  Row extends { readonly bill_no: string; readonly sequence?: number | null },
>(rows: readonly Row[]): Row[] {
  const latest = new Map<string, Row>();
  for (const row of rows) {
    const known = latest.get(row.bill_no);
    if (!known || (row.sequence ?? 0) >= (known.sequence ?? 0)) latest.set(row.bill_no, row);
  }
  return [...latest.values()];
}
