import type { LedgerLineItem } from '@marwinto/shared/ledger';
import type { PreciseUnitCost } from '../cost/index.ts';
import { buildLedgerLineItem } from '../sales/index.ts';
import type { MaterializedItem } from '../sku-materialisation/index.ts';
import type { FindSoldLine, SoldLineRow } from './linked-return.ts';

type CostsBySku = ReadonlyMap<string, PreciseUnitCost>;

/** Goods come back at the cost at which they left, as far as that is known. */
export function buildLocalExchangeReturnLedgerItems(
  items: readonly MaterializedItem[],
  costs: CostsBySku,
  findSoldLine: FindSoldLine,
): LedgerLineItem[] {
  return items.map((item) => {
    const soldLine = findSoldLine(item);
    return {
      // The precise cost is that of the current stock, not of these goods.
      ...buildLedgerLineItem(item, costs.get(item.skuBusinessId)),
      preciseCost: undefined,
      originalDetailId: soldLine?.id,
      originalLineCost: soldLine && originalLineCostOf(soldLine),
    };
  });
}

function originalLineCostOf({ total_cost: totalCost, quantity: baseQty }: SoldLineRow) {
  return totalCost !== null && baseQty > 0 ? { totalCost: Math.abs(totalCost), baseQty } : undefined;
}

export function buildLocalExchangeOutLedgerItems(
  items: readonly MaterializedItem[],
  costs: CostsBySku,
): LedgerLineItem[] {
  return items.map((item) => buildLedgerLineItem(item, costs.get(item.skuBusinessId)));
}
