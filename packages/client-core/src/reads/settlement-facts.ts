/*
 * Works out how far documents are settled, and how much of a receipt, payment or return credit is
 * used or still free. For documents, the header is combined with the allocation ledger and, unless
 * the caller declines, with the cash recorded alongside; `deriveFacts` turns these into one
 * result. For sources, bill numbers are normalised first, then allocation rows are filtered and
 * netted per document, and what remains is the source's amount less that net. The functions only
 * read, and the maps for sources are keyed by the normalised form.
 */
import { type Database, eq, oneOf } from '@marwinto/object-store';
import { getOrderUnpaid } from '@marwinto/shared/documents';
import {
  classifyReceiptKind,
  type DocumentSettlementFacts,
  deriveDocumentSettlementFacts,
  type EmbeddedCashRow,
  getAllocatablePurchaseReturnCredit,
  getAllocatableSalesExchangeReturnCredit,
  type LinkedAllocation,
  type SettlementOrderTable,
} from '@marwinto/shared/finance';
import { safeAdd, safeSubtract, toCents } from '@marwinto/shared/money';
import type { SettlementDirection } from '@marwinto/shared/tables';
import {
  fetchByTenantAndFieldChunks,
  type Payment,
  PurchaseReturn,
  type Receipt,
  SalesExchange,
} from '../database/index.ts';
import {
  type AllocationRow,
  compareOrderRefs,
  fetchAllocationsOfSources,
  keepAttached,
  type LinkedOrderRef,
  loadOrderSettlementLedgerSnapshot,
  type OrdersQuery,
  orderKeyOf,
  type SourceQuery,
  type SourcesQuery,
} from './allocations.ts';
import {
  documentAmountOf,
  fetchLiveHeads,
  isCancelledRow,
  isSettledTable,
  SETTLED_DOCUMENTS,
  type SettledHeader,
} from './settled-documents.ts';
import { distinct, normalizeSources, SETTLEMENT_SOURCES, splitSources } from './settlement-sources.ts';

export interface SettlementFactsWithUnpaid extends DocumentSettlementFacts {
  /** Negative when overpaid. */
  readonly unpaid: number;
}

export interface SettlementFactsQuery {
  readonly database: Database;
  readonly table: SettlementOrderTable;
  readonly tenantId: string;
  /** False spares the read of the money that came with the documents, for callers that only need what is unpaid. */
  readonly includeEmbeddedCash?: boolean | undefined;
}

export interface SourceLink extends LinkedOrderRef {
  /**
   * The net of the counted rows between the source and this document, above zero.
   */
  readonly amount: number;
}

export interface SourceNetAllocation {
  /**
   * The sum of the amounts in `links`.
   */
  readonly netAllocated: number;
  readonly links: readonly SourceLink[];
}

export interface OrderKeyStates {
  /** The documents that exist, as keys of `orderKeyOf`. */
  readonly existing: ReadonlySet<string>;
  /**
   * A subset of `existing`. A key in neither set stands for a document that wasn't found or whose
   * table isn't a settled one.
   */
  readonly cancelled: ReadonlySet<string>;
}

/** The money that was recorded together with each document. */
export function loadEmbeddedCashRowsByBillNo({
  database,
  table,
  tenantId,
  billNos,
}: OrdersQuery): Map<string, EmbeddedCashRow[]> {
  // The reference types cover the document and its cancellation, so cash recorded for either lands
  // in the same group.
  const { cashModel, cashReferenceTypes } = SETTLED_DOCUMENTS[table];
  const rows = fetchByTenantAndFieldChunks<Receipt | Payment>(
    database,
    cashModel,
    tenantId,
    'reference_no',
    billNos,
    [eq('is_deleted', false), oneOf('reference_type', cashReferenceTypes)],
  );
  // Trimmed, so that a reference stored with blanks around it is still found under the plain bill
  // number.
  const groups = Map.groupBy(rows, (row) => row.reference_no.trim());
  return new Map(
    Array.from(groups, ([billNo, cash]) => [
      billNo,
      cash.map((row) => ({ amount: row.amount, isDeleted: row.is_deleted })),
    ]),
  );
}

