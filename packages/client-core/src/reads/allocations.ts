import { type Database, eq, type RowOf } from '@marwinto/object-store';
import {
  buildSettlementBreakdownsFromRows,
  isCashSettlementAllocationSource,
  netLinkedAllocationFromLedger,
  resolveExclusiveReceiptSale,
  type SettlementBreakdown,
  type SettlementLedgerRow,
  type SettlementOrderTable,
  sumHeaderBakedLinkedByOrder,
} from '@marwinto/shared/finance';
import { safeSubtract, toCents } from '@marwinto/shared/money';
import type { SettlementDirection } from '@marwinto/shared/tables';
import { fetchByTenantAndFieldChunks, SettlementAllocation } from '../database/index.ts';
import {
  directionOf,
  fetchLiveHeads,
  findLatestSettledDocument,
  isSettledTable,
  SETTLED_DOCUMENTS,
  type SettledDocument,
} from './settled-documents.ts';
import { distinct, loadCancelledSettlementSourceBillNos } from './settlement-sources.ts';

export type AllocationRow = RowOf<SettlementAllocation>;

interface TenantQuery {
  readonly database: Database;
  readonly tenantId: string;
}

export interface OrdersQuery extends TenantQuery {
  readonly table: SettlementOrderTable;
  readonly billNos: readonly string[];
}

export interface SourceQuery extends TenantQuery {
  readonly direction: SettlementDirection;
  /** The number of the source, without the prefix that its receipt or payment carries. */
  readonly sourceBillNo: string;
}

export interface SourcesQuery extends TenantQuery {
  readonly direction: SettlementDirection;
  readonly sourceBillNos: readonly string[];
}

export interface OrderSettlementLedgerSnapshot {
  readonly breakdowns: ReadonlyMap<string, SettlementBreakdown>;
  /** The linked amounts that the paid amounts of the headers already include. */
  readonly headerBakedByBillNo: ReadonlyMap<string, number>;
}

export interface LinkedOrderRef {
  readonly orderTable: string;
  readonly orderBillNo: string;
}

/** A document that still holds money or credit of a source. */
export interface LinkedCancelRollbackTarget {
  readonly orderTable: SettlementOrderTable;
  readonly orderBillNo: string;
  readonly head: SettledDocument;
  readonly netAmount: number;
}

const NOT_DELETED = eq('is_deleted', false);

export function toSettlementLedgerRow(row: AllocationRow): SettlementLedgerRow {
  return {
    sourceBillNo: row.source_bill_no,
    sourceType: row.source_type,
    orderTable: row.order_table,
    orderBillNo: row.order_bill_no,
    orderSequence: row.order_sequence,
    direction: row.direction,
    amount: row.amount,
    isDeleted: row.is_deleted,
  };
}

/** The documents that versions belong to, by event id. The bill numbers lead to them: events have no index. */
export function loadSettlementHeaderAnchors(
  database: Database,
  table: SettlementOrderTable,
  tenantId: string,
  eventIds: readonly string[],
  billNos: readonly string[],
): Map<string, string> {
  if (eventIds.length === 0) return new Map();
  const wanted = new Set(eventIds);
  const versions = fetchByTenantAndFieldChunks<SettledDocument>(
    database,
    SETTLED_DOCUMENTS[table].model,
    tenantId,
    'bill_no',
    billNos,
    [NOT_DELETED],
  );
  return new Map(
    versions.filter((row) => wanted.has(row.event_id)).map((row) => [row.event_id, row.bill_no]),
  );
}

export function fetchActiveLedgerRowsForBills({
  database,
  table,
  tenantId,
  billNos,
}: OrdersQuery): AllocationRow[] {
  return fetchByTenantAndFieldChunks(database, SettlementAllocation, tenantId, 'order_bill_no', billNos, [
    NOT_DELETED,
    eq('order_table', table),
  ]);
}

/**
 * The allocations that count. One that the server hasn't taken yet counts only as long as the document that it was
 * written for is still here.
 */
export function loadAttachedSettlementLedgerRows(query: OrdersQuery): AllocationRow[] {
  return keepAttached(query, query.table, fetchActiveLedgerRowsForBills(query));
}

/** Keeps the rows that still count. All of them name documents of one table. */
export function keepAttached(
  { database, tenantId }: TenantQuery,
  table: SettlementOrderTable,
  rows: readonly AllocationRow[],
): AllocationRow[] {
  const pending = rows.filter(isPending);
  if (pending.length === 0) return [...rows];
  const anchored = pending.filter((row) => row.order_event_id);
  const anchors = loadSettlementHeaderAnchors(
    database,
    table,
    tenantId,
    distinct(anchored.map((row) => row.order_event_id)),
    anchored.map((row) => row.order_bill_no),
  );
  const decoupled = pending.filter(isDecoupled).map((row) => row.order_bill_no);
  const live = new Set(fetchLiveHeads(database, table, tenantId, decoupled).map((head) => head.bill_no));
  return rows.filter((row) => {
    if (!isPending(row)) return true;
    if (isDecoupled(row)) return live.has(row.order_bill_no);
    return anchors.get(row.order_event_id ?? '') === row.order_bill_no;
  });
}

function isPending(row: AllocationRow): boolean {
  return row._status !== 'synced';
}

/** Whether the row is tied to its document, but to none of its versions. */
function isDecoupled(row: AllocationRow): boolean {
  return row.order_sequence === null && !row.order_event_id;
}

