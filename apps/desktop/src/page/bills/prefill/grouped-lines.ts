import type { PrefillLine } from '@marwinto/shared/bridge';
import { addQuantities, mulDivDecimal, roundUnitPrice } from '@marwinto/shared/money';
import { buildVirtualSkuKey, hasRegisteredSkuAttributes } from '@marwinto/shared/sku';
import {
  displayUnitPrice,
  isContinuousMeasure,
  measureFromLineSnapshot,
  packQuantityFromBase,
  resolveProductBaseUnit,
} from '@marwinto/shared/units';
import {
  type BillScene,
  type CartLine,
  type CartLines,
  type CartSku,
  createCartLine,
  type PickerProduct,
  specNamesOf,
} from '../lines/index.ts';

/** Lines of an earlier document, in base units and piece prices, as a bill that can be edited. */
export function mapGroupedLinesToCart(
  lines: readonly PrefillLine[],
  scene: BillScene,
  quotedCustomerId: string | null,
  catalogProducts: readonly PickerProduct[],
  preservePackPricePrecision = false,
): CartLines {
  const products = new Map(catalogProducts.map((product) => [product.businessId, product]));
  const groups = Map.groupBy(
    lines.filter(({ quantity }) => quantity > 0),
    (line) => line.productBusinessId,
  );
  return Array.from(groups, ([productId, group]) => {
    const product = products.get(productId) ?? fallbackProductFromPrefillGroup(productId, group);
    const line = fillLine(createCartLine(product, scene, 0), group, preservePackPricePrecision);
    return { ...line, quotedCustomerId };
  });
}

export function fallbackProductFromPrefillGroup(
  productId: string,
  groupLines: readonly PrefillLine[],
): PickerProduct {
  const [first] = groupLines;
  const firstPrice = first ? roundUnitPrice(first.unitPrice) : null;
  const hasSpecs = first !== undefined && hasRegisteredSkuAttributes(first);
  const packed = groupLines.find((line) => line.packUnitName && (line.packRatio ?? 0) > 0);
  const measure = first && measureFromLineSnapshot(first);
  const firstOfSku = new Map(groupLines.toReversed().map((line) => [line.skuBusinessId, line]));
  const skuIds = new Set(groupLines.map((line) => line.skuBusinessId));
  // Several lines of one SKU: it was sold in colours and sizes that only the documents know.
  const isOneSku = skuIds.size === 1 && groupLines.length > 1;
  return {
    businessId: productId,
    measureUnit: measure && isContinuousMeasure(measure) ? measure.unit.id : null,
    code: first?.productCode ?? '',
    specMode: !isOneSku && (groupLines.length > 1 || hasSpecs) ? 'multi' : 'single',
    retailPrice: firstPrice,
    costPrice: firstPrice,
    isPackPrice: groupLines.some((line) => line.isPackPrice),
    baseUnitName: resolveProductBaseUnit(first?.baseUnitName).unitName,
    packUnitName: packed?.packUnitName ?? null,
    packRatio: packed?.packRatio ?? null,
    totalStock: null,
    skus: [...skuIds].flatMap((skuBusinessId) => {
      const line = firstOfSku.get(skuBusinessId);
      return line ? [skuOf(line)] : [];
    }),
  };
}

/** A row of a line while the document's lines are put into it. */
interface FilledRow {
  readonly sku: CartSku;
  readonly quantity: number;
  readonly price: number | null;
  readonly isFilled: boolean;
  readonly isRegistered: boolean;
}

function fillLine(line: CartLine, group: readonly PrefillLine[], keepsPrecision: boolean): CartLine {
  const ratio = line.pack?.ratio ?? 0;
  const byPack =
    ratio > 1 &&
    group.every(
      ({ isPackPrice, quantity }) => isPackPrice && packQuantityFromBase(quantity, ratio) !== undefined,
    );
  const priceOf = ({ unitPrice }: PrefillLine): number => {
    if (!byPack) return roundUnitPrice(unitPrice);
    return keepsPrecision ? mulDivDecimal(unitPrice, ratio, 1, 8) : displayUnitPrice(unitPrice, ratio);
  };

  const rows = new Map<string, FilledRow>(
    line.skus.map((sku) => [
      sku.skuBusinessId,
      {
        sku,
        quantity: 0,
        price: line.priceBySku[sku.skuBusinessId] ?? null,
        isFilled: false,
        isRegistered: false,
      },
    ]),
  );
  const [onlySku] = line.skus;
  for (const source of group) {
    const target = targetOf(line, source, rows);
    const known = rows.get(target.sku.skuBusinessId) ?? target;
    const quantity = byPack ? (packQuantityFromBase(source.quantity, ratio) ?? 0) : source.quantity;
    rows.set(target.sku.skuBusinessId, {
      ...known,
      quantity: addQuantities(known.quantity, quantity),
      price: priceOf(source),
      isFilled: true,
    });
  }

  const isRegistered = [...rows.values()].some((row) => row.isRegistered);
  // The one real SKU stays among registered rows only while something was sold without a colour or size.
  const shown = [...rows.values()].filter((row) => !isRegistered || row.isFilled);
  const registered = shown.filter((row) => row.isRegistered);
  return {
    ...line,
    skus: shown.map(({ sku }) => sku),
    qtyBySku: Object.fromEntries(shown.map(({ sku, quantity }) => [sku.skuBusinessId, quantity])),
    priceBySku: Object.fromEntries(
      shown.flatMap(({ sku, price }) => (price === null ? [] : [[sku.skuBusinessId, price]])),
    ),
    priceEditedBySku: Object.fromEntries(
      shown.filter((row) => row.isFilled).map(({ sku }) => [sku.skuBusinessId, true as const]),
    ),
    ...(isRegistered && {
      registeredSingle: true,
      baseSkuBusinessId: onlySku?.skuBusinessId ?? line.productId,
      registration: Object.fromEntries(
        registered.map(({ sku }) => [
          sku.skuBusinessId,
          { colorName: sku.colorName, sizeName: sku.sizeName },
        ]),
      ),
    }),
    sellByPack: byPack,
    packEdited: true,
    quoteLoaded: true,
    quoteStatus: 'loaded',
    expanded: line.specMode === 'multi',
  };
}

/** The row that a document line belongs to, or a new one for it. */
function targetOf(line: CartLine, source: PrefillLine, rows: ReadonlyMap<string, FilledRow>): FilledRow {
  const [onlySku] = line.skus;
  const isSingle = line.specMode === 'single' && onlySku !== undefined;
  const isOwnSpec = isSingle && line.scene === 'sales' && hasRegisteredSkuAttributes(source);
  const added = (sku: CartSku, isRegistered: boolean): FilledRow => ({
    sku,
    quantity: 0,
    price: null,
    isFilled: false,
    isRegistered,
  });
  if (isOwnSpec) {
    const spec = specNamesOf(source);
    const id = buildVirtualSkuKey({ ...spec, skuBusinessId: onlySku.skuBusinessId, specMode: 'single' });
    return rows.get(id) ?? added({ ...onlySku, ...spec, skuBusinessId: id }, true);
  }
  const known = rows.get(isSingle ? onlySku.skuBusinessId : source.skuBusinessId);
  return known ?? added(skuOf(source), false);
}

function skuOf(line: PrefillLine): CartSku {
  return {
    skuBusinessId: line.skuBusinessId,
    ...specNamesOf(line),
    stock: null,
    defaultPrice: roundUnitPrice(line.unitPrice),
    historyPrice: null,
  };
}