/** How far each document is settled, by bill number. */
export function loadDocumentSettlementFactsBatch({
  headers,
  includeEmbeddedCash = true,
  ...scope
}: SettlementFactsQuery & { readonly headers: readonly SettledHeader[] }): Map<
  string,
  SettlementFactsWithUnpaid
> {
  // Blank and repeated bill numbers are dropped. If none is left, neither the ledger nor the cash
  // is read.
  const query = { ...scope, billNos: distinct(headers.map((header) => header.bill_no)) };
  if (query.billNos.length === 0) return new Map();
  const { breakdowns, headerBakedByBillNo } = loadOrderSettlementLedgerSnapshot(query);
  // Undefined says that the cash wasn't read, while the empty list used below says that it was
  // read and none was found. `deriveFacts` passes the difference on, so don't merge the two.
  const cash = includeEmbeddedCash ? loadEmbeddedCashRowsByBillNo(query) : undefined;
  return new Map(
    headers
      .filter((header) => header.bill_no !== '')
      .map((header) => [
        header.bill_no,
        deriveFacts(scope.table, header, {
          headerBakedLinked: headerBakedByBillNo.get(header.bill_no) ?? 0,
          linkedAllocations: breakdowns.get(header.bill_no)?.linkedAllocations,
          embeddedCashRows: cash && (cash.get(header.bill_no) ?? []),
        }),
      ]),
  );
}

export function loadDocumentSettlementFacts({
  header,
  ...query
}: SettlementFactsQuery & { readonly header: SettledHeader }): SettlementFactsWithUnpaid {
  const facts = loadDocumentSettlementFactsBatch({ ...query, headers: [header] });
  // The batch leaves out a header just when its bill number is empty. Such a document can't have
  // ledger rows looked up, so its facts come from the header alone.
  return (
    facts.get(header.bill_no) ??
    deriveFacts(query.table, header, {
      headerBakedLinked: 0,
      embeddedCashRows: query.includeEmbeddedCash === false ? undefined : [],
    })
  );
}

/**
 * Combines one header with its ledger figures. For example, a sale of 100 with 60 paid on the
 * header, 50 of it baked in from allocations, and a further allocation of 20 is settled by 60 + 20
 * = 80, which leaves 20 unpaid.
 */
function deriveFacts(
  table: SettlementOrderTable,
  header: SettledHeader,
  ledger: {
    /**
     * The part of the linked allocations that `paid_amount` already includes. Without it that
     * money would be counted twice.
     */
    readonly headerBakedLinked: number;
    readonly linkedAllocations?: readonly LinkedAllocation[] | undefined;
    readonly embeddedCashRows?: readonly EmbeddedCashRow[] | undefined;
  },
): SettlementFactsWithUnpaid {
  const documentAmount = documentAmountOf(header);
  const facts = deriveDocumentSettlementFacts({
    kind: SETTLED_DOCUMENTS[table].kind,
    documentAmount,
    currentPaidAmount: header.paid_amount,
    paymentMethod: 'payment_method' in header ? header.payment_method : undefined,
    ...ledger,
  });
  // Unpaid rests on the derived `settled` and not on `paid_amount`, because the header can lack
  // allocations or still include ones that were reversed.
  return { ...facts, unpaid: getOrderUnpaid({ finalAmount: documentAmount, paidAmount: facts.settled }) };
}

/** Which documents are still there, and which of them are cancelled. */
export function loadOrderKeyStatesByTable({
  database,
  tenantId,
  refs,
}: {
  readonly database: Database;
  readonly tenantId: string;
  readonly refs: readonly LinkedOrderRef[];
}): OrderKeyStates {
  const existing = new Set<string>();
  const cancelled = new Set<string>();
  for (const [table, ofTable] of Map.groupBy(refs, ({ orderTable }) => orderTable)) {
    // References to other tables are skipped and end up in neither set.
    if (!isSettledTable(table)) continue;
    const billNos = ofTable.map(({ orderBillNo }) => orderBillNo);
    for (const head of fetchLiveHeads(database, table, tenantId, billNos)) {
      // The key includes the table, so equal bill numbers in two tables don't collide.
      const key = orderKeyOf(table, head.bill_no);
      existing.add(key);
      if (isCancelledRow(head)) cancelled.add(key);
    }
  }
  return { existing, cancelled };
}

