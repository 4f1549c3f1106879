import { type Database, eq, type Model } from '@marwinto/object-store';
import { type DbMutationPlan, emptyDbMutationPlan, mergeDbMutationPlans } from '../../../sync/index.ts';
import type { RewireCartMap } from './cart.ts';
import type { RewireTarget } from './registry.ts';

/** The changes of a merge beside the replacement of the duplicate itself. */
export interface RewirePlan {
  readonly mutationPlan: DbMutationPlan;
  /** Children of the duplicate that go on under the other product, and must not be destroyed with it. */
  readonly reparentedRows: readonly Model[];
  readonly cartMaps: readonly RewireCartMap[];
}

export const EMPTY_REWIRE_PLAN: RewirePlan = {
  mutationPlan: emptyDbMutationPlan(),
  reparentedRows: [],
  cartMaps: [],
};

interface Rewire {
  readonly targets: readonly RewireTarget[];
  readonly fromId: string;
  readonly toId: string;
}

/**
 * Makes the rows that name one id name the other. Rows that the server has stay as they are: it would not take the
 * change, and the two sides would differ for good.
 */
export function planRewire(database: Database, { targets, fromId, toId }: Rewire): DbMutationPlan {
  if (!fromId || !toId || fromId === toId) return emptyDbMutationPlan();
  return mergeDbMutationPlans(
    ...targets.map((target) => {
      const assignments = { [target.fkColumn]: toId };
      const updates = fetchRowsForTarget(database, target, fromId).map((record) => ({ record, assignments }));
      return {
        ...emptyDbMutationPlan(),
        [target.isDerived ? 'invisibleFieldUpdates' : 'fieldUpdates']: updates,
      };
    }),
  );
}

/** The rows that name the id. Opening stock is decided together with its SKU. Few rows wait, however many name the id. */
function fetchRowsForTarget(
  database: Database,
  { table, fkColumn, isDerived }: RewireTarget,
  fromId: string,
): Model[] {
  const collection = database.collectionNamed(table);
  if (isDerived) return collection.query(eq(fkColumn, fromId)).models();
  return (['created', 'updated'] as const)
    .flatMap((status) => collection.sql.readByStatus(database.storage, status))
    .filter((row) => row[fkColumn] === fromId && row.reference_type !== 'product_init')
    .map((row) => collection.modelOf(row));
}
