import type { Database, Model } from '@marwinto/object-store';
import { financeDocumentBillNoAliases } from '@marwinto/shared/documents';
import { SettlementAllocation } from '../../database/index.ts';
import { type DbMutationPlan, emptyDbMutationPlan, mergeDbMutationPlans } from '../../sync/index.ts';
import {
  collectRowsOfMoney,
  fetchUnsyncedRecords,
  hasSyncedOrderCreatedRoot,
  isStandaloneMoney,
  mergeLinkedTargetRollbacksForPlan,
  type OrderAggregateKey,
  orderKeysFromRecord,
  ownOrderKey,
} from '../orders/index.ts';
import { planReversalsWithout } from '../settlements/linked/index.ts';
import { isOpeningFlow } from '../unique-merge/index.ts';

const FINANCE_TABLES: ReadonlySet<string> = new Set(['receipts', 'payments']);
const FLOW_TABLES: ReadonlySet<string> = new Set([
  'partner_ar_flows',
  'customer_asset_flows',
  'partner_wallet_flows',
]);

/**
 * The receipt or payment that has written a flow, unless the server has either: without the flow it would move no debt. Any
 * other row is its own.
 */
export function ownerOfRow(database: Database, row: Model): Model {
  const { collection, raw } = row;
  if (!FLOW_TABLES.has(collection.table.name) || raw._status !== 'created') return row;
  const documents = [...FINANCE_TABLES].flatMap((table) =>
    financeDocumentBillNoAliases(table, String(raw.reference_no)).flatMap((billNo) =>
      fetchUnsyncedRecords(database, table, 'bill_no', billNo, String(raw.tenant_id)),
    ),
  );
  const created = documents.filter((document) => document.raw._status === 'created');
  // A receipt and its reversal have the same number but for a prefix.
  return created.find((document) => document.raw.reference_type === raw.reference_type) ?? created[0] ?? row;
}

/** The documents that have to go with the row; none when it can go alone. */
export function documentsToRollBack(database: Database, row: Model): OrderAggregateKey[] {
  const { name: table } = row.collection.table;
  const isFinance = FINANCE_TABLES.has(table);
  const own = isFinance ? ownOrderKey(row.raw, table) : undefined;
  if (own) return [own];
  const keys = orderKeysFromRecord(row.raw, table);
  if (!isFinance || row.raw._status === 'updated') return keys;
  const standsAlone =
    isStandaloneMoney(row.raw) ||
    keys.every(({ orderTable, billNo, tenantId }) =>
      hasSyncedOrderCreatedRoot(database, orderTable, billNo, tenantId),
    );
  return standsAlone ? [] : keys;
}

/** Destroys a new row with all rows that would be wrong without it. */
export function planDestruction(database: Database, row: Model): DbMutationPlan {
  const allocations = row instanceof SettlementAllocation ? [row.raw] : [];
  const lost = [row, ...collectRowsOfMoney(database, row), ...collectOpeningBalance(database, row)];
  const plan = mergeDbMutationPlans(
    { ...emptyDbMutationPlan(), destroyRecords: lost },
    planReversalsWithout(database, allocations),
  );
  return mergeLinkedTargetRollbacksForPlan(database, plan);
}

/** The opening balance of a partner whom the server refuses: without him nobody owes it. */
function collectOpeningBalance(database: Database, { id, raw }: Model): Model[] {
  const flows = fetchUnsyncedRecords(database, 'partner_ar_flows', 'partner_id', id, String(raw.tenant_id));
  return flows.filter(isOpeningFlow);
}