/** How much of each source settles documents that aren't cancelled. There is an entry for every source. */
export function loadSourceNetAllocations(query: SourcesQuery): Map<string, SourceNetAllocation> {
  // The result is keyed by these forms: a caller that asks for `RCT-RC-1` finds its entry under
  // `RC-1`.
  const sources = normalizeSources(query.direction, query.sourceBillNos);
  return sumBySource(query, sources, fetchAllocationsOfSources({ ...query, sourceBillNos: sources }));
}

/** The documents that a source settles, and whether it was ever allocated at all. */
export function queryEffectiveLinkedOrdersWithPresenceBySource({ sourceBillNo, ...query }: SourceQuery): {
  readonly hasLedgerRows: boolean;
  readonly links: readonly SourceLink[];
} {
  const sources = normalizeSources(query.direction, [sourceBillNo]);
  const rows = fetchAllocationsOfSources({ ...query, sourceBillNos: sources });
  const [net] = sumBySource(query, sources, rows).values();
  // Presence is judged by the rows before filtering, so a source whose allocations all belong to
  // cancelled or vanished documents has ledger rows but no links. If the bill number normalises to
  // nothing, `net` is undefined and the links are empty.
  return { hasLedgerRows: rows.length > 0, links: net?.links ?? [] };
}

function sumBySource(
  scope: Pick<SourcesQuery, 'database' | 'tenantId' | 'direction'>,
  sources: readonly string[],
  rows: readonly AllocationRow[],
): Map<string, SourceNetAllocation> {
  const { sourceOf } = SETTLEMENT_SOURCES[scope.direction];
  // Rows are grouped by the same normalised form that `sources` holds; otherwise the lookup below
  // would miss them.
  const counted = Map.groupBy(keepCounted(scope, rows), (row) => sourceOf(row.source_bill_no));
  return new Map(
    sources.map((source) => {
      const links = netLinks(counted.get(source) ?? []);
      // Summed after `netLinks` has dropped documents with a net of zero or less, so a negative
      // net on one document can't offset what the source settles on another.
      return [source, { netAllocated: safeAdd(...links.map(({ amount }) => amount)), links }];
    }),
  );
}

/**
 * Narrows the rows in three steps: those that name a document in a settled table, those that
 * `keepAttached` keeps, and those whose document isn't cancelled.
 */
function keepCounted(
  { database, tenantId }: Pick<SourcesQuery, 'database' | 'tenantId'>,
  rows: readonly AllocationRow[],
): AllocationRow[] {
  const ofOrders = rows.filter((row) => row.order_bill_no !== '');
  const attached = [...Map.groupBy(ofOrders, (row) => row.order_table)].flatMap(([table, ofTable]) =>
    isSettledTable(table) ? keepAttached({ database, tenantId }, table, ofTable) : [],
  );
  const refs = attached.map((row) => ({ orderTable: row.order_table, orderBillNo: row.order_bill_no }));
  const { cancelled } = loadOrderKeyStatesByTable({ database, tenantId, refs });
  // Tests for cancelled, not for missing: a kept row whose document isn't found still counts
  // against its source.
  return attached.filter((row) => !cancelled.has(orderKeyOf(row.order_table, row.order_bill_no)));
}

/**
 * Folds the rows of one document into a single link. Amounts of 60 and -20 give one link of 40,
 * while 60 and -60 give none. The first row supplies the table and bill number, which are the same
 * throughout the group.
 */
function netLinks(rows: readonly AllocationRow[]): SourceLink[] {
  const orders = Map.groupBy(rows, (row) => orderKeyOf(row.order_table, row.order_bill_no));
  return [...orders.values()]
    .flatMap((ofOrder) =>
      ofOrder.slice(0, 1).map((row) => ({
        orderTable: row.order_table,
        orderBillNo: row.order_bill_no,
        amount: safeAdd(...ofOrder.map(({ amount }) => amount)),
      })),
    )
    .filter(({ amount }) => toCents(amount) > 0)
    .sort(compareOrderRefs);
}

