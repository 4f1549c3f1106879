import {
  isDeterministicReverseBillNo,
  normalizeEffectReferenceNo,
  paymentBillNoAliases,
  receiptBillNoAliases,
} from '@marwinto/shared/documents';
import { getOrderedSyncManifestTables, isDocumentEventSourcedHeaderTable } from '@marwinto/shared/tables';
import type { RowStore } from '../store/index.ts';

const DOCUMENTS = getOrderedSyncManifestTables().filter(isDocumentEventSourcedHeaderTable);

/**
 * Ledgers name a document by its number alone, so voiding one would void all rows that bear the number. `table` is
 * where the new document itself stands.
 */
export function isNumberOfAnother(rows: RowStore, tenantId: string, table: string, billNo: string): boolean {
  const isTaken = (other: string, bill_no: string) => rows.select(other, tenantId, { bill_no }).length > 0;
  return (
    isNumberOfMoney(billNo) ||
    // A reference separates its numbers by commas, so no number may have one.
    billNo.includes(',') ||
    isNumberOfDocument(rows, tenantId, billNo, table) ||
    receiptBillNoAliases(billNo).some((alias) => isTaken('receipts', alias)) ||
    paymentBillNoAliases(billNo).some((alias) => isTaken('payments', alias))
  );
}

export function isNumberOfDocument(
  rows: RowStore,
  tenantId: string,
  billNo: string,
  exceptTable?: string,
): boolean {
  return DOCUMENTS.some(
    (table) => table !== exceptTable && rows.select(table, tenantId, { bill_no: billNo }).length > 0,
  );
}

/** Whether a document's receipt, payment or reversal could have this number. */
function isNumberOfMoney(billNo: string): boolean {
  return (
    isDeterministicReverseBillNo(billNo) || normalizeEffectReferenceNo('partner_ar_flows', billNo) !== billNo
  );
}
