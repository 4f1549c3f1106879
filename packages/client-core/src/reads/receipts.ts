import { type Database, eq, type RowOf } from '@marwinto/object-store';
import { buildReceiptBillNo } from '@marwinto/shared/documents';
import { isCashSettlementAllocationSource, netLinkedAllocationFromLedger } from '@marwinto/shared/finance';
import { amountsEqual, safeAdd } from '@marwinto/shared/money';
import { PAYMENT_METHODS, REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { fetchByTenantAndFieldChunks, Receipt, type SalesOrder } from '../database/index.ts';
import {
  type AllocationRow,
  loadAttachedSettlementLedgerRows,
  loadExclusiveReceiptSourcesForSale,
  loadOrderDecoupledNetMap,
  toSettlementLedgerRow,
} from './allocations.ts';
import { isCancelledRow } from './settled-documents.ts';
import { loadDocumentSettlementFacts, type SettlementFactsWithUnpaid } from './settlement-facts.ts';
import { loadCancelledSettlementSourceBillNos } from './settlement-sources.ts';

export interface SaleReceiptEntry {
  /** The id of the allocation. */
  readonly id: string;
  readonly billNo: string;
  readonly amount: number;
  /** The receipt was reversed, or the exchange cancelled. */
  readonly cancelled: boolean;
}

/** The payments of a sale. */
export interface SaleReceiptHistory {
  /** The amount that was paid with the sale itself. */
  readonly embedded: number;
  readonly facts: SettlementFactsWithUnpaid;
  readonly receipts: readonly SaleReceiptEntry[];
  readonly returnCredits: readonly SaleReceiptEntry[];
}

export function loadSaleReceiptHistory(database: Database, sale: RowOf<SalesOrder>): SaleReceiptHistory {
  const scope = { database, table: 'sales_orders', tenantId: sale.tenant_id } as const;
  const facts = loadDocumentSettlementFacts({ ...scope, header: sale });
  const allocations = loadAttachedSettlementLedgerRows({ ...scope, billNos: [sale.bill_no] })
    .filter((row) => row.direction === 'receipt' && row.shop_id === sale.shop_id && row.action === 'allocate')
    .sort((left, right) => (left.order_sequence ?? 0) - (right.order_sequence ?? 0));
  const cancelled = loadCancelledSettlementSourceBillNos({
    ...scope,
    direction: 'receipt',
    sourceBillNos: allocations.map((row) => row.source_bill_no),
  });
  const isReceipt = (row: AllocationRow) => isCashSettlementAllocationSource('receipt', row.source_bill_no);
  const entryOf = (row: AllocationRow): SaleReceiptEntry => ({
    id: row.id,
    billNo: isReceipt(row) ? buildReceiptBillNo(row.source_bill_no) : row.source_bill_no,
    amount: row.amount,
    cancelled: cancelled.has(row.source_bill_no),
  });
  return {
    embedded: facts.embeddedCash,
    facts,
    receipts: allocations.filter(isReceipt).map(entryOf),
    returnCredits: allocations.filter((row) => !isReceipt(row)).map(entryOf),
  };
}

/** The receipts that can be reversed together with the sale: cash that was taken for it alone and paid it in full. */
export function loadReversibleCashReceipts(database: Database, sale: RowOf<SalesOrder>): RowOf<Receipt>[] {
  const { bill_no: billNo, tenant_id: tenantId } = sale;
  if (!sale.customer_id || sale._status !== 'synced' || isCancelledRow(sale)) return [];
  const sources = loadExclusiveReceiptSourcesForSale(database, tenantId, billNo);
  if (sources.length === 0) return [];

  const query = { database, table: 'sales_orders', tenantId, billNos: [billNo] } as const;
  const ledger = loadAttachedSettlementLedgerRows(query).map(toSettlementLedgerRow);
  const cancelled = loadCancelledSettlementSourceBillNos({
    database,
    tenantId,
    direction: 'receipt',
    sourceBillNos: sources,
  });
  const paid = safeAdd(sale.paid_amount, loadOrderDecoupledNetMap(query).get(billNo) ?? 0);
  const expected = new Map(
    sources
      .filter((source) => !cancelled.has(source))
      .map((source) => [buildReceiptBillNo(source), netLinkedAllocationFromLedger(ledger, source)]),
  );
  const receipts = fetchByTenantAndFieldChunks(
    database,
    Receipt,
    tenantId,
    'bill_no',
    [...expected.keys()],
    [
      eq('shop_id', sale.shop_id),
      eq('customer_id', sale.customer_id),
      eq('payment_method', PAYMENT_METHODS.CASH),
      eq('reference_type', REFERENCE_TYPES.MANUAL_RECEIPT),
      eq('is_deleted', false),
      eq('_status', 'synced'),
    ],
  );
  return receipts.filter(
    (row) => row.amount > 0 && row.amount <= paid && amountsEqual(row.amount, expected.get(row.bill_no)),
  );
}
