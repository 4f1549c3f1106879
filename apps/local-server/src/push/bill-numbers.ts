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
 * Ledgers name a document by its number alone: whoever voided the one would void all that bears its number. `table` is where
 * the new document itself stands.
 */
export function isNumberOfAnother(rows: RowStore, tenantId: string, table: string, billNo: string): boolean {
  const isTaken = (other: string, bill_no: string) => rows.select(other, tenantId, { bill_no }).length > 0;
  return (
    isNumberOfMoney(billNo) ||
    // A reference may list several numbers.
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

/** What a document's receipt, payment or reversal is called. */
function isNumberOfMoney(billNo: string): boolean {
  return (
    isDeterministicReverseBillNo(billNo) || normalizeEffectReferenceNo('partner_ar_flows', billNo) !== billNo
  );
}
