/*
 * Answers questions about synchronised tables from the manifest. On loading, it sorts the entries
 * by syncOrder once and derives lists, sets and maps from that sorted array, so these follow the
 * sync order too. The functions look up a single entry through findEntry, which makes them usable
 * with any table name: an unknown one gives undefined, false or an empty result.
 * getEntityTypeForTable is the exception and throws.
 */
import type { UnknownRecord } from '../text/values.ts';
import { STOCK_MOVEMENT_TYPES } from '../vocabulary/codes.ts';
import {
  type DocumentVoidedRule,
  isSyncManifestTable,
  type ReferenceTypesByTable,
  type SettlementDirection,
  SYNC_MANIFEST,
  type SyncEntityKeyField,
  type SyncEntityType,
  type SyncManifestEntry,
  type SyncStrategy,
} from './manifest-entries.ts';

/**
 * Object.entries makes a new array, so sorting it in place leaves the manifest alone. The
 * constants below are computed from this one at load time, so it has to stay above them.
 */
const ORDERED_ENTRIES: readonly (readonly [string, SyncManifestEntry])[] = Object.entries(SYNC_MANIFEST).sort(
  ([, a], [, b]) => a.syncOrder - b.syncOrder,
);
const ORDERED_TABLES = ORDERED_ENTRIES.map(([table]) => table);

export const PRODUCT_AGGREGATE_CHILD_TABLE_LIST = [
  'product_skus',
  'product_suppliers',
  'product_sku_suppliers',
] as const;
/** The head of a product comes before the rows that hang on it. */
export const PRODUCT_AGGREGATE_TABLE_LIST = ['products', ...PRODUCT_AGGREGATE_CHILD_TABLE_LIST] as const;
/**
 * Typed as a set of plain strings so that "has" accepts any table name, not just the four
 * literals.
 */
export const PRODUCT_AGGREGATE_TABLES: ReadonlySet<string> = new Set(PRODUCT_AGGREGATE_TABLE_LIST);

/**
 * tablesWhere is declared further down but hoisted; it needs only ORDERED_ENTRIES to be
 * initialised by now.
 */
export const DOCUMENT_EVENT_SOURCED_DETAIL_TABLES = tablesWhere(
  ({ documentRole }) => documentRole === 'detail',
);
export const DETAIL_TABLES_REQUIRING_SORT_ORDER = tablesWhere(({ requiresSortOrder }) => !!requiresSortOrder);
/** No user writes them: they come from the server alone. */
export const SYNC_PUSH_DENY_TABLES = tablesWhere(({ pushDenied }) => !!pushDenied);
export const TERMINAL_CANCEL_IDEMPOTENT_HEADER_TABLES = tablesWhere(
  ({ terminalCancelIdempotent }) => !!terminalCancelIdempotent,
);

/** By document table, then by ledger: the reference types of the rows that a cancellation writes. */
export const DOCUMENT_CANCEL_SIDE_EFFECT_REFERENCE_TYPES: Readonly<Record<string, ReferenceTypesByTable>> =
  optionByTable('cancelSideEffectReferenceTypes');

/** The documents that money can be allocated to, and whether it is received or paid. */
export const SETTLEMENT_ALLOCATION_ORDER_TABLE_DIRECTION: Readonly<Record<string, SettlementDirection>> =
  optionByTable('linkedSettlementDirection');
/**
 * The keys keep the order in which they were inserted: purchase_orders, sales_orders,
 * sales_exchanges.
 */
export const SETTLEMENT_ALLOCATION_ORDER_TABLE_LIST: readonly string[] = Object.keys(
  SETTLEMENT_ALLOCATION_ORDER_TABLE_DIRECTION,
);

/**
 * The union over all tables: an event type that is terminal for one document counts as terminal
 * wherever isTerminalDocumentEventType is asked, as that function takes no table.
 */
const TERMINAL_EVENT_TYPES: ReadonlySet<string> = new Set(
  ORDERED_ENTRIES.flatMap(([, { terminalEventTypes }]) => terminalEventTypes ?? []),
);

function tablesWhere(applies: (entry: SyncManifestEntry) => boolean): ReadonlySet<string> {
  return new Set(ORDERED_ENTRIES.filter(([, entry]) => applies(entry)).map(([table]) => table));
}

function optionByTable<Name extends keyof SyncManifestEntry>(
  option: Name,
): Readonly<Record<string, NonNullable<SyncManifestEntry[Name]>>> {
  // Filters and maps in one pass: an empty array drops the table, a nested pair keeps it. Only
  // null and undefined are dropped, so an option set to false would stay.
  return Object.fromEntries(
    ORDERED_ENTRIES.flatMap(([table, { [option]: value }]) => (value == null ? [] : [[table, value]])),
  );
}

/** Accepts any table name, also those of local tables, which have no entry. */
function findEntry(table: string): SyncManifestEntry | undefined {
  // The check for own keys comes first, so that a name like "toString" gives undefined and not an
  // inherited function.
  return isSyncManifestTable(table) ? SYNC_MANIFEST[table] : undefined;
}

export function getOrderedSyncManifestTables(): readonly string[] {
  // Hands out the shared array and not a copy; it must be copied before any sorting or changing.
  return ORDERED_TABLES;
}

export { getOrderedSyncManifestTables as getSyncOrder };

