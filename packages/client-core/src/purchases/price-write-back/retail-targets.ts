import { calculateRetailPrice, type MaybePrice } from '@marwinto/shared/pricing';
import type { PurchasePricingConfig } from '@marwinto/shared/server-api';
import { buildSkuAllocationKey, buildVisibleSkuBreakdown, isMatrixSkuState } from '@marwinto/shared/sku';
import type { MaterializedItem } from '../../sku-materialisation/index.ts';
import { resolveDraftArchiveCellRetailPrice } from '../new-product-drafts/index.ts';
import type { PurchaseLine } from '../purchase-line.ts';

/** A line on one SKU with the retail price that the purchase shows for it: 0 when it shows none. */
export type WritebackLine = Pick<
  MaterializedItem,
  'productBusinessId' | 'skuBusinessId' | 'unitPrice' | 'isNewProduct'
> & { readonly targetRetailPrice: number };

/** A purchase prices new goods, and those that have no price yet. */
export function shouldRecalculatePurchaseRetailPrice(
  { isNewProduct }: { readonly isNewProduct?: boolean | undefined },
  currentRetailPrice: MaybePrice,
): boolean {
  return isNewProduct === true || !currentRetailPrice;
}

/** The retail price that a line shows for one colour and size: 0 when it shows none. */
export function resolvePurchaseMaterializedLineRetailPrice({
  cartItem,
  colorName,
  sizeName,
}: {
  readonly cartItem: PurchaseLine;
  readonly colorName: string;
  readonly sizeName: string;
}): number {
  if (cartItem.isNewProductDraft === true) {
    return resolveDraftArchiveCellRetailPrice(cartItem, colorName, sizeName);
  }
  const { skuState } = cartItem;
  if (!isMatrixSkuState(skuState)) return 0;
  const [key] = buildVisibleSkuBreakdown(skuState)
    .filter((color) => color.colorName === colorName)
    .flatMap(({ colorId, sizes }) =>
      sizes
        .filter((size) => size.sizeName === sizeName)
        .map(({ sizeId }) => buildSkuAllocationKey(colorId, sizeId)),
    );
  return (key && skuState.allocations[key]?.archiveRetailPrice) || 0;
}

export function stampPurchaseWritebackLineRetailTargets(
  purchaseLines: readonly PurchaseLine[],
  materialized: readonly MaterializedItem[],
): WritebackLine[] {
  return materialized.map((line) => {
    const cartItem = purchaseLines.find(({ id, productBusinessId }) =>
      line.id === undefined ? productBusinessId === line.productBusinessId : id === line.id,
    );
    const { colorName, sizeName } = line;
    const targetRetailPrice = cartItem
      ? resolvePurchaseMaterializedLineRetailPrice({ cartItem, colorName, sizeName })
      : 0;
    return { ...line, targetRetailPrice };
  });
}

/** The price that the user entered, or one that follows from the cost by the shop's rule. */
export function resolveLineRetailWritebackTarget(
  { targetRetailPrice, unitPrice }: WritebackLine,
  { markupRatePercent, tailDigit }: PurchasePricingConfig,
): number {
  return targetRetailPrice || calculateRetailPrice(unitPrice, markupRatePercent, tailDigit);
}