export function loadOrderSettlementLedgerSnapshot(query: OrdersQuery): OrderSettlementLedgerSnapshot {
  const kind = directionOf(query.table);
  const ledgerRows = loadAttachedSettlementLedgerRows(query).map(toSettlementLedgerRow);
  const cancelledSources = loadCancelledSettlementSourceBillNos({
    ...query,
    direction: kind,
    sourceBillNos: ledgerRows.map(({ sourceBillNo }) => sourceBillNo),
  });
  return {
    breakdowns: buildSettlementBreakdownsFromRows({ ledgerRows, kind, cancelledSources }),
    headerBakedByBillNo: sumHeaderBakedLinkedByOrder({ ledgerRows, kind }),
  };
}

/** The amounts that linked money and credit pay of each document. */
export function loadOrderSettlementBreakdowns(query: OrdersQuery): ReadonlyMap<string, SettlementBreakdown> {
  return loadOrderSettlementLedgerSnapshot(query).breakdowns;
}

export function loadOrderHeaderBakedLinkedMap(query: OrdersQuery): Map<string, number> {
  const ledgerRows = loadAttachedSettlementLedgerRows(query).map(toSettlementLedgerRow);
  return sumHeaderBakedLinkedByOrder({ ledgerRows, kind: directionOf(query.table) });
}

/** The amounts that linked settlements add to the paid amounts of the headers. Documents without any are left out. */
export function loadOrderDecoupledNetMap(query: OrdersQuery): Map<string, number> {
  const { breakdowns, headerBakedByBillNo } = loadOrderSettlementLedgerSnapshot(query);
  const billNos = distinct([...breakdowns.keys(), ...headerBakedByBillNo.keys()]);
  const netOf = (billNo: string) =>
    safeSubtract(breakdowns.get(billNo)?.linkedTotal ?? 0, headerBakedByBillNo.get(billNo) ?? 0);
  return new Map(
    billNos.map((billNo) => [billNo, netOf(billNo)] as const).filter(([, net]) => toCents(net) !== 0),
  );
}

/** All allocations that some receipts ever had, with those that were taken back. */
export function loadReceiptAllocationHistory(
  database: Database,
  tenantId: string,
  sourceBillNos: readonly string[],
): AllocationRow[] {
  return fetchAllocationsOfSources({ database, tenantId, direction: 'receipt', sourceBillNos });
}

export function fetchAllocationsOfSources({
  database,
  tenantId,
  direction,
  sourceBillNos,
}: SourcesQuery): AllocationRow[] {
  return fetchByTenantAndFieldChunks(
    database,
    SettlementAllocation,
    tenantId,
    'source_bill_no',
    sourceBillNos,
    [NOT_DELETED, eq('direction', direction)],
  );
}

/** The receipts that have never paid anything but this sale. */
export function loadExclusiveReceiptSourcesForSale(
  database: Database,
  tenantId: string,
  saleBillNo: string,
): string[] {
  const own = fetchActiveLedgerRowsForBills({
    database,
    table: 'sales_orders',
    tenantId,
    billNos: [saleBillNo],
  });
  const sources = distinct(own.map((row) => row.source_bill_no)).filter((source) =>
    isCashSettlementAllocationSource('receipt', source),
  );
  const history = loadReceiptAllocationHistory(database, tenantId, sources).map(toSettlementLedgerRow);
  return sources.filter((source) => resolveExclusiveReceiptSale(history, source) === saleBillNo);
}

export function queryNetLinkedAllocationBySource({
  table,
  orderBillNo,
  sourceBillNo,
  direction,
  ...scope
}: SourceQuery & { readonly table: SettlementOrderTable; readonly orderBillNo: string }): number {
  const rows = loadAttachedSettlementLedgerRows({ ...scope, table, billNos: [orderBillNo] });
  const ofDirection = rows.filter((row) => row.direction === direction).map(toSettlementLedgerRow);
  return netLinkedAllocationFromLedger(ofDirection, sourceBillNo);
}

/** Every document that the source was ever allocated to. */
export function queryLinkedOrderBillNosBySource({ sourceBillNo, ...query }: SourceQuery): LinkedOrderRef[] {
  return queryLinkedOrderBillNosBySources({ ...query, sourceBillNos: [sourceBillNo] });
}

export function queryLinkedOrderBillNosBySources(query: SourcesQuery): LinkedOrderRef[] {
  return collectDistinctLinkedOrderRefs(fetchAllocationsOfSources(query));
}

export function collectDistinctLinkedOrderRefs(
  rows: readonly Pick<AllocationRow, 'order_table' | 'order_bill_no'>[],
): LinkedOrderRef[] {
  const refs = new Map(
    rows.map((row) => [
      orderKeyOf(row.order_table, row.order_bill_no),
      { orderTable: row.order_table, orderBillNo: row.order_bill_no },
    ]),
  );
  return [...refs.values()].sort(compareOrderRefs);
}

export function orderKeyOf(orderTable: string, orderBillNo: string): string {
  return `${orderTable}\0${orderBillNo}`;
}

export function compareOrderRefs(left: LinkedOrderRef, right: LinkedOrderRef): number {
  return left.orderTable.localeCompare(right.orderTable) || left.orderBillNo.localeCompare(right.orderBillNo);
}

/** The documents that must give their share back when the source is cancelled. */
export function readLinkedCancelRollbackTargets(query: SourceQuery): LinkedCancelRollbackTarget[] {
  const { database, tenantId, direction } = query;
  return queryLinkedOrderBillNosBySource(query).flatMap(({ orderTable, orderBillNo }) => {
    if (!isSettledTable(orderTable) || directionOf(orderTable) !== direction) return [];
    const head = findLatestSettledDocument(database, orderTable, { tenantId, billNo: orderBillNo });
    if (!head || head.isCancelled) return [];
    const netAmount = queryNetLinkedAllocationBySource({ ...query, table: orderTable, orderBillNo });
    return netAmount > 0 ? [{ orderTable, orderBillNo, head, netAmount }] : [];
  });
}
