/*
 * Finds the unsynced rows that belong to a document or name it. Receipts and payments are found
 * first, because ledger rows may name either the document or the money, and both sets of numbers
 * are needed for the search. Two views come out of this: one for rollback, without standalone
 * money, and one for renumbering, with it. Both end in `collectAggregate`, and differ just in the
 * finance rows that they hand over.
 */
import { type Database, eq, type Model, notEq } from '@marwinto/object-store';
import { financeDocumentBillNoAliases } from '@marwinto/shared/documents';
import { getDetailTablesForHeader } from '@marwinto/shared/tables';
import {
  COMMON_REFERENCE_SIDE_EFFECT_BINDINGS,
  type CommonSideEffects,
  FINANCE_TABLE_MAP,
  type FinanceTable,
  financeSideEffectBinding,
  type OrderAggregateKey,
  type OrderTable,
  SIDE_EFFECT_GROUPS,
  STANDALONE_MANUAL_FINANCE_REFERENCE_TYPES,
  type StoredColumns,
  type UnsyncedOrderAggregate,
} from '../aggregate/index.ts';
import { collectRecordsForBinding, distinct, fetchUnsyncedRecords, textOf } from './records.ts';

/** The numbers under which other rows may name a receipt or payment. */
function financeBillNoAliasesForRecord({ raw, collection }: Model): string[] {
  const { name: table } = collection.table;
  if (table !== 'receipts' && table !== 'payments') return [];
  // A payment can also be named by its `source_bill_no`, so the aliases of both numbers are
  // searched.
  const billNos = table === 'payments' ? [raw.bill_no, raw.source_bill_no] : [raw.bill_no];
  return distinct(billNos.map(textOf).flatMap((billNo) => financeDocumentBillNoAliases(table, billNo)));
}

/**
 * Searches the shared side effect tables for several numbers at once, and returns the rows under
 * the group name of their table. Without numbers the groups are there but empty.
 */
function collectCommonReferenceSideEffectsByBillNos(
  database: Database,
  billNos: readonly string[],
  tenantId: string,
): CommonSideEffects {
  // An empty number would match rows whose own field is empty, which have nothing to do with the
  // document.
  const wanted = distinct(billNos).filter((billNo) => billNo !== '');
  const groups = COMMON_REFERENCE_SIDE_EFFECT_BINDINGS.map((binding) => [
    SIDE_EFFECT_GROUPS[binding.table],
    distinct(wanted.flatMap((billNo) => collectRecordsForBinding(database, binding, billNo, tenantId))),
  ]);
  return Object.fromEntries(groups);
}

/** The ledger rows that name any of the receipts and payments among the records. */
export function collectFinanceKeyedSideEffectsForRecords(
  database: Database,
  records: readonly Model[],
): Model[] {
  // Numbers are searched within the tenant of their own record, as two tenants may use the same
  // number.
  const ofTenants = Map.groupBy(records, ({ raw }) => textOf(raw.tenant_id));
  // Without a tenant the exact search in `fetchUnsyncedRecords` would run over all tenants, so
  // such records are dropped.
  ofTenants.delete('');
  return distinct(
    [...ofTenants].flatMap(([tenantId, ofTenant]) => {
      // Records of tables other than `receipts` and `payments` have no aliases here, and so add
      // nothing.
      const aliases = ofTenant.flatMap(financeBillNoAliasesForRecord);
      return Object.values(collectCommonReferenceSideEffectsByBillNos(database, aliases, tenantId)).flat();
    }),
  );
}

/** The receipts or payments that the allocations take their money from. */
function collectPayingFinance(
  database: Database,
  financeTable: FinanceTable | undefined,
  allocations: readonly Model[],
  tenantId: string,
): Model[] {
  if (!financeTable) return [];
  // The way goes from an allocation to its `source_bill_no`, from there to the aliases of that
  // number, and then to the unsynced rows with such a `bill_no`.
  const sources = distinct(allocations.map(({ raw }) => textOf(raw.source_bill_no))).filter(Boolean);
  const aliases = distinct(sources.flatMap((source) => financeDocumentBillNoAliases(financeTable, source)));
  return distinct(
    aliases.flatMap((alias) => fetchUnsyncedRecords(database, financeTable, 'bill_no', alias, tenantId)),
  );
}

