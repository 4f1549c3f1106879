/*
 * Works out the price per piece that a finished line carries, from the prices on its cells, in the
 * catalogue and on the line itself. The two resolvers may return a price that is still missing.
 * The last function turns that result into a plain number, or into an error that names the goods.
 */
import { sceneMaterialization } from '@marwinto/shared/documents';
import {
  buildMatrixAllocationPriceContextFromSkus,
  firstPriced,
  isPriced,
  resolveLineUnitPrice,
  resolveMaterializedUnitPriceForEntry,
  resolvePriceKindForCartScene,
  type UnitPrice,
  unitPriceFrom,
} from '@marwinto/shared/pricing';
import { isMatrixSkuState } from '@marwinto/shared/sku';
import { ValidationError } from '../database/index.ts';
import { type CartItem, type MaterializationScene, productLabelOf } from './cart-item.ts';

export interface SpecNames {
  readonly colorName: string;
  readonly sizeName: string;
}

/** The piece price of one cell: its own, the catalogue's, or the line's. */
export function resolveMaterializedLineUnitPrice(
  { skuState, skus, unitPrice }: CartItem,
  spec: SpecNames,
  scene: MaterializationScene,
): UnitPrice {
  const linePrice = unitPriceFrom(unitPrice);
  if (!isMatrixSkuState(skuState)) return linePrice;
  const kind = resolvePriceKindForCartScene(scene);
  const allocationPriceContext = buildMatrixAllocationPriceContextFromSkus({ skuState, kind, skus });
  // The line price only fills the gap: with 80 on the line, a cell entered at 75 costs 75, and a
  // cell without a price from any source costs 80.
  return firstPriced(
    resolveMaterializedUnitPriceForEntry({ skuState, ...spec, allocationPriceContext }),
    linePrice,
  );
}

/** The piece price of a line that stands on one SKU. */
export function resolveCartItemSubmitUnitPrice(
  item: CartItem,
  spec: SpecNames,
  scene: MaterializationScene,
): UnitPrice {
  const { skuState, specMode = 'single', linePricing, unitPrice } = item;
  if (isMatrixSkuState(skuState)) return resolveMaterializedLineUnitPrice(item, spec, scene);
  // For a line without matrix the order is turned round: its own unitPrice wins, and linePricing
  // is used only when that is missing.
  return firstPriced(unitPriceFrom(unitPrice), resolveLineUnitPrice({ skuState, specMode, linePricing }));
}

/** Throws when the price is missing. Only counts and transfers may do without one. */
export function requirePricedMaterializedUnitPrice(
  item: CartItem,
  price: UnitPrice,
  { colorName, sizeName }: SpecNames,
  scene: MaterializationScene,
): number {
  if (isPriced(price)) return price.value;
  // An unpriced cell becomes 0 in a transfer, while the same cell in a sale reaches the error
  // below.
  if (!sceneMaterialization[scene].requiresPricedSubmitLines) return 0;
  throw new ValidationError(`「${productLabelOf(item)} ${colorName}/${sizeName}」：请填写单价`);
}
