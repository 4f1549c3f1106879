import type { Database, Model } from '@marwinto/object-store';
import { financeDocumentBillNoAliases } from '@marwinto/shared/documents';
import { keysToSnakePlain, type SyncRecord } from '@marwinto/shared/sync';
import { SettlementAllocation } from '../../database/index.ts';
import {
  type DbMutationPlan,
  emptyDbMutationPlan,
  mergeDbMutationPlans,
  toStoredRecord,
} from '../../sync/index.ts';
import { type GivingUp, giveUpLocalWork } from '../give-up/index.ts';
import type { DirtyScope, PendingIntent } from '../intents/index.ts';
import {
  collectRowsOfMoney,
  fetchUnsyncedRecords,
  hasSyncedOrderCreatedRoot,
  isStandaloneMoney,
  mergeLinkedTargetRollbacksForPlan,
  orderKeysFromRecord,
  ownOrderKey,
  rollbackOrderKeysServerWinsWithArchive,
} from '../orders/index.ts';
import { planReversalsWithout } from '../settlements/linked/index.ts';
import { isOpeningFlow } from '../unique-merge/index.ts';

type LwwScope = Extract<DirtyScope, { readonly kind: 'lww' }>;

const FINANCE_TABLES: ReadonlySet<string> = new Set(['receipts', 'payments']);
const FLOW_TABLES: ReadonlySet<string> = new Set([
  'partner_ar_flows',
  'customer_asset_flows',
  'partner_wallet_flows',
]);

/** Gives up one row, or the documents that it is a part of. Answers whether it was gone already. */
export async function cleanUpLwwRow(
  database: Database,
  { conflicts }: PendingIntent,
  { table, localId }: LwwScope,
  cause: GivingUp,
): Promise<{ readonly alreadyRemoved?: true }> {
  const isNew = conflicts.every(
    (conflict) => conflict.type === 'rejected_mutation' && conflict.operation === 'create',
  );
  const collection = database.collectionNamed(table);
  const refused = isNew ? collection.findOptional(localId) : collection.find(localId);
  if (!refused) return { alreadyRemoved: true };

  const row = newFinanceDocumentOf(database, refused) ?? refused;
  const documents = documentsToRollBack(database, row);
  if (documents.length > 0) {
    await rollbackOrderKeysServerWinsWithArchive(database, documents, cause.reason, cause.message);
    return {};
  }
  switch (row.raw._status) {
    case 'synced':
      // The server has it.
      return {};
    case 'updated': {
      const snapshot = findServerSnapshotForLwwIntent(conflicts, table, localId);
      if (!snapshot) {
        throw new Error(`Refusing to destroy synced LWW record ${table}/${localId} without server snapshot`);
      }
      await giveUpLocalWork(database, cause, () => planServerSnapshot(row, snapshot));
      return {};
    }
    default:
      await giveUpLocalWork(database, cause, () => planDestruction(database, row));
      return {};
  }
}

/** The receipt or payment that has written a flow, unless the server has either: without the flow it would move no debt. */
function newFinanceDocumentOf(database: Database, { collection, raw }: Model): Model | undefined {
  if (!FLOW_TABLES.has(collection.table.name) || raw._status !== 'created') return undefined;
  const documents = [...FINANCE_TABLES].flatMap((table) =>
    financeDocumentBillNoAliases(table, String(raw.reference_no)).flatMap((billNo) =>
      fetchUnsyncedRecords(database, table, 'bill_no', billNo, String(raw.tenant_id)),
    ),
  );
  const created = documents.filter((document) => document.raw._status === 'created');
  // A receipt and its reversal have the same number but for a prefix.
  return created.find((document) => document.raw.reference_type === raw.reference_type) ?? created[0];
}

/** None for a row that can go alone. */
function documentsToRollBack(database: Database, row: Model) {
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

function planDestruction(database: Database, row: Model): DbMutationPlan {
  const allocations = row instanceof SettlementAllocation ? [row.raw] : [];
  const lost = [row, ...collectRowsOfMoney(database, row), ...collectOpeningBalance(database, row)];
  const plan = mergeDbMutationPlans(
    { ...emptyDbMutationPlan(), destroyRecords: lost },
    planReversalsWithout(database, allocations),
  );
  return mergeLinkedTargetRollbacksForPlan(database, plan);
}

/** What a partner owed before the books, whom the server doesn't take: nobody owes it. */
function collectOpeningBalance(database: Database, { id, raw }: Model): Model[] {
  const flows = fetchUnsyncedRecords(database, 'partner_ar_flows', 'partner_id', id, String(raw.tenant_id));
  return flows.filter(isOpeningFlow);
}

/** The server's copy of the row itself. */
function findServerSnapshotForLwwIntent(
  conflicts: PendingIntent['conflicts'],
  table: string,
  localId: string,
): SyncRecord | undefined {
  const records = conflicts.flatMap((conflict) =>
    conflict.table === table && 'serverRecord' in conflict ? [conflict.serverRecord] : [],
  );
  return records.find((record) => record?.id === localId);
}

function planServerSnapshot(record: Model, snapshot: SyncRecord): DbMutationPlan {
  const { columns } = record.collection.table;
  const { row } = toStoredRecord(record.collection, keysToSnakePlain(snapshot));
  const assignments = Object.fromEntries(
    Object.entries(row).filter(([column]) => Object.hasOwn(columns, column)),
  );
  return {
    ...emptyDbMutationPlan(),
    invisibleFieldUpdates: [{ record, assignments }],
    syncStatusRestores: [{ record }],
  };
}