/** Whether the server knows the document. */
export function hasSyncedOrderCreatedRoot(
  database: Database,
  orderTable: OrderTable,
  billNo: string,
  tenantId: string,
): boolean {
  // A status other than `created` is enough, so a root that was changed here after a sync still
  // counts as known to the server. A root that was written here and not yet sent doesn't.
  const root = database
    .collectionNamed(orderTable)
    .query(
      eq('tenant_id', tenantId),
      eq('bill_no', billNo),
      eq('event_type', 'created'),
      notEq('_status', 'created'),
    );
  return root.firstRow() !== null;
}

/** The rows that a document itself has written. Money that was entered by itself stays, whatever it has paid. */
export function collectUnsyncedOrderAggregate(
  database: Database,
  billNo: string,
  orderTable: OrderTable,
  tenantId: string,
): UnsyncedOrderAggregate {
  const key = { orderTable, billNo, tenantId };
  // Standalone money is taken out before the ledger search, so that its numbers don't draw in
  // ledger rows that must stay with it.
  const own = collectNamingFinance(database, key).filter(({ raw }) => !isStandaloneMoney(raw));
  return collectAggregate(database, key, own);
}

/** The rows of a document with all receipts and payments that name it, which must learn its new number. */
export function collectRowsNamingOrder(database: Database, key: OrderAggregateKey): UnsyncedOrderAggregate {
  const { orderTable, billNo, tenantId } = key;
  // Allocations can lead to money that doesn't name the document itself. Money found both ways is
  // joined without duplicates, and standalone money is kept.
  const { settlementAllocations } = collectCommonReferenceSideEffectsByBillNos(database, [billNo], tenantId);
  const paying = collectPayingFinance(
    database,
    FINANCE_TABLE_MAP[orderTable],
    settlementAllocations,
    tenantId,
  );
  return collectAggregate(database, key, distinct([...collectNamingFinance(database, key), ...paying]));
}

/** Receipts or payments that refer to the document. */
export function collectNamingFinance(
  database: Database,
  { orderTable, billNo, tenantId }: OrderAggregateKey,
): Model[] {
  const binding = financeSideEffectBinding(FINANCE_TABLE_MAP[orderTable]);
  return binding ? collectRecordsForBinding(database, binding, billNo, tenantId) : [];
}

/**
 * Decides by `reference_type` alone. The rollback and the update of references both use this test,
 * so a receipt is either taken back with its document or stays with shorter references, not both.
 */
export function isStandaloneMoney({ reference_type }: StoredColumns): boolean {
  return STANDALONE_MANUAL_FINANCE_REFERENCE_TYPES.has(reference_type);
}

/**
 * Takes the finance rows as the caller has chosen them, and uses their numbers for the ledger
 * search. A row left out of `financeRecords` therefore also keeps its ledger rows out, unless they
 * name the document.
 */
function collectAggregate(
  database: Database,
  { orderTable, billNo, tenantId }: OrderAggregateKey,
  financeRecords: readonly Model[],
): UnsyncedOrderAggregate {
  const recordsIn = (table: string) => fetchUnsyncedRecords(database, table, 'bill_no', billNo, tenantId);
  const billNos = [billNo, ...financeRecords.flatMap(financeBillNoAliasesForRecord)];
  return {
    orderTable,
    billNo,
    headerRecords: recordsIn(orderTable),
    detailRecords: getDetailTablesForHeader(orderTable).flatMap(({ detailTable }) => recordsIn(detailTable)),
    ...collectCommonReferenceSideEffectsByBillNos(database, billNos, tenantId),
    financeRecords,
    financeTable: FINANCE_TABLE_MAP[orderTable],
  };
}
