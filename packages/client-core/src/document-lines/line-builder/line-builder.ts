import type { Database } from '@marwinto/object-store';
import type { LineAllocation } from '@marwinto/shared/bridge';
import { calculateSubmitCartLineAmount } from '@marwinto/shared/checks';
import { CatalogUnavailableError } from '@marwinto/shared/documents';
import { addQuantities, hasQuantityPrecision } from '@marwinto/shared/money';
import {
  type CartLinePricing,
  deriveLineUnitPrice,
  isWritableUnitPrice,
  type PackDetailFields,
} from '@marwinto/shared/pricing';
import {
  createSingleSkuState,
  type LineCustomFields,
  type SkuState,
  type SpecMode,
  withSkuQuantityModeLocked,
} from '@marwinto/shared/sku';
import { isValidPackRatio, isValidProductQuantity, toBaseQty, toPiecePrice } from '@marwinto/shared/units';
import {
  findLatestByBusinessId,
  findLatestByBusinessIdIncludingDeleted,
  Product,
  ValidationError,
} from '../../database/index.ts';
import {
  fetchProductPackContext,
  type ProductPackContext,
  resolveStoredProductIdentity,
} from '../../reads/index.ts';
import { DEFAULT_SPEC, fetchNamedSkus, type NamedSku } from '../../sku-materialisation/index.ts';
import { buildCells, type LineCell, matrixOf } from './cells.ts';

/** A line as the desk's forms send it: with `sellByPack` the quantity counts packs and the price is per pack. */
export interface DesktopLineInput {
  readonly productBusinessId: string;
  /** The quantity of a line without allocations. */
  readonly quantity: number;
  readonly unitPrice: number;
  readonly sellByPack?: boolean | undefined;
  readonly allocations?: readonly LineAllocation[] | undefined;
}

export interface DesktopLineOptions {
  /** The message that refuses goods by weight, length or area where the document can't take them. */
  readonly measureError: string;
  /** Refuses all goods by weight, length or area. */
  readonly refuseMeasured?: boolean | undefined;
  /** Goods of one SKU may note a colour and a size. */
  readonly allowSingleRegistration?: boolean | undefined;
  readonly allowZeroQuantity?: boolean | undefined;
  readonly allowNegativeQuantity?: boolean | undefined;
  readonly omitPrice?: boolean | undefined;
}

/** A piece of a line that stands on one SKU. */
export interface FlatLineItem extends PackDetailFields {
  readonly productBusinessId: string;
  readonly productCode: string;
  /** A temporary id when the SKU doesn't exist yet. */
  readonly skuBusinessId: string;
  readonly sku: string;
  readonly colorName: string;
  readonly sizeName: string;
  readonly quantity: number;
  readonly unitPrice: number;
  readonly measureUnit?: string | undefined;
  readonly isUnregisteredMultiSpec?: true;
}

/** A line as documents take it: in base units and per base unit. */
export interface PricedProductLine extends PackDetailFields {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly specMode: SpecMode;
  /** The SKU of goods that have only one. */
  readonly skuBusinessId?: string | undefined;
  readonly skuState: SkuState;
  /** Leads from the SKU of an allocation to its cell of the matrix. */
  readonly allocationKeys: ReadonlyMap<string, string>;
  readonly quantity: number;
  readonly unitPrice: number;
  readonly linePricing: CartLinePricing;
  readonly customFields?: LineCustomFields | undefined;
  readonly measureUnit?: string | undefined;
  /** The total that the checks before storing compute for the line. */
  readonly expectedTotal: number;
  readonly flatItems: readonly FlatLineItem[];
}

/** The data of a line that doesn't depend on colours and sizes. */
interface LineGoods {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly specMode: SpecMode;
  readonly measureUnit: string | undefined;
  readonly pack: PackDetailFields;
  readonly skus: readonly NamedSku[];
  readonly options: DesktopLineOptions;
}

/** Finds the goods of a line in the catalogue, and counts and prices it in their base unit. */
export async function resolvePricedProductLine(
  database: Database,
  tenantId: string,
  line: DesktopLineInput,
  options: DesktopLineOptions,
): Promise<PricedProductLine> {
  const { productBusinessId, allocations } = line;
  const product = findLatestByBusinessId(database, Product, tenantId, productBusinessId);
  if (!product) {
    const deleted = findLatestByBusinessIdIncludingDeleted(database, Product, tenantId, productBusinessId);
    const productCode = deleted && resolveStoredProductIdentity(deleted).code;
    throw new CatalogUnavailableError({ kind: 'product', productCode, productBusinessId });
  }

  const productCode = resolveStoredProductIdentity(product).code;
  const context = fetchProductPackContext(database, tenantId, productBusinessId);
  const specMode = product.spec_mode === 'multi' ? 'multi' : 'single';
  if (
    context.measureUnit &&
    (options.refuseMeasured || specMode === 'multi' || allocations || line.sellByPack)
  ) {
    throw new ValidationError(options.measureError);
  }
  const goods: LineGoods = {
    productBusinessId,
    productCode,
    specMode,
    measureUnit: context.measureUnit ?? undefined,
    pack: packFieldsOf(context, line.sellByPack === true, productCode),
    skus: fetchNamedSkus(database, tenantId, [productBusinessId]),
    options,
  };
  if (allocations) return resolveMatrixLine(database, tenantId, goods, allocations);
  if (specMode === 'multi') throw new ValidationError(`「${productCode}」：请至少填写一个规格数量`);
  return resolveSingleLine(goods, line);
}

