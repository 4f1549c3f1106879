import type { Database, Model } from '@marwinto/object-store';
import { isDeleteInducedInventoryCheckRemark } from '@marwinto/shared/stock';
import type { SyncConflict, SyncRecord } from '@marwinto/shared/sync';
import { InventoryCheck, InventoryCheckDetail, Product } from '../../../database/index.ts';
import {
  applyDbMutationPlanWithConflictRecording,
  type ConflictPhase,
  type DbMutationPlan,
  mergeDbMutationPlans,
  readPendingRows,
  runSyncMutationWrite,
} from '../../../sync/index.ts';
import type { OrderAggregateKey } from '../../orders/aggregate/index.ts';
import { handledIdsOf } from '../../orders/cases/records.ts';
import { planOrderKeysServerWinsRollback } from '../../orders/rollback/orders.ts';
import { isProductTable, type ProductTable } from '../../product-heads/index.ts';
import { readLocalProductInitDiscardPlan } from '../references/index.ts';
import { childHeadsOf, planProductRestoreUpsert } from './server-record.ts';
import { planProductAggregateRollback } from './server-wins.ts';

/** A record of the server, with the name of its table. */
export interface ServerHead {
  readonly table: string;
  readonly serverRecord: SyncRecord;
}

/** Gives up the local changes of a product of which the server has refused something. */
export function planRefusedProductRollback(
  database: Database,
  product: { readonly businessId: string; readonly table?: string; readonly tenantId?: string | undefined },
  conflicts: readonly SyncConflict[],
): DbMutationPlan {
  const { businessId, table = 'products', tenantId } = product;
  const rollback = planProductAggregateRollback(database, businessId, table, 'push', tenantId);
  return planRefusalsThenUpsert(database, rollback, conflicts);
}

/**
 * Puts the product records that the server has sent in the place of what a rollback gives up. An edit that the server
 * has neither refused nor sent its own values for is pushed again: as a synchronised one it would stay in force here
 * alone.
 */
export function planRefusalsThenUpsert(
  database: Database,
  rollback: DbMutationPlan,
  conflicts: readonly SyncConflict[],
): DbMutationPlan {
  const refusals = conflicts.filter((conflict) => conflict.type === 'rejected_mutation');
  const serverHeads = refusals.flatMap(({ table, serverRecord }) =>
    serverRecord && isProductTable(table) ? [{ table, serverRecord }] : [],
  );
  const settled = new Set([
    ...refusals.map(({ recordId }) => recordId),
    ...serverHeads.flatMap(({ serverRecord }) => childHeadsOf(serverRecord).map(({ id }) => id)),
  ]);
  const syncStatusRestores = rollback.syncStatusRestores?.filter(
    ({ record }) => !isProductTable(record.collection.table.name) || settled.has(record.id),
  );
  const destroyRecords = withoutUnrefusedParts(rollback.destroyRecords, conflicts);
  const refusedIds = refusals.map(({ recordId }) => recordId);
  return mergeDbMutationPlans(
    planRollbackThenUpsert(database, { ...rollback, destroyRecords, syncStatusRestores }, serverHeads),
    planOrderKeysServerWinsRollback(database, findZeroingChecks(database, refusedIds)),
  );
}

/** The counts that emptied the stock of deleted products: if a deletion is refused, its goods are still on the shelf. */
function findZeroingChecks(database: Database, productIds: readonly string[]): OrderAggregateKey[] {
  const products = productIds.flatMap((id) => database.collection(Product).findRow(id) ?? []);
  const deleted = new Set<string | null>(
    products.filter((row) => row.is_deleted).map((row) => row.business_id),
  );
  if (deleted.size === 0) return [];
  const lines = readPendingRows(database, InventoryCheckDetail);
  const billNos = new Set(
    lines.filter((line) => deleted.has(line.product_business_id)).map((line) => line.bill_no),
  );
  return readPendingRows(database, InventoryCheck)
    .filter(({ bill_no, remark }) => billNos.has(bill_no) && isDeleteInducedInventoryCheckRemark(remark))
    .map(({ bill_no: billNo, tenant_id: tenantId }) => ({
      orderTable: 'inventory_checks',
      billNo,
      tenantId,
    }));
}

/** Leaves out new parts of a known product that aren't refused themselves: bills name the new colours already. */
function withoutUnrefusedParts(records: readonly Model[], conflicts: readonly SyncConflict[]): Model[] {
  const refused = new Set(conflicts.flatMap(handledIdsOf));
  const isGone = ({ id, collection }: Model) => collection.table.name === 'products' || refused.has(id);
  const gone = new Set(records.filter(isGone).map(({ raw }) => raw.business_id));
  return records.filter(
    (record) =>
      !isProductTable(record.collection.table.name) ||
      isGone(record) ||
      gone.has(record.raw.product_business_id) ||
      gone.has(record.raw.sku_business_id),
  );
}

/** Gives up local changes, and puts the server's records in their place. */
export function planRollbackThenUpsert(
  database: Database,
  rollback: DbMutationPlan,
  serverHeads: readonly ServerHead[],
): DbMutationPlan {
  const destroyed = new Set(rollback.destroyRecords);
  const skus = rollback.destroyRecords.filter(({ collection }) => collection.table.name === 'product_skus');
  return mergeDbMutationPlans(
    rollback,
    // SKUs that are given up take their opening stock along.
    ...skus.map(({ raw }) =>
      readLocalProductInitDiscardPlan(database, String(raw.tenant_id), [String(raw.business_id)]),
    ),
    ...serverHeads.map(({ table, serverRecord }) =>
      planProductRestoreUpsert(database, table, serverRecord, destroyed),
    ),
  );
}

function syncProductServerHead({
  database,
  businessId,
  productTable,
  serverRecord,
  phase = 'push',
}: {
  readonly database: Database;
  readonly businessId: string;
  readonly productTable: ProductTable;
  /** Null when the server has no such record. */
  readonly serverRecord: SyncRecord | null;
  readonly phase?: ConflictPhase;
}): Promise<void> {
  return runSyncMutationWrite(database, () => {
    const rollback = planProductAggregateRollback(database, businessId, productTable, phase);
    const serverHeads = serverRecord ? [{ table: productTable, serverRecord }] : [];
    const plan = planRollbackThenUpsert(database, rollback, serverHeads);
    applyDbMutationPlanWithConflictRecording(database, plan);
  });
}

export type CausalityConflict = Extract<SyncConflict, { readonly type: 'causality_conflict' }>;

export async function resolveProductHeadServerWins(
  database: Database,
  { table, entityKey, serverHead }: CausalityConflict,
  phase: ConflictPhase = 'push',
): Promise<void> {
  if (!isProductTable(table)) throw new Error(`[ProductConflict] ${table} is not a product table`);
  await syncProductServerHead({
    database,
    businessId: entityKey.value,
    productTable: table,
    serverRecord: serverHead,
    phase,
  });
}
