import type { Database, Model, ModelClass } from '@marwinto/object-store';
import { storeRows } from '../../database/schema/testing/memory-database.ts';
import { SHOP, TENANT } from '../../database/testing/shop.ts';

/** Stores rows past all checks, as if they had always been there: current ones of `SHOP`, unless they say otherwise. */
export function storeCurrentRows<M extends Model>(
  database: Database,
  model: ModelClass<M>,
  ...rows: Partial<M['raw']>[]
): Promise<M[]> {
  const common = { tenant_id: TENANT, shop_id: SHOP, is_latest: true, created_at: Date.now() };
  return storeRows(
    database,
    model,
    rows.map((row) => ({ ...common, ...row })),
  );
}
