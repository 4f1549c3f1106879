import { resolveSkuWriteCostBaseline } from '@marwinto/shared/cost';
import type { LedgerLineItem } from '@marwinto/shared/ledger';
import { buildPackDetailFieldsForProduct } from '@marwinto/shared/pricing';
import type { PreciseUnitCost } from '../cost/index.ts';
import { buildDocumentLineSnapshotCore } from '../documents/index.ts';
import type { MaterializedItem } from '../sku-materialisation/index.ts';

/** A line as the ledger takes it, at the cost of the stock or else at that of the catalogue. */
export function buildLedgerLineItem(
  item: MaterializedItem,
  cost: PreciseUnitCost | undefined,
): LedgerLineItem {
  const { pieceCost, precise } = resolveSkuWriteCostBaseline({
    movingAvg: cost,
    fallbackCostPrice: item.costPrice,
  });
  return {
    ...buildDocumentLineSnapshotCore(item),
    productBusinessId: item.productBusinessId,
    quantity: item.quantity,
    unitPrice: item.unitPrice,
    costPrice: pieceCost,
    preciseCost: precise,
    measureUnit: item.measureUnit,
    ...buildPackDetailFieldsForProduct({ ...item, measureUnit: item.measureUnit ?? null }),
  };
}
