/*
 * Gathers from the row store what statements and shared documents are made of.
 * `readStatementSources` collects the bills, receipts, allocations and flows of one customer in
 * one shop, in the shape that the shared statement rules expect. `readLines` fetches the goods of
 * a single document and keeps their number within a limit, without changing their total. Nothing
 * here writes to the store.
 */
import { normalizeReceiptSourceBillNo } from '@marwinto/shared/documents';
import {
  buildSettlementBreakdownsFromRows,
  type SettlementLedgerRow,
  sumHeaderBakedLinkedByOrder,
} from '@marwinto/shared/finance';
import { safeAdd } from '@marwinto/shared/money';
import type { CustomerStatementSnapshot } from '@marwinto/shared/server-api';
import {
  type CustomerStatementInput,
  indexSettlementAllocationsBySource,
  type SalesExchangeVersion,
  type SalesOrderVersion,
  type StatementFlowRow,
  type StatementReceipt,
} from '@marwinto/shared/statements';
import type { SyncRecord } from '@marwinto/shared/sync';
import { getDetailTablesForHeader } from '@marwinto/shared/tables';
import type { RowStore } from '../store/index.ts';
import type { AssetHolder } from '../trades/assets.ts';

export type StatementDocument = CustomerStatementSnapshot['documents'][number];

type StatementLine = NonNullable<StatementDocument['lines']>[number];

const TABLES = { sales_order: 'sales_orders', sales_exchange: 'sales_exchanges' } as const;
/** One less than a document may have, because a document with 200 lines comes from an older version that cut it off. */
const MOST_LINES = 199;

/** The trade and money between a customer and a shop, as the rules of statements take them; on request of one bill. */
export function readStatementSources(
  rows: RowStore,
  { tenantId, shopId, customerId }: AssetHolder,
  billNo?: string,
): CustomerStatementInput {
  // The same customer is called `customer_id` on bills and receipts but `partner_id` on the flows.
  const ofCustomer = { customer_id: customerId, shop_id: shopId };
  const ofPartner = { partner_id: customerId, shop_id: shopId };
  // Dates are stored as numbers and become `Date` objects here. A given `billNo` narrows only the
  // bills, and through them the allocations; receipts and flows are still read in full.
  const versionsOf = <Version>(table: string) =>
    rows
      .selectLive(table, tenantId, { ...ofCustomer, ...(billNo && { bill_no: billNo }) })
      .map((row) => ({ ...row, billDate: new Date(Number(row.billDate)) }) as Version);
  const salesOrders = versionsOf<SalesOrderVersion>(TABLES.sales_order);
  const salesExchanges = versionsOf<SalesExchangeVersion>(TABLES.sales_exchange);
  const receipts = rows
    .selectEffective('receipts', tenantId, ofCustomer)
    .map(
      (row) => ({ ...row, receiptDate: new Date(Number(row.receiptDate)) }) as unknown as StatementReceipt,
    );

  // A set, because a bill number that occurs in several rows would otherwise bring its allocations
  // in more than once.
  const billNos = new Set([...salesOrders, ...salesExchanges].map((version) => version.billNo));
  const ledgerRows = [...billNos].flatMap((order_bill_no) =>
    rows.selectLive<SettlementLedgerRow>('settlement_allocations', tenantId, { order_bill_no }),
  );
  // The sources that still count: the bills themselves and the receipts in effect, whose numbers
  // are first brought to the form used in the allocations.
  const standing = new Set([
    ...billNos,
    ...receipts.map((receipt) => normalizeReceiptSourceBillNo(receipt.billNo)),
  ]);
  const sources = ledgerRows.map(({ sourceBillNo }) => sourceBillNo);
  const settled = { ledgerRows, kind: 'receipt' } as const;
  // An allocation whose source no longer stands is marked as cancelled. With allocations from R1
  // and R2, but only R1 among the receipts, R2 is passed as cancelled.
  const breakdowns = buildSettlementBreakdownsFromRows({
    ...settled,
    cancelledSources: new Set(sources.filter((source) => !standing.has(source))),
  });
  return {
    salesOrders,
    salesExchanges,
    receipts,
    orderSettlementBreakdowns: breakdowns,
    headerBakedLinkedByBillNo: sumHeaderBakedLinkedByOrder(settled),
    settlementAllocationsBySource: indexSettlementAllocationsBySource(breakdowns),
    arFlows: rows.selectEffective<StatementFlowRow>('partner_ar_flows', tenantId, ofPartner),
    walletFlows: rows.selectEffective<StatementFlowRow>('partner_wallet_flows', tenantId, ofPartner),
  };
}

/** The goods of a sale or an exchange; money has none. */
export function readLines(
  rows: RowStore,
  tenantId: string,
  { eventType, eventNo }: Pick<StatementDocument, 'eventType' | 'eventNo'>,
): StatementDocument['lines'] {
  if (eventType !== 'sales_order' && eventType !== 'sales_exchange') return undefined;
  // An exchange has separate tables for goods returned and goods handed out. The table a line
  // comes from decides its side, as the line itself is not asked.
  const lines = getDetailTablesForHeader(TABLES[eventType]).flatMap(({ detailTable }) =>
    rows
      .selectLive(detailTable, tenantId, { bill_no: eventNo, is_latest: 1 })
      .map((line) => describeLine(line, sideOf(detailTable))),
  );
  if (lines.length <= MOST_LINES) return lines;
  // The last place goes to the sum. Of 200 lines, 198 stay and 2 are summed up, which makes 199;
  // of 250, 52 are summed up.
  return [...lines.slice(0, MOST_LINES - 1), sumUp(lines.slice(MOST_LINES - 1))];
}

/** Sums up the lines that have no place, so that all lines still add up to the document. */
function sumUp(others: readonly StatementLine[]): StatementLine {
  // Returns are already taken off in this amount. The new line has no side, so `worthOf` later
  // takes it as it is and does not turn its sign again.
  const amount = safeAdd(...others.map(worthOf));
  return { productCode: `其余 ${others.length} 行`, quantity: 1, unitPrice: 0, amount, lineText: '合计' };
}

/** The amount that a line adds to the document. Goods that come back are taken off. */
export function worthOf({ side, amount }: StatementLine): number {
  // Works whichever sign is stored: a return of 100 or of -100 both count as -100.
  return side === 'return' ? -Math.abs(amount) : amount;
}

function sideOf(detailTable: string): 'return' | 'out' | undefined {
  if (detailTable === 'sales_exchange_return_details') return 'return';
  return detailTable === 'sales_exchange_out_details' ? 'out' : undefined;
}

function describeLine(line: SyncRecord, side: 'return' | 'out' | undefined) {
  // Missing colours and sizes become empty text, a missing pack ratio or unit becomes `null`, and
  // `side` is left out entirely where there is none.
  return {
    productCode: String(line.productCode),
    colorName: String(line.colorName ?? ''),
    sizeName: String(line.sizeName ?? ''),
    quantity: Number(line.quantity),
    unitPrice: Number(line.unitPrice),
    amount: Number(line.amount),
    isPackPrice: line.isPackPrice === true,
    packRatio: typeof line.packRatio === 'number' ? line.packRatio : null,
    packUnitName: line.packUnitName ? String(line.packUnitName) : null,
    ...(side && { side }),
  };
}
