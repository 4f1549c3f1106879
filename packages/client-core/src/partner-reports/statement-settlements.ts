import type { Database } from '@marwinto/object-store';
import {
  normalizePaymentSourceBillNo,
  normalizeReceiptSourceBillNo,
  parseCommaSeparatedBillNos,
} from '@marwinto/shared/documents';
import type { SettlementOrderTable } from '@marwinto/shared/finance';
import {
  indexSettlementAllocationsBySource,
  type StatementMoneyRow,
  type StatementSettlements,
} from '@marwinto/shared/statements';
import type { SettlementDirection } from '@marwinto/shared/tables';
import {
  fetchLiveHeads,
  isCancelledRow,
  loadOrderSettlementLedgerSnapshot,
  queryLinkedOrderBillNosBySources,
} from '../reads/index.ts';

interface StatementSources {
  readonly tenantId: string;
  readonly direction: SettlementDirection;
  /** The documents of the period that can be settled. */
  readonly billNos: Partial<Readonly<Record<SettlementOrderTable, readonly string[]>>>;
  readonly money: readonly StatementMoneyRow[];
  /** Documents whose credit can settle others. */
  readonly creditBillNos?: readonly string[];
}

/** How the documents of a period are settled, and which documents its money settled, whatever their date. */
export function readStatementSettlements(
  database: Database,
  { tenantId, direction, billNos, money, creditBillNos = [] }: StatementSources,
): StatementSettlements {
  const own = new Set(Object.values(billNos).flat());
  const sourceOf = direction === 'receipt' ? normalizeReceiptSourceBillNo : normalizePaymentSourceBillNo;
  const sources = money.map(({ billNo }) => sourceOf(billNo)).filter((billNo) => !own.has(billNo));
  const linked = queryLinkedOrderBillNosBySources({
    database,
    tenantId,
    direction,
    sourceBillNos: [...sources, ...creditBillNos],
  });
  const tables = Object.keys(billNos) as SettlementOrderTable[];
  const ledgers = tables.map((table) => {
    const ofTable = linked.filter(({ orderTable }) => orderTable === table);
    const wanted = [...(billNos[table] ?? []), ...ofTable.map(({ orderBillNo }) => orderBillNo)];
    return loadOrderSettlementLedgerSnapshot({ database, table, tenantId, billNos: wanted });
  });
  const breakdowns = new Map(ledgers.flatMap((ledger) => [...ledger.breakdowns]));
  const elsewhere = [
    ...linked.map(({ orderBillNo }) => orderBillNo),
    ...money.flatMap(({ referenceNo }) => parseCommaSeparatedBillNos(referenceNo)),
  ].filter((billNo) => !own.has(billNo));
  const heads = tables.flatMap((table) => fetchLiveHeads(database, table, tenantId, elsewhere));
  return {
    orderSettlementBreakdowns: breakdowns,
    headerBakedLinkedByBillNo: new Map(ledgers.flatMap((ledger) => [...ledger.headerBakedByBillNo])),
    settlementAllocationsBySource: indexSettlementAllocationsBySource(breakdowns),
    cancelledLinkedBillNos: new Set(heads.filter(isCancelledRow).map(({ bill_no }) => bill_no)),
  };
}
