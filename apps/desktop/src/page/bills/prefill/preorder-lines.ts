import type { DocumentPrefill, PrefillLine, PreorderBody, PreorderDetail } from '@marwinto/shared/bridge';
import {
  buildPreorderLine,
  groupPreorderLines,
  resolvePreorderCatalogProduct,
} from '@marwinto/shared/documents';
import { toPiecePrice } from '@marwinto/shared/units';
import { PRODUCT_STATUS } from '@marwinto/shared/vocabulary';
import { type CartLines, type PickerProduct, shownPriceOf, specNamesOf } from '../lines/index.ts';
import { resolveLineBaseQuantity } from '../totals/index.ts';
import { mapGroupedLinesToCart } from './grouped-lines.ts';
import { keepSoldGoods } from './reopened-deal.ts';

export type PreorderItem = PreorderBody['items'][number];
export type PreorderContent = Pick<PreorderDetail['detail'], 'items' | 'customerId'>;

export function mapOrderPrefillToCartLines(
  prefill: DocumentPrefill,
  catalogProducts: readonly PickerProduct[],
): CartLines {
  const scene = prefill.docKind === 'purchaseOrder' ? 'purchase' : 'sales';
  return mapGroupedLinesToCart(prefill.lines, scene, prefill.partnerId, catalogProducts);
}

/** Throws when the bill would not be what the customer has ordered. What was sold already may be off sale. */
export function mapPreorderDetailToCartLines(
  { items, customerId }: PreorderContent,
  catalogProducts: readonly PickerProduct[],
  isSoldAlready = false,
): CartLines {
  const known = new Map(catalogProducts.map((product) => [product.businessId, product]));
  const products = Array.from(groupPreorderLines(items), ([productId, group]) => {
    const product = resolvePreorderCatalogProduct(group, known.get(productId), (found) => ({
      status: isSoldAlready ? PRODUCT_STATUS.ACTIVE : found.status,
      measureUnit: found.measureUnit,
      skuIds: new Set(found.skus.map((sku) => sku.skuBusinessId)),
    }));
    const [first] = group;
    if (!first?.isPackPrice) return product;
    return {
      ...product,
      packRatio: first.packRatio ?? product.packRatio,
      packUnitName: first.packUnitName ?? product.packUnitName,
    };
  });
  const lines = items.map((item): PrefillLine => ({ ...item, ...specNamesOf(item) }));
  const restored = mapGroupedLinesToCart(lines, 'sales', customerId ?? null, products, true);
  return isSoldAlready ? keepSoldGoods(restored) : restored;
}

export function buildPreorderItems(lines: CartLines): readonly PreorderItem[] {
  return lines.flatMap((line) =>
    line.skus.flatMap((sku) => {
      const quantity = resolveLineBaseQuantity(line, sku.skuBusinessId);
      if (quantity === 0) return [];
      const price = shownPriceOf(line, sku) ?? 0;
      const pack = line.sellByPack ? line.pack : null;
      const realSku = line.registeredSingle ? line.baseSkuBusinessId : undefined;
      const item = buildPreorderLine(
        {
          skuBusinessId: realSku ?? sku.skuBusinessId,
          productBusinessId: line.productId,
          productCode: line.productCode,
          specMode: line.specMode,
          colorName: sku.colorName,
          sizeName: sku.sizeName,
          quantity,
          unitPrice: pack ? toPiecePrice(price, pack.ratio) : price,
          isPackPrice: pack !== null,
          packRatio: pack?.ratio ?? null,
          packUnitName: pack?.unitName ?? null,
        },
        line.measureUnit,
      );
      return [item];
    }),
  );
}

/** Colours and sizes that only this bill knows can't be ordered: no catalogue would find them at the pickup. */
export function findUnregisteredSpec(lines: CartLines): string | null {
  const isUnknown = lines.some(
    (line) =>
      line.specMode === 'multi' &&
      line.skus.some((sku) => line.registration?.[sku.skuBusinessId] && line.qtyBySku[sku.skuBusinessId]),
  );
  return isUnknown ? '多规格商品包含未建档规格，请先新增规格后再结账' : null;
}
