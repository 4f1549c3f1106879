import type { Database } from '@marwinto/object-store';
import type { IdentityConflict } from '@marwinto/shared/sync';
import { type ConflictPhase, mergeDbMutationPlans } from '../../../sync/index.ts';
import {
  EMPTY_REWIRE_PLAN,
  PRODUCT_BUSINESS_ID_REWIRE_TARGETS,
  planRewire,
  type RewireCartMap,
  type RewirePlan,
  SKU_BUSINESS_ID_REWIRE_TARGETS,
} from '../references/index.ts';
import { type MergedIds, productBusinessIdOf, resolveIdentityMerge } from './identity-merge.ts';

/** Merges the SKUs that two devices have created for one colour and size of a product. */
export function resolveSkuIdentityMerge(
  database: Database,
  conflict: IdentityConflict,
  phase: ConflictPhase = 'push',
): Promise<void> {
  return resolveIdentityMerge({
    database,
    conflict,
    phase,
    label: 'SkuIdentityMerge',
    table: 'product_skus',
    readRewirePlan: (store, ids) => readSkuRewirePlan(store, conflict, ids),
  });
}

function readSkuRewirePlan(
  database: Database,
  { localRecord, serverRecord }: IdentityConflict,
  { localBusinessId, canonicalBusinessId }: MergedIds,
): RewirePlan {
  const [fromProduct, toProduct] = [productBusinessIdOf(localRecord), productBusinessIdOf(serverRecord)];
  const changesProduct = fromProduct !== '' && toProduct !== '' && fromProduct !== toProduct;
  const cartMaps: RewireCartMap[] = [{ skuBusinessIdMap: new Map([[localBusinessId, canonicalBusinessId]]) }];
  if (changesProduct) cartMaps.push({ productBusinessIdMap: new Map([[fromProduct, toProduct]]) });
  return {
    ...EMPTY_REWIRE_PLAN,
    mutationPlan: mergeDbMutationPlans(
      planRewire(database, {
        targets: SKU_BUSINESS_ID_REWIRE_TARGETS,
        fromId: localBusinessId,
        toId: canonicalBusinessId,
      }),
      planRewire(database, {
        targets: changesProduct ? PRODUCT_BUSINESS_ID_REWIRE_TARGETS : [],
        fromId: fromProduct,
        toId: toProduct,
      }),
    ),
    cartMaps,
  };
}

/** Merges the links that two devices have created to one supplier of a SKU: nothing names them, so the server's stays. */
export function resolveSkuSupplierIdentityMerge(
  database: Database,
  conflict: IdentityConflict,
  phase: ConflictPhase = 'push',
): Promise<void> {
  return resolveIdentityMerge({
    database,
    conflict,
    phase,
    label: 'SkuSupplierIdentityMerge',
    table: 'product_sku_suppliers',
    readRewirePlan: () => EMPTY_REWIRE_PLAN,
  });
}
