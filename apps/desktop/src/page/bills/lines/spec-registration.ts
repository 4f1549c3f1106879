import type { SpecRegistration } from '@marwinto/shared/bridge';
import { buildVirtualSkuKey } from '@marwinto/shared/sku';
import {
  type CartLine,
  isMatrixCartLine,
  numbersBySku,
  packRatioInUse,
  shownPrice,
  shownPriceOf,
} from './cart-line.ts';
import type { CartSku } from './picker-product.ts';

/**
 * Adds rows for colours and sizes that the catalogue doesn't have. The first ones on a product of one SKU take that
 * SKU's place: its quantity goes to the first new row, its price to all of them.
 */
export function registerCartLineSpecs(
  line: CartLine,
  colors: readonly string[],
  sizes: readonly string[],
  createId: () => string,
): CartLine {
  if (line.measureUnit) throw new Error('连续计量商品不支持登记颜色尺码');
  const isSingle = line.specMode === 'single';
  if (isSingle && line.scene !== 'sales') throw new Error('这个场景不支持单规格商品登记颜色尺码');

  const replaced = isMatrixCartLine(line) ? undefined : line.skus[0];
  const kept = replaced ? [] : line.skus;
  const wanted = newSpecs(kept, colors, sizes);
  if (wanted.length === 0) return line;

  const baseSkuId = line.baseSkuBusinessId ?? line.skus[0]?.skuBusinessId ?? line.productId;
  const basePrice = line.productDefaultPiecePrice;
  const defaultPrice =
    (replaced && shownPriceOf(line, replaced)) ?? shownPrice(basePrice, packRatioInUse(line));
  const stock = isSingle ? (line.skus[0]?.stock ?? 0) : 0;
  const added = wanted.map(
    (spec): CartSku => ({
      ...spec,
      skuBusinessId: isSingle
        ? buildVirtualSkuKey({ ...spec, skuBusinessId: baseSkuId, specMode: 'single' })
        : createId(),
      stock,
      defaultPrice,
      historyPrice: null,
    }),
  );
  const carried = replaced ? (line.qtyBySku[replaced.skuBusinessId] ?? 0) : 0;
  const base = replaced ? { ...line, priceEditedBySku: {}, catalogDefaultPriceBySku: {} } : line;
  const wasTyped = replaced !== undefined && line.priceEditedBySku?.[replaced.skuBusinessId] === true;

  return {
    ...base,
    skus: [...kept, ...added],
    qtyBySku: {
      ...(replaced ? {} : line.qtyBySku),
      ...numbersBySku(added, (sku) => (sku === added[0] ? carried : 0)),
    },
    priceBySku: { ...(replaced ? {} : line.priceBySku), ...numbersBySku(added, () => defaultPrice) },
    ...(wasTyped && {
      priceEditedBySku: Object.fromEntries(added.map((sku) => [sku.skuBusinessId, true as const])),
    }),
    catalogDefaultPriceBySku: {
      ...base.catalogDefaultPriceBySku,
      ...Object.fromEntries(added.map((sku) => [sku.skuBusinessId, basePrice])),
    },
    registration: {
      ...line.registration,
      ...Object.fromEntries(added.map(({ skuBusinessId, ...sku }) => [skuBusinessId, registrationOf(sku)])),
    },
    expanded: true,
    ...(isSingle && { registeredSingle: true, baseSkuBusinessId: baseSkuId }),
  };
}

function registrationOf({ colorName, sizeName }: SpecRegistration): SpecRegistration {
  return { colorName, sizeName };
}

function newSpecs(
  skus: readonly CartSku[],
  colors: readonly string[],
  sizes: readonly string[],
): readonly SpecRegistration[] {
  const isKnown = (spec: SpecRegistration): boolean =>
    skus.some(({ colorName, sizeName }) => colorName === spec.colorName && sizeName === spec.sizeName);
  return [...new Set(colors)].flatMap((colorName) =>
    [...new Set(sizes)].map((sizeName) => ({ colorName, sizeName })).filter((spec) => !isKnown(spec)),
  );
}
