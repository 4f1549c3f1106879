import { type Database, eq, type Model, notEq, oneOf } from '@marwinto/object-store';
import { StockMovement } from '../../../database/index.ts';
import { type DbMutationPlan, emptyDbMutationPlan } from '../../../sync/index.ts';

/** The opening stock of SKUs that the server doesn't know. */
function fetchUnsyncedProductInitMovements(
  database: Database,
  tenantId: string,
  skuBusinessIds: readonly string[],
): StockMovement[] {
  if (!tenantId || skuBusinessIds.length === 0) return [];
  return database
    .collection(StockMovement)
    .query(
      oneOf('sku_business_id', skuBusinessIds),
      eq('tenant_id', tenantId),
      eq('reference_type', 'product_init'),
      notEq('_status', 'synced'),
    )
    .models();
}

/** Removes the opening stock of SKUs that another device has counted first, or that are given up. */
export function readLocalProductInitDiscardPlan(
  database: Database,
  tenantId: string,
  skuBusinessIds: readonly string[],
): DbMutationPlan {
  const destroyRecords: Model[] = fetchUnsyncedProductInitMovements(database, tenantId, skuBusinessIds);
  return { ...emptyDbMutationPlan(), destroyRecords };
}

/** SKUs that go on under another product take their opening stock along. */
export function planProductInitReferenceRewire(
  database: Database,
  rewire: {
    readonly tenantId: string;
    readonly skuBusinessIds: readonly string[];
    readonly fromProductBusinessId: string;
    readonly toProductBusinessId: string;
  },
): DbMutationPlan {
  const { tenantId, skuBusinessIds, fromProductBusinessId, toProductBusinessId } = rewire;
  const fieldUpdates = fetchUnsyncedProductInitMovements(database, tenantId, skuBusinessIds)
    .filter(({ raw }) => raw.reference_no === fromProductBusinessId)
    .map((record) => ({ record, assignments: { referenceNo: toProductBusinessId } }));
  return { ...emptyDbMutationPlan(), fieldUpdates };
}
