import type { Database, Model } from '@marwinto/object-store';
import type { SyncRecord } from '@marwinto/shared/sync';
import { type DbMutationPlan, emptyDbMutationPlan, mergeDbMutationPlans } from '../../../sync/index.ts';
import { type MergedIds, serverHeadsOf } from '../identity-merge/index.ts';
import {
  PRODUCT_AGGREGATE_CODE_MERGE_BINDINGS,
  PRODUCT_BUSINESS_ID_REWIRE_TARGETS,
  planProductInitReferenceRewire,
  planRewire,
  type RewireCartMap,
  type RewirePlan,
  type RewireTarget,
  readLocalProductInitDiscardPlan,
  SKU_BUSINESS_ID_REWIRE_TARGETS,
} from '../references/index.ts';
import { type CodeMerge, matchProductChildren } from './children.ts';

/** Leaves out the supplier links of SKUs: they go with the duplicate, or move as its children. */
const isNoChild = ({ table }: RewireTarget) => table !== 'product_sku_suppliers';
const SKU_TARGETS = SKU_BUSINESS_ID_REWIRE_TARGETS.filter(isNoChild);
const PRODUCT_TARGETS = PRODUCT_BUSINESS_ID_REWIRE_TARGETS.filter(isNoChild);

/**
 * Moves the children that only the duplicate has to the server's product, with their opening stock. Those that both
 * have become the server's, whose opening stock counts.
 */
export function readProductCodeMergeRewirePlan(
  database: Database,
  ids: MergedIds,
  serverRecord: SyncRecord,
  tenantId: string,
): RewirePlan {
  const { localBusinessId: fromId, canonicalBusinessId: toId } = ids;
  const skuBusinessIds = new Map<string, string>();
  const merge: CodeMerge = {
    fromProductBusinessId: fromId,
    toProductBusinessId: toId,
    serverHeads: (table) => serverHeadsOf(serverRecord, table),
    skuBusinessIds,
  };
  const plans: DbMutationPlan[] = [];
  const reparentedRows: Model[] = [];
  const cartMaps: RewireCartMap[] = [];
  // The SKUs come first: the links are told apart by them.
  for (const binding of PRODUCT_AGGREGATE_CODE_MERGE_BINDINGS) {
    const { matched, unmatched } = matchProductChildren(database, binding, merge);
    reparentedRows.push(...unmatched);
    plans.push(planReparenting(unmatched, toId, String(serverRecord.id), skuBusinessIds));
    if (binding.table !== 'product_skus') continue;
    for (const { row, canonicalBusinessId } of matched) {
      const skuId = String(row.raw.business_id);
      skuBusinessIds.set(skuId, canonicalBusinessId);
      plans.push(planRewire(database, { targets: SKU_TARGETS, fromId: skuId, toId: canonicalBusinessId }));
      cartMaps.push({ skuBusinessIdMap: new Map([[skuId, canonicalBusinessId]]) });
    }
    plans.push(
      readLocalProductInitDiscardPlan(database, tenantId, [...skuBusinessIds.keys()]),
      planProductInitReferenceRewire(database, {
        tenantId,
        skuBusinessIds: unmatched.map(({ raw }) => String(raw.business_id)),
        fromProductBusinessId: fromId,
        toProductBusinessId: toId,
      }),
    );
  }
  plans.push(planRewire(database, { targets: PRODUCT_TARGETS, fromId, toId }));
  cartMaps.push({ productBusinessIdMap: new Map([[fromId, toId]]) });
  return { mutationPlan: mergeDbMutationPlans(...plans), reparentedRows, cartMaps };
}

function planReparenting(
  rows: readonly Model[],
  productBusinessId: string,
  productId: string,
  skuBusinessIds: ReadonlyMap<string, string>,
): DbMutationPlan {
  const fieldUpdates = rows.map((record) => {
    const skuBusinessId = skuBusinessIds.get(String(record.raw.sku_business_id));
    return {
      record,
      assignments: {
        productBusinessId,
        ...('product_id' in record.raw && { productId }),
        ...(skuBusinessId && { skuBusinessId }),
      },
    };
  });
  return { ...emptyDbMutationPlan(), fieldUpdates };
}
