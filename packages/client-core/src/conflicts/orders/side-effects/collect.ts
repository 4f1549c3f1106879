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
  type OrderSideEffects,
  type OrderTable,
  SIDE_EFFECT_GROUPS,
  STANDALONE_MANUAL_FINANCE_REFERENCE_TYPES,
  type UnsyncedOrderAggregate,
} from '../aggregate/index.ts';
import { collectRecordsForBinding, distinct, fetchUnsyncedRecords, textOf } from './records.ts';

/** The numbers under which other rows may name a receipt or payment. */
function financeBillNoAliasesForRecord({ raw, collection }: Model): string[] {
  const { name: table } = collection.table;
  if (table !== 'receipts' && table !== 'payments') return [];
  const billNos = table === 'payments' ? [raw.bill_no, raw.source_bill_no] : [raw.bill_no];
  return distinct(billNos.map(textOf).flatMap((billNo) => financeDocumentBillNoAliases(table, billNo)));
}

function collectCommonReferenceSideEffectsByBillNos(
  database: Database,
  billNos: readonly string[],
  tenantId: string,
): CommonSideEffects {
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
  const ofTenants = Map.groupBy(records, ({ raw }) => textOf(raw.tenant_id));
  ofTenants.delete('');
  return distinct(
    [...ofTenants].flatMap(([tenantId, ofTenant]) => {
      const aliases = ofTenant.flatMap(financeBillNoAliasesForRecord);
      return Object.values(collectCommonReferenceSideEffectsByBillNos(database, aliases, tenantId)).flat();
    }),
  );
}

/** The receipts or payments that the allocations take their money from. */
function collectLedgerLinkedFinanceRecords(
  database: Database,
  financeTable: FinanceTable | undefined,
  allocations: readonly Model[],
  tenantId: string,
): Model[] {
  if (!financeTable) return [];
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

function collectOrderSideEffects(
  database: Database,
  orderTable: OrderTable,
  billNo: string,
  tenantId: string,
): OrderSideEffects {
  const financeTable = FINANCE_TABLE_MAP[orderTable];
  const own = collectCommonReferenceSideEffectsByBillNos(database, [billNo], tenantId);
  const financeRecords = collectFinanceRecords(database, { orderTable, billNo, tenantId }, own);
  const aliases = financeRecords.flatMap(financeBillNoAliasesForRecord);
  const ofFinance = collectCommonReferenceSideEffectsByBillNos(database, aliases, tenantId);
  return { ...mergeSideEffects(own, ofFinance), financeRecords, financeTable };
}

/** Money that was entered by itself is no part of a document that the server has. */
function collectFinanceRecords(
  database: Database,
  { orderTable, billNo, tenantId }: OrderAggregateKey,
  { settlementAllocations }: CommonSideEffects,
): Model[] {
  const financeTable = FINANCE_TABLE_MAP[orderTable];
  const binding = financeSideEffectBinding(financeTable);
  const direct = binding ? collectRecordsForBinding(database, binding, billNo, tenantId) : [];
  if (hasSyncedOrderCreatedRoot(database, orderTable, billNo, tenantId)) {
    return direct.filter(({ raw }) => !STANDALONE_MANUAL_FINANCE_REFERENCE_TYPES.has(raw.reference_type));
  }
  const linked = collectLedgerLinkedFinanceRecords(database, financeTable, settlementAllocations, tenantId);
  return distinct([...direct, ...linked]);
}

function mergeSideEffects(one: CommonSideEffects, other: CommonSideEffects): CommonSideEffects {
  return {
    stockMovements: distinct([...one.stockMovements, ...other.stockMovements]),
    arFlows: distinct([...one.arFlows, ...other.arFlows]),
    assetFlows: distinct([...one.assetFlows, ...other.assetFlows]),
    walletFlows: distinct([...one.walletFlows, ...other.walletFlows]),
    settlementAllocations: distinct([...one.settlementAllocations, ...other.settlementAllocations]),
  };
}

export function collectUnsyncedOrderAggregate(
  database: Database,
  billNo: string,
  orderTable: OrderTable,
  tenantId: string,
): UnsyncedOrderAggregate {
  const recordsIn = (table: string) => fetchUnsyncedRecords(database, table, 'bill_no', billNo, tenantId);
  return {
    orderTable,
    billNo,
    headerRecords: recordsIn(orderTable),
    detailRecords: getDetailTablesForHeader(orderTable).flatMap(({ detailTable }) => recordsIn(detailTable)),
    ...collectOrderSideEffects(database, orderTable, billNo, tenantId),
  };
}