export function getSyncTablesForMobileSchemaVersion(schemaVersion: number): string[] {
  // A table with minimum version 27 is left out for 26 and included for 27. The result is a new
  // array in sync order.
  return ORDERED_ENTRIES.filter(
    ([, { mobileMinSchemaVersion = 0 }]) => mobileMinSchemaVersion <= schemaVersion,
  ).map(([table]) => table);
}

export function getSyncStrategy(table: string): SyncStrategy | undefined {
  return findEntry(table)?.strategy;
}

export function isDocumentEventSourcedTable(table: string): boolean {
  return getSyncStrategy(table) === 'DOCUMENT_EVENT_SOURCED';
}

export function isDocumentEventSourcedHeaderTable(table: string): boolean {
  return findEntry(table)?.documentRole === 'header';
}

export function isDocumentEventSourcedDetailTable(table: string): boolean {
  return findEntry(table)?.documentRole === 'detail';
}

export function getHeaderTableForDetail(table: string): string | undefined {
  // Undefined for a header as well as for an unknown table, so it doesn't tell the two apart.
  return findEntry(table)?.headerTable;
}

export function getDetailTablesForHeader(table: string): { readonly detailTable: string }[] {
  // Scans all entries, since a header doesn't list its details. A table that no entry names as its
  // header gives an empty array.
  return ORDERED_ENTRIES.filter(([, { headerTable }]) => headerTable === table).map(([detailTable]) => ({
    detailTable,
  }));
}

/** The document table that a header or line belongs to; any other table stands for itself. */
export function normalizeDocumentHeaderTable(table: string): string {
  return getHeaderTableForDetail(table) ?? table;
}

export function getEntityKeyFieldForTable(table: string): SyncEntityKeyField | undefined {
  return findEntry(table)?.entityKeyField;
}

export function getEntityTypeForTable(table: string): SyncEntityType {
  const entityType = findEntry(table)?.entityType;
  // Reached in two cases: the table has no entry, or it has one without an entity type, as ledgers
  // and plain tenant tables do.
  if (!entityType) throw new Error(`Table "${table}" has no entity type`);
  return entityType;
}

export function isProductAggregateTable(table: string): boolean {
  return PRODUCT_AGGREGATE_TABLES.has(table);
}

export function requiresShopPushGuard(table: string): boolean {
  // False for a table without an entry, so a false answer doesn't prove that the table is
  // synchronised.
  return findEntry(table)?.pushGuardScope === 'shop';
}

export function getDocumentVoidedRule(table: string): DocumentVoidedRule | undefined {
  return findEntry(table)?.documentVoidedRule;
}

export function getReversedFlowVoidedRule(
  table: string,
): { readonly reversePrefix: string; readonly sourcePrefixes: readonly string[] } | undefined {
  const rule = getDocumentVoidedRule(table);
  // Documents voided by their cancelled status end here too; only ledgers with reversal rows, such
  // as payments, get past it.
  if (rule?.kind !== 'reversedFlow') return undefined;
  return { reversePrefix: rule.reversePrefix, sourcePrefixes: rule.sourcePrefixes };
}

export function getDocumentCancelSideEffectReferenceTypes(headerTable: string): ReferenceTypesByTable {
  // The empty object lets callers go through the ledgers without testing for documents that have
  // none.
  return findEntry(headerTable)?.cancelSideEffectReferenceTypes ?? {};
}

export function supportsTerminalCancelIdempotency(headerTable: string): boolean {
  return TERMINAL_CANCEL_IDEMPOTENT_HEADER_TABLES.has(headerTable);
}

export function getTerminalEventPermission(
  headerTable: string,
  eventType: string,
): string | readonly string[] | undefined {
  const entry = findEntry(headerTable);
  // For purchase_returns, "cancelled" gives "goods.purchase.void" and "modified" gives undefined.
  // Undefined also stands for an unknown table, so it must not be read as a permission granted.
  return entry?.terminalEventTypes?.includes(eventType) ? entry.terminalEventPermission : undefined;
}

export function isTerminalDocumentEventType(eventType: unknown): boolean {
  // Accepts unknown so that a field of an unchecked record can be passed directly; anything but a
  // string gives false.
  return typeof eventType === 'string' && TERMINAL_EVENT_TYPES.has(eventType);
}

export function isSettlementAllocationOrderTable(table: string): boolean {
  return getSettlementAllocationDirectionForOrderTable(table) !== undefined;
}

export function getSettlementAllocationDirectionForOrderTable(
  table: string,
): SettlementDirection | undefined {
  return findEntry(table)?.linkedSettlementDirection;
}

/** A transfer writes one movement in each of its two shops, so one of them is never the writer's own. */
export function isCrossShopTransferStockMovement(table: string, record: UnknownRecord): boolean {
  // Records come with either spelling. The camel-case one wins, and the other is read only if the
  // first is null or undefined.
  const referenceType = record.referenceType ?? record.reference_type;
  // All three conditions are needed: a transfer_in movement that refers to a sale, or a receipt
  // with the fields of a transfer, gives false.
  return (
    table === 'stock_movements' &&
    (record.type === STOCK_MOVEMENT_TYPES.TRANSFER_IN || record.type === STOCK_MOVEMENT_TYPES.TRANSFER_OUT) &&
    (referenceType === 'inventory_transfer' || referenceType === 'inventory_transfer_cancellation')
  );
}
