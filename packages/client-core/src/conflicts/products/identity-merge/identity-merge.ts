import type { Database, Model } from '@marwinto/object-store';
import { type IdentityConflict, readSyncRecordField } from '@marwinto/shared/sync';
import { createLogger } from '../../../diagnostics/index.ts';
import {
  addSyncNotices,
  applyDbMutationPlanWithConflictRecording,
  type ConflictPhase,
  type DbMutationPlan,
  mergeDbMutationPlans,
  recordSyncMutationWidenHints,
  runSyncMutationRun,
  runSyncMutationWrite,
} from '../../../sync/index.ts';
import type { ProductTable } from '../../product-heads/index.ts';
import {
  applyRewireCartMaps,
  type RewirePlan,
  readLocalProductInitDiscardPlan,
} from '../references/index.ts';
import { planProductRestoreUpsert } from './server-record.ts';
import { planProductAggregateRollback } from './server-wins.ts';

/** The two business ids of one product, SKU or supplier link. */
export interface MergedIds {
  readonly localBusinessId: string;
  /** The server's business id, which stays. */
  readonly canonicalBusinessId: string;
}

export interface IdentityMerge {
  readonly database: Database;
  readonly conflict: IdentityConflict;
  readonly phase: ConflictPhase;
  /** Names the merge in errors and logs. */
  readonly label: string;
  readonly table: ProductTable;
  /** Plans the changes of the rows that name the duplicate. Reads them inside the write that changes them. */
  readonly readRewirePlan: (database: Database, ids: MergedIds) => RewirePlan;
}

/** Merges a row that was created here into the one that the server has under another business id. */
export function resolveIdentityMerge(merge: IdentityMerge): Promise<void> {
  return runSyncMutationRun(merge.database, () => resolveIdentityMergeInRun(merge));
}

async function resolveIdentityMergeInRun(merge: IdentityMerge): Promise<void> {
  const { database, conflict, label } = merge;
  const ids = requireCanonicalBusinessIds(label, conflict);
  const tenantId = tenantIdOf(conflict);
  createLogger(label).info('Merging a duplicate', { ...ids, conflictValue: conflict.conflictValue });
  recordIdentityMergeWidenHints(merge, ids, tenantId);
  const cartMaps = await runSyncMutationWrite(database, () => {
    const rewire = merge.readRewirePlan(database, ids);
    applyDbMutationPlanWithConflictRecording(database, planIdentityMerge(merge, ids, tenantId, rewire));
    return rewire.cartMaps;
  });
  applyRewireCartMaps(cartMaps);
  if (merge.table !== 'product_sku_suppliers') tellUser(database, conflict, tenantId);
}

/** Tells the user that the prices and the opening stock entered here give way to the server's. */
function tellUser(database: Database, { recordId, conflictValue }: IdentityConflict, tenantId: string): void {
  const reason = '其他设备已先建档，资料和期初库存以服务器为准，本机的单据已并入';
  addSyncNotices(database, [{ tenantId, shopId: '', id: recordId, label: conflictValue, reason }]);
}

/** Throws unless the conflict names two business ids that differ. */
function requireCanonicalBusinessIds(
  label: string,
  { localBusinessId, canonicalBusinessId, localRecord, serverRecord }: IdentityConflict,
): MergedIds {
  const local = localBusinessId?.trim() || businessIdOf(localRecord);
  const canonical = canonicalBusinessId?.trim() || businessIdOf(serverRecord);
  if (!local || !canonical || local === canonical) {
    throw new Error(`[${label}] Missing canonical mapping: local=${local} canonical=${canonical}`);
  }
  return { localBusinessId: local, canonicalBusinessId: canonical };
}

type MaybeRecord = IdentityConflict['localRecord'];

function businessIdOf(record: MaybeRecord): string {
  return readSyncRecordField(record, 'business_id', 'businessId');
}

export function productBusinessIdOf(record: MaybeRecord): string {
  return readSyncRecordField(record, 'product_business_id', 'productBusinessId');
}

export function tenantIdOf({ localRecord, serverRecord }: IdentityConflict): string {
  return (
    readSyncRecordField(serverRecord, 'tenant_id', 'tenantId') ||
    readSyncRecordField(localRecord, 'tenant_id', 'tenantId')
  );
}

/** Has the stock of both ids added up anew: it moves from one to the other without a movement that would tell. */
function recordIdentityMergeWidenHints(
  { table, conflict: { localRecord, serverRecord } }: IdentityMerge,
  { localBusinessId, canonicalBusinessId }: MergedIds,
  tenantId: string,
): void {
  if (!tenantId) return;
  const ids = [localBusinessId, canonicalBusinessId];
  if (table === 'products') recordSyncMutationWidenHints({ tenantId, productBusinessIds: ids });
  if (table !== 'product_skus') return;
  const products = [productBusinessIdOf(localRecord), productBusinessIdOf(serverRecord)];
  const areTwo = products.every(Boolean) && products[0] !== products[1];
  recordSyncMutationWidenHints({
    tenantId,
    skuBusinessIds: ids,
    ...(areTwo && { productBusinessIds: products }),
  });
}

function planIdentityMerge(
  { database, table, phase, conflict }: IdentityMerge,
  { localBusinessId }: MergedIds,
  tenantId: string,
  { mutationPlan, reparentedRows }: RewirePlan,
): DbMutationPlan {
  const skuBusinessIds = table === 'product_skus' ? [localBusinessId] : [];
  const givenUp = mergeDbMutationPlans(
    withoutRows(planProductAggregateRollback(database, localBusinessId, table, phase), reparentedRows),
    readLocalProductInitDiscardPlan(database, tenantId, skuBusinessIds),
    mutationPlan,
  );
  const destroyed = new Set(givenUp.destroyRecords);
  const upsert = planProductRestoreUpsert(database, table, conflict.serverRecord, destroyed);
  return mergeDbMutationPlans(givenUp, upsert);
}

function withoutRows(plan: DbMutationPlan, rows: readonly Model[]): DbMutationPlan {
  const kept = new Set(rows);
  return {
    ...plan,
    destroyRecords: plan.destroyRecords.filter((record) => !kept.has(record)),
    syncStatusRestores: plan.syncStatusRestores?.filter(({ record }) => !kept.has(record)),
  };
}
