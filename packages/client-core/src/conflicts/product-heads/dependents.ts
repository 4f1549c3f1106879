import { type Database, eq, oneOf } from '@marwinto/object-store';
import { StockAlert } from '../../database/index.ts';
import {
  type DbMutationPlan,
  emptyDbMutationPlan,
  ensureTableChanges,
  type PulledChanges,
  pushDeleted,
} from '../../sync/index.ts';
import type { ProductTable } from './election.ts';

/** The columns that name a head by the id of its row, which may change. */
const ROW_ID_DEPENDENTS: Partial<Record<ProductTable, { readonly table: string; readonly column: string }>> =
  {
    products: { table: 'product_skus', column: 'product_id' },
    product_skus: { table: 'stock_alerts', column: 'sku_id' },
  };

/** Lets the dependent rows name the new ids. Nothing is pushed: the server's rows name its own ids already. */
export function planDependentRewires(
  database: Database,
  headTable: ProductTable,
  idReplacements: ReadonlyMap<string, string>,
): DbMutationPlan {
  const dependent = ROW_ID_DEPENDENTS[headTable];
  if (!dependent || idReplacements.size === 0) return emptyDbMutationPlan();
  const { table, column } = dependent;
  const invisibleFieldUpdates = database
    .collectionNamed(table)
    .query(oneOf(column, [...idReplacements.keys()]))
    .models()
    .map((record) => ({
      record,
      assignments: { [column]: idReplacements.get(String(record.raw[column])) },
    }));
  return { ...emptyDbMutationPlan(), invisibleFieldUpdates };
}

/** Removes the stock alerts of goods that are gone. Alerts that the server has go with the pull. */
export function planOrphanStockAlertCleanup(
  database: Database,
  changes: PulledChanges,
  skuIds: readonly string[],
): DbMutationPlan {
  if (skuIds.length === 0) return emptyDbMutationPlan();
  const alerts = database
    .collection(StockAlert)
    .query(oneOf('sku_id', skuIds), eq('is_deleted', false))
    .models();
  const isSynced = ({ raw }: StockAlert) => raw._status === 'synced';
  const known = alerts.filter(isSynced).map(({ id }) => id);
  if (known.length > 0) pushDeleted(ensureTableChanges(changes, 'stock_alerts'), known);
  return { ...emptyDbMutationPlan(), destroyRecords: alerts.filter((alert) => !isSynced(alert)) };
}
