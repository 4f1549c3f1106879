import { type Database, eq, type RowOf } from '@marwinto/object-store';
import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import {
  type BillKey,
  fetchByTenantAndFieldChunks,
  findLatestHeaderByBillNo,
  findOptionalById,
  historyByBillNo,
  SalesExchange,
  SalesExchangeReturnDetail,
  SalesOrder,
  ValidationError,
} from '../database/index.ts';

export type ExchangeRow = RowOf<SalesExchange>;

export const currentExchangeClauses = [eq('is_latest', true), eq('is_deleted', false)] as const;

/** The exchanges in force that take back goods of a sale, whichever of its versions they name. */
export function loadActiveLinkedSalesExchanges(database: Database, key: BillKey): ExchangeRow[] {
  const versionIds = historyByBillNo(database, SalesOrder, key)
    .rows()
    .map(({ id }) => id);
  return fetchByTenantAndFieldChunks(
    database,
    SalesExchange,
    key.tenantId,
    'original_order_id',
    versionIds,
    currentExchangeClauses,
  )
    .filter((row) => !isDocumentTerminalCancelled({ status: row.status, cancelledAt: row.cancelled_at }))
    .sort((left, right) => left.bill_no.localeCompare(right.bill_no));
}

/** The exchanges that must be voided before their sale can be. */
export function loadLinkedSalesExchangeBlockers(database: Database, key: BillKey): string[] {
  return loadActiveLinkedSalesExchanges(database, key).map((row) => row.bill_no);
}

/** Refuses to void a sale with returned goods: the void would take them back a second time. */
export function assertNoLinkedSalesExchanges(database: Database, key: BillKey): void {
  const billNos = loadLinkedSalesExchangeBlockers(database, key);
  if (billNos.length === 0) return;
  throw new ValidationError(`销售单有关联退换货单 ${billNos.join('、')}，暂不能作废`);
}

export function loadActiveReturnDetails(
  database: Database,
  tenantId: string,
  exchanges: readonly Pick<ExchangeRow, 'bill_no'>[],
): RowOf<SalesExchangeReturnDetail>[] {
  const billNos = exchanges.map((exchange) => exchange.bill_no);
  return fetchByTenantAndFieldChunks(
    database,
    SalesExchangeReturnDetail,
    tenantId,
    'bill_no',
    billNos,
    currentExchangeClauses,
  ).filter((row) => row.event_type !== 'cancelled');
}

/** The current header of the sale that a return refers to by any of its versions. */
export function requireLinkedSalesReturnSource(
  database: Database,
  tenantId: string,
  originalOrderId: string,
): RowOf<SalesOrder> {
  const version = findOptionalById(
    database.collection(SalesOrder),
    originalOrderId,
    eq('tenant_id', tenantId),
  );
  const header =
    version && findLatestHeaderByBillNo(database, SalesOrder, { tenantId, billNo: version.billNo });
  if (!header) throw new ValidationError('原销售单不可用，不能办理关联退换货');
  if (isDocumentTerminalCancelled({ status: header.status, cancelledAt: header.cancelled_at })) {
    throw new ValidationError(`原销售单 ${header.bill_no} 已作废，不能办理关联退换货`);
  }
  return header;
}
