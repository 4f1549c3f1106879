import type {
  AdminProductRecord,
  MediaReference,
  PreorderProduct,
  QuickProduct,
} from '@marwinto/shared/bridge';
import { catalogPriceOnFile, resolveCatalogDefaultPiecePrice } from '@marwinto/shared/pricing';
import { DEFAULT_SKU_IDENTIFIERS, type SpecMode } from '@marwinto/shared/sku';
import { resolveContinuousUnitInput, resolveProductBaseUnit } from '@marwinto/shared/units';
import { readDefaultUnit } from '../../state/index.ts';

export type PriceMode = 'retail' | 'cost';

export interface CartSku {
  /** The product's own id for a product of the quick catalogue, until a quote names the SKU. */
  readonly skuBusinessId: string;
  readonly colorName: string;
  readonly sizeName: string;
  /** The stock in base units; null when unknown or hidden. */
  readonly stock: number | null;
  /** On a stock count, a digest of the book stock: it tells that the stock has changed, not how much there is. */
  readonly stockMark?: string;
  /** On a stock count, how many earlier ones were voided when its book stock was read. */
  readonly voidedCounts?: number;
  /** Stands where no price has been set: of a base unit in a catalogue, of the unit shown on a bill. */
  readonly defaultPrice: number | null;
  /** The price that the partner paid last, for the unit shown. */
  readonly historyPrice: number | null;
}

/** A product as pickers hand it to a bill. Prices are those of the base unit. */
export interface PickerProduct {
  readonly businessId: string;
  readonly status?: string;
  readonly measureUnit: string | null;
  readonly cover?: MediaReference;
  readonly code: string;
  readonly barcode?: string | null;
  readonly specMode: SpecMode;
  readonly retailPrice: number | null;
  readonly costPrice: number | null;
  readonly isPackPrice: boolean;
  readonly baseUnitName: string;
  readonly packUnitName: string | null;
  readonly packRatio: number | null;
  readonly totalStock: number | null;
  readonly skus: readonly CartSku[];
  /** The one of its SKUs whose tag was scanned. */
  readonly scannedSkuId?: string | undefined;
}

/** A row of the quick catalogue; what it lacks counts as unknown. */
export interface CatalogRow extends Pick<QuickProduct, 'id'> {
  readonly code?: string;
  readonly label: string;
  readonly specMode?: string;
  readonly measureUnit?: string | null;
  readonly baseUnitName?: string | null;
  readonly retailPrice?: number | null;
  readonly costPrice?: number | null;
  readonly packUnitName?: string | null;
  readonly packRatio?: number | null;
  readonly totalStock?: number | null;
}

const { COLOR_NAME, SIZE_NAME } = DEFAULT_SKU_IDENTIFIERS;

export function specNamesOf(sku: {
  readonly colorName?: string | null;
  readonly sizeName?: string | null;
}): Pick<CartSku, 'colorName' | 'sizeName'> {
  return { colorName: sku.colorName || COLOR_NAME, sizeName: sku.sizeName || SIZE_NAME };
}

export function resolveProductDisplayUnit(product: {
  readonly measureUnit?: string | null;
  readonly baseUnitName?: string | null;
}): string {
  const measured = resolveContinuousUnitInput(product.measureUnit);
  return (
    measured?.symbol ??
    resolveProductBaseUnit(product.baseUnitName, { defaultUnit: readDefaultUnit() }).unitName
  );
}

export function packOf(product: {
  readonly packUnitName?: string | null;
  readonly packRatio?: number | null;
}): Pick<PickerProduct, 'packUnitName' | 'packRatio'> {
  const ratio = product.packRatio ?? 0;
  return { packUnitName: product.packUnitName?.trim() || null, packRatio: ratio > 0 ? ratio : null };
}

export function fromAdminProduct(
  product: AdminProductRecord,
  priceMode: PriceMode = 'retail',
): PickerProduct {
  const { images } = product;
  const retailPrice = catalogPriceOnFile(product.retailPrice);
  const costPrice = catalogPriceOnFile(product.costPrice);
  return {
    businessId: product.businessId,
    status: product.status,
    measureUnit: product.measureUnit,
    ...(images[0] && { cover: images[0] }),
    code: product.code,
    barcode: product.barcode,
    specMode: product.specMode,
    retailPrice,
    costPrice,
    isPackPrice: product.isPackPrice,
    baseUnitName: resolveProductDisplayUnit(product),
    ...packOf(product),
    totalStock: product.totalStock,
    skus: product.skus.map((sku) => ({
      skuBusinessId: sku.businessId,
      ...specNamesOf(sku),
      stock: sku.stock,
      defaultPrice: resolveCatalogDefaultPiecePrice({
        priceMode,
        skuRetailPrice: catalogPriceOnFile(sku.retailPrice),
        skuCostPrice: catalogPriceOnFile(sku.costPrice),
        productRetailPrice: retailPrice,
        productCostPrice: costPrice,
      }),
      historyPrice: null,
    })),
  };
}

/** The first quote brings the SKUs of a product with several. */
export function fallbackProductFromCatalogRow(
  row: CatalogRow,
  priceMode: PriceMode = 'retail',
): PickerProduct {
  const retailPrice = catalogPriceOnFile(row.retailPrice);
  const costPrice = catalogPriceOnFile(row.costPrice);
  const totalStock = row.totalStock ?? null;
  const specMode = row.specMode === 'multi' ? 'multi' : 'single';
  const onlySku: CartSku = {
    skuBusinessId: row.id,
    ...specNamesOf({}),
    stock: totalStock,
    defaultPrice: priceMode === 'cost' ? costPrice : retailPrice,
    historyPrice: null,
  };
  return {
    businessId: row.id,
    measureUnit: row.measureUnit ?? null,
    code: row.code || row.label,
    specMode,
    retailPrice,
    costPrice,
    isPackPrice: false,
    baseUnitName: resolveProductDisplayUnit(row),
    ...packOf(row),
    totalStock,
    skus: specMode === 'multi' ? [] : [onlySku],
  };
}

export function fromPreorderProduct(product: PreorderProduct): PickerProduct {
  const { businessId, status, code, specMode, retailPrice, isPackPrice, totalStock } = product;
  return {
    businessId,
    status,
    measureUnit: product.measureUnit ?? null,
    code,
    specMode,
    retailPrice,
    costPrice: null,
    isPackPrice,
    baseUnitName: resolveProductDisplayUnit(product),
    ...packOf(product),
    totalStock,
    skus: product.skus.map((sku) => ({ ...sku, ...specNamesOf(sku), historyPrice: null })),
  };
}
