import type { Database } from '@marwinto/object-store';
import { addQuantities } from '@marwinto/shared/money';
import { ReportDataError } from '@marwinto/shared/reports';
import { upsertVirtualSkuAggregate, type VirtualSkuAggregate } from '@marwinto/shared/sku';
import { type ContinuousUnitId, resolveContinuousLineUnit } from '@marwinto/shared/units';
import type { DocumentScope } from './document-sums.ts';
import { loadProductFacts } from './product-descriptions.ts';
import { loadSkuDescriptors } from './sku-descriptors.ts';
import { readSoldLines } from './sold-lines.ts';

/** What was sold of one SKU; of a single-spec product, of one colour and size that were registered for it. */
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
  const lines = readSoldLines(database, scope);
  if (lines.some(({ skuBusinessId }) => !skuBusinessId))
    throw new ReportDataError('Missing report SKU identity');
  const skus = loadSkuDescriptors(
    database,
    tenantId,
    lines.map(({ skuBusinessId }) => skuBusinessId),
  );
  const productIdOf = (line: (typeof lines)[number]) =>
    line.productBusinessId || (skus.get(line.skuBusinessId)?.productBusinessId ?? '');
  const products = loadProductFacts(database, tenantId, lines.map(productIdOf));

  const aggregates = new Map<string, SalesSkuAggregate>();
  for (const line of lines) {
    const { isReturn, quantity, cost, netAmount, skuBusinessId, productCode, colorName, sizeName } = line;
    const productBusinessId = productIdOf(line);
    const aggregate = upsertVirtualSkuAggregate(
      aggregates,
      {
        ...{ skuBusinessId, productBusinessId, productCode, colorName, sizeName },
        specMode: products.get(productBusinessId)?.specMode ?? null,
        sku: skus.get(skuBusinessId)?.sku || line.sku,
        quantity: isReturn ? -quantity : quantity,
        salesAmount: netAmount,
        costAmount: isReturn ? -cost : cost,
      },
      (seed): SalesSkuAggregate => ({ ...seed, outQuantity: 0, returnQuantity: 0 }),
    );
    const side = isReturn ? 'returnQuantity' : 'outQuantity';
    aggregate[side] = addQuantities(aggregate[side], quantity);
    const unit = resolveContinuousLineUnit(line);
    if (unit) aggregate.measureUnit = unit.id;
  }
  return aggregates;
}
