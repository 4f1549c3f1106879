import {
  normalizePaymentSourceBillNo,
  normalizeReceiptSourceBillNo,
  resolvePaymentLinkedBillNos,
  resolveReceiptLinkedBillNos,
} from '@marwinto/shared/documents';
import { normalizeDocumentHeaderTable } from '@marwinto/shared/tables';
import { isOrderTable, type OrderTable, orderTableForLinkedBillNo, orderTableFromBillNo } from './tables.ts';

/** Names one document with everything that it wrote. */
export interface OrderAggregateKey {
  readonly orderTable: OrderTable;
  readonly billNo: string;
  readonly tenantId: string;
}

/** The documents by their ids, in the order in which they were added. */
export type OrderAggregateKeys = Map<string, OrderAggregateKey>;

/** A stored row, by column name. */
export type StoredColumns = Readonly<Record<string, unknown>>;

export function orderAggregateKeyId({ orderTable, billNo, tenantId }: OrderAggregateKey): string {
  return JSON.stringify([orderTable, billNo, tenantId]);
}

/** Adds a document, and tells whether it is new. */
export function addOrderAggregateKey(
  keys: OrderAggregateKeys,
  orderTable: OrderTable,
  billNo: string,
  tenantId: string,
): boolean {
  const key = { orderTable, billNo, tenantId };
  const id = orderAggregateKeyId(key);
  if (keys.has(id)) return false;
  keys.set(id, key);
  return true;
}

export function orderKeysToMap(keys: Iterable<OrderAggregateKey>): OrderAggregateKeys {
  const map: OrderAggregateKeys = new Map();
  for (const { orderTable, billNo, tenantId } of keys) {
    addOrderAggregateKey(map, orderTable, billNo, tenantId);
  }
  return map;
}

/** The documents that a row of any table belongs to. A document's own receipt names none: see `ownOrderKey`. */
export function orderKeysFromRecord(record: StoredColumns, tableName: string): OrderAggregateKey[] {
  const tenantId = textOf(record.tenant_id);
  if (!tenantId) return [];
  const orderTable = normalizeDocumentHeaderTable(tableName);
  if (isOrderTable(orderTable)) {
    const billNo = textOf(record.bill_no);
    return billNo ? [{ orderTable, billNo, tenantId }] : [];
  }
  if (tableName === 'receipts' || tableName === 'payments') {
    const linked = linkedBillNosFromFinanceRecord(record, tableName);
    return keysFromLinkedBillNos(tenantId, linked, record.reference_type);
  }
  return keysFromLinkedBillNos(tenantId, [textOf(record.reference_no)], record.reference_type);
}

/** The document that wrote a receipt or payment as its own. */
export function ownOrderKey(record: StoredColumns, tableName: string): OrderAggregateKey | undefined {
  const billNo = financeSourceBillNo(textOf(record.bill_no), tableName);
  const orderTable = orderTableFromBillNo(billNo);
  const tenantId = textOf(record.tenant_id);
  return orderTable && tenantId ? { orderTable, billNo, tenantId } : undefined;
}

/** The number of a receipt or payment without its prefix; that of any other row as it is. */
export function financeSourceBillNo(billNo: string, tableName: string): string {
  if (tableName === 'receipts') return normalizeReceiptSourceBillNo(billNo);
  return tableName === 'payments' ? normalizePaymentSourceBillNo(billNo) : billNo;
}

export function linkedBillNosFromFinanceRecord(record: StoredColumns, tableName: string): string[] {
  const billNo = textOf(record.bill_no);
  const references = textOf(record.reference_no);
  if (tableName === 'receipts') return resolveReceiptLinkedBillNos(billNo, references);
  if (tableName === 'payments') {
    return resolvePaymentLinkedBillNos(billNo, textOf(record.source_bill_no) || billNo, references);
  }
  return references ? [references] : [];
}

/** The type of a row tells the document only when it names just one. */
function keysFromLinkedBillNos(
  tenantId: string,
  linkedBillNos: readonly string[],
  referenceType: unknown,
): OrderAggregateKey[] {
  const keys: OrderAggregateKeys = new Map();
  for (const billNo of linkedBillNos) {
    if (!billNo) continue;
    const orderTable = orderTableForLinkedBillNo(billNo, referenceType, linkedBillNos.length === 1);
    if (orderTable) addOrderAggregateKey(keys, orderTable, billNo, tenantId);
  }
  return [...keys.values()];
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