/** Goods sold by the piece are stored without the pack, even when the product has one. */
function packFieldsOf(
  { packRatio, packUnitName }: ProductPackContext,
  sellByPack: boolean,
  productCode: string,
): PackDetailFields {
  if (!sellByPack) return { isPackPrice: false, packRatio: null, packUnitName: null };
  if (!isValidPackRatio(packRatio))
    throw new ValidationError(`「${productCode}」的包装单位已变更，请重新选择商品`);
  return { isPackPrice: true, packRatio, packUnitName };
}

function resolveSingleLine(goods: LineGoods, line: DesktopLineInput): PricedProductLine {
  const { productCode, skus, pack, options } = goods;
  const [named] = skus;
  if (!named) throw new ValidationError(`「${productCode}」没有可用的规格，请先在商品档案中核对`);
  const { quantity, unitPrice } = countInBaseUnits(goods, line);
  const { sku } = named;
  const skuState = createSingleSkuState(sku.business_id);
  return {
    ...commonFields(goods),
    skuBusinessId: sku.business_id,
    skuState,
    allocationKeys: new Map(),
    quantity,
    unitPrice,
    linePricing: options.omitPrice ? {} : { entered: unitPrice },
    expectedTotal: calculateSubmitCartLineAmount({ quantity, unitPrice, skuState }, 'retail'),
    flatItems: [
      {
        ...itemFields(goods),
        ...pack,
        skuBusinessId: sku.business_id,
        sku: sku.sku,
        ...DEFAULT_SPEC,
        quantity,
        unitPrice,
      },
    ],
  };
}

function resolveMatrixLine(
  database: Database,
  tenantId: string,
  goods: LineGoods,
  allocations: readonly LineAllocation[],
): PricedProductLine {
  const { productCode, specMode, skus, pack, options } = goods;
  const isSingle = specMode === 'single';
  if (isSingle && !options.allowSingleRegistration) {
    throw new ValidationError(`「${productCode}」没有多个规格，请重新选择商品`);
  }
  const counted = allocations.map((allocation) => ({
    ...allocation,
    ...countInBaseUnits(goods, allocation),
  }));
  const cells = buildCells(database, tenantId, { productCode, isSingle, skus }, counted);
  if (cells.length === 0) throw new ValidationError(`「${productCode}」：请至少填写一个规格数量`);

  const skuState = matrixOf(cells, options.omitPrice === true);
  const quantity = addQuantities(...cells.map((cell) => cell.quantity));
  const unitPrice = options.omitPrice ? 0 : deriveLineUnitPrice({ skuState, specMode });
  return {
    ...commonFields(goods),
    skuBusinessId: isSingle ? cells[0]?.skuBusinessId : undefined,
    skuState,
    allocationKeys: new Map(cells.map((cell) => [cell.skuBusinessId, cell.key])),
    quantity,
    unitPrice,
    linePricing: {},
    // Says that the colours and sizes of goods with one SKU are meant.
    customFields: isSingle ? withSkuQuantityModeLocked(undefined) : undefined,
    expectedTotal: options.omitPrice
      ? 0
      : calculateSubmitCartLineAmount({ quantity, unitPrice, skuState }, 'retail'),
    flatItems: cells.map((cell) => ({ ...itemFields(goods), ...pack, ...flatCell(cell) })),
  };
}

function flatCell({ skuBusinessId, sku, colorName, sizeName, quantity, unitPrice, isNew }: LineCell) {
  const item = { skuBusinessId, sku, colorName, sizeName, quantity, unitPrice };
  return isNew ? { ...item, isUnregisteredMultiSpec: true as const } : item;
}

function itemFields({ productBusinessId, productCode, measureUnit }: LineGoods) {
  return { productBusinessId, productCode, ...(measureUnit && { measureUnit }) };
}

function commonFields(goods: LineGoods) {
  return { ...itemFields(goods), specMode: goods.specMode, ...goods.pack };
}

function countInBaseUnits(
  { productCode, pack, measureUnit, options }: LineGoods,
  entered: { readonly quantity: number; readonly unitPrice: number },
) {
  const quantity = toBaseQty(entered.quantity, pack.packRatio);
  if (
    measureUnit &&
    !isValidProductQuantity(quantity, { measureUnit }, { signed: options.allowNegativeQuantity })
  ) {
    throw new ValidationError(options.measureError);
  }
  const isAllowed =
    quantity > 0 ||
    (quantity === 0 && options.allowZeroQuantity) ||
    (quantity < 0 && options.allowNegativeQuantity);
  if (!hasQuantityPrecision(quantity) || !isAllowed)
    throw new ValidationError(`「${productCode}」：请核对数量`);
  if (options.omitPrice) return { quantity, unitPrice: toPiecePrice(0, null) };

  const unitPrice = toPiecePrice(entered.unitPrice, pack.packRatio);
  if (!isWritableUnitPrice(unitPrice)) throw new ValidationError(`「${productCode}」：请核对单价`);
  return { quantity, unitPrice };
}
