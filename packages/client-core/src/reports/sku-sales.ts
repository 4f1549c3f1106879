/*
 * Adds up the sold lines of a period into one aggregate per kind of goods. The lines come first,
 * since their ids decide which SKUs and products are looked up; each line is then merged into a
 * shared map, where the shared helper keeps the net sums and this code keeps what went out and
 * what came back apart.
 */
import type { Database } from '@marwinto/object-store';
import { addQuantities } from '@marwinto/shared/money';
import { upsertVirtualSkuAggregate, type VirtualSkuAggregate } from '@marwinto/shared/sku';
import type { ContinuousUnitId } from '@marwinto/shared/units';
import type { DocumentScope } from './document-sums.ts';
import { loadProductFacts } from './product-descriptions.ts';
import { loadSkuDescriptors } from './sku-descriptors.ts';
import { readSoldLines } from './sold-lines.ts';

/** The sales of one SKU; of a single-spec product, of one colour and size that were registered for it. */
export interface SalesSkuAggregate extends VirtualSkuAggregate {
  outQuantity: number;
  returnQuantity: number;
  /** Set on goods sold by weight, length or area. */
  measureUnit?: ContinuousUnitId;
}

export function collectSalesSkuAggregates(
  database: Database,
  scope: DocumentScope,
): ReadonlyMap<string, SalesSkuAggregate> {
  const { tenantId } = scope;
  const lines = readSoldLines(database, scope, 'sku');
  const skus = loadSkuDescriptors(
    database,
    tenantId,
    lines.map(({ skuBusinessId }) => skuBusinessId),
  );
  const products = loadProductFacts(
    database,
    tenantId,
    lines.map(({ productBusinessId }) => productBusinessId),
  );
  const aggregates = new Map<string, SalesSkuAggregate>();
  for (const { isReturn, quantity, cost, netAmount, measureUnit, ...goods } of lines) {
    // Returns carry a positive quantity and cost but an already negative amount, so just the first
    // two are negated: 2 pieces back at cost 10 and amount -30 go in as -2, -10 and -30. The SKU
    // code falls back to the line's own when the SKU is deleted or has none.
    const aggregate = upsertVirtualSkuAggregate(
      aggregates,
      {
        ...goods,
        specMode: products.get(goods.productBusinessId)?.specMode ?? null,
        sku: skus.get(goods.skuBusinessId)?.sku || goods.sku,
        quantity: isReturn ? -quantity : quantity,
        salesAmount: netAmount,
        costAmount: isReturn ? -cost : cost,
      },
      (seed): SalesSkuAggregate => ({ ...seed, outQuantity: 0, returnQuantity: 0 }),
    );
    const side = isReturn ? 'returnQuantity' : 'outQuantity';
    // Rows for discounts and old costs have quantity 0; they change the money but neither counter.
    if (quantity !== 0) aggregate[side] = addQuantities(aggregate[side], quantity);
    if (measureUnit) aggregate.measureUnit = measureUnit;
  }
  return aggregates;
}