/** The amount of each source that can still be allocated. */
export function loadSourceRemainingCapacities(query: SourcesQuery): Map<string, number> {
  const { database, tenantId, direction } = query;
  const { billNoOf, sourceOf } = SETTLEMENT_SOURCES[direction];
  const sources = normalizeSources(direction, query.sourceBillNos);
  // Starts each source at 0, which stays the answer for one that isn't found or can't be
  // allocated.
  const capacities = new Map(sources.map((source) => [source, 0]));
  if (sources.length === 0) return capacities;

  const { money, credits } = splitSources(direction, sources);
  // Sources are in normalised form, but money is stored under its full bill number: `RC-1` becomes
  // `RCT-RC-1` for the query.
  const moneyBillNos = money.map((source) => billNoOf(source));
  // These sources are normalised once more inside, so normalising must leave a normalised form
  // unchanged, or the lookups below would miss.
  const allocated = loadSourceNetAllocations({ ...query, sourceBillNos: sources });
  const amounts = [
    ...fetchMoney(database, direction, tenantId, moneyBillNos),
    ...fetchReturnCredits(database, direction, tenantId, credits),
  ];
  for (const { billNo, amount } of amounts) {
    // Turns the stored bill number back into the key that `capacities` was filled with.
    const source = sourceOf(billNo);
    const rest = safeSubtract(amount, allocated.get(source)?.netAllocated ?? 0);
    // A source of 100 with 60 allocated keeps 40. One allocated beyond its amount is held at 0, so
    // callers never see a negative capacity.
    capacities.set(source, Math.max(0, rest));
  }
  return capacities;
}

interface SourceAmount {
  /**
   * The number as stored, not the normalised source.
   */
  readonly billNo: string;
  readonly amount: number;
}

function fetchMoney(
  database: Database,
  direction: SettlementDirection,
  tenantId: string,
  billNos: readonly string[],
): SourceAmount[] {
  const { moneyModel } = SETTLEMENT_SOURCES[direction];
  const rows = fetchByTenantAndFieldChunks<Receipt | Payment>(
    database,
    moneyModel,
    tenantId,
    'bill_no',
    billNos,
    [eq('is_deleted', false)],
  );
  // Receipts of another kind than standard, such as a top-up of stored value, can't be allocated.
  // Payments have no `receipt_kind` and pass. The last filter leaves out rows of zero or less,
  // such as a negative reversal.
  return rows
    .filter((row) => !('receipt_kind' in row) || classifyReceiptKind(row.receipt_kind) === 'standard')
    .map((row) => ({ billNo: row.bill_no, amount: row.amount }))
    .filter(({ amount }) => toCents(amount) > 0);
}

function fetchReturnCredits(
  database: Database,
  direction: SettlementDirection,
  tenantId: string,
  billNos: readonly string[],
): SourceAmount[] {
  // Cancelled returns pass these conditions too; the cancellation is handed to the credit
  // functions below instead.
  const live = [eq('is_latest', true), eq('is_deleted', false)] as const;
  if (direction === 'receipt') {
    const exchanges = fetchByTenantAndFieldChunks(
      database,
      SalesExchange,
      tenantId,
      'bill_no',
      billNos,
      live,
    );
    // What was already refunded reduces the credit: a net amount of -80 with -20 paid leaves 60 to
    // allocate.
    return exchanges.map((row) => ({
      billNo: row.bill_no,
      amount: getAllocatableSalesExchangeReturnCredit({
        netAmount: row.net_amount,
        paidAmount: row.paid_amount,
        isCancelled: isCancelledRow(row),
      }),
    }));
  }
  const returns = fetchByTenantAndFieldChunks(database, PurchaseReturn, tenantId, 'bill_no', billNos, live);
  return returns.map((row) => ({
    billNo: row.bill_no,
    amount: getAllocatablePurchaseReturnCredit({
      totalAmount: row.total_amount,
      isCancelled: isCancelledRow(row),
    }),
  }));
}
