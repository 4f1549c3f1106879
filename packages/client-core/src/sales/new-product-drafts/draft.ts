import { canonicalizeProductCodeIdentity } from '@marwinto/shared/naming';
import {
  firstExplicitCatalogPrice,
  type MatrixPricingState,
  matrixPricingToSkuRows,
  resolveActivePrice,
  resolveCreateCostPrice,
  resolveLineUnitPrice,
  unitPriceValue,
} from '@marwinto/shared/pricing';
import type { CatalogMaterializationItem } from '@marwinto/shared/product-identity';
import type { MediaReference } from '@marwinto/shared/server-api';
import {
  buildSkuAllocationKey,
  createSingleSkuState,
  isMatrixSkuState,
  validateProductDraftSpecReadiness,
} from '@marwinto/shared/sku';
import type { LinePackFields, ProductMeasureFields } from '@marwinto/shared/units';
import { ValidationError } from '../../database/index.ts';
import type { OpeningStockInput } from '../../products/index.ts';
import { type CartItem, DEFAULT_SPEC } from '../../sku-materialisation/index.ts';

/** A product that is created together with the sale that first sells it. */
export interface SalesNewProductDraft extends LinePackFields, ProductMeasureFields {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly catalogDraft?: SalesProductCatalogDraft | undefined;
  readonly categoryId?: string | undefined;
  readonly barcode?: string | undefined;
  readonly description?: string | undefined;
  readonly images?: readonly MediaReference[] | undefined;
  readonly baseUnitName?: string | undefined;
  readonly axis1Label?: string | undefined;
  readonly axis2Label?: string | undefined;
}

export interface SalesProductCatalogDraft {
  readonly spuCostPrice: number | null;
  readonly spuRetailPrice: number | null;
  readonly retailManuallyEdited: boolean;
  readonly singleOpeningQuantity: number;
  /** Prices and opening stock by colour and size. */
  readonly pricing: MatrixPricingState | null;
  readonly pricingStash: MatrixPricingState | null;
}

export interface DraftLineItem extends CartItem {
  readonly salesNewProductDraft?: SalesNewProductDraft | undefined;
}

/** The SKUs of the new product, each with its catalogue data. */
export function buildSalesDraftCreationInputs(item: DraftLineItem): CatalogMaterializationItem[] {
  const { salesNewProductDraft: draft } = item;
  if (!draft) return [];
  assertSpecIsReady(item, draft);
  const { catalogDraft } = draft;
  const product = productFieldsOf(draft);
  if (item.specMode !== 'multi') {
    const price = unitPriceValue(resolveLineUnitPrice({ ...item, specMode: 'single' }));
    return [
      {
        ...product,
        specMode: 'single',
        costPrice: resolveCreateCostPrice(catalogDraft?.spuCostPrice),
        retailPrice: firstExplicitCatalogPrice(catalogDraft?.spuRetailPrice, price),
      },
    ];
  }
  const allocations = isMatrixSkuState(item.skuState) ? item.skuState.allocations : {};
  return cellsOf(item, draft).map(({ colorId, sizeId, colorName, sizeName, costPrice, retailPrice }) => ({
    ...product,
    specMode: 'multi',
    colorName,
    sizeName,
    costPrice: resolveCreateCostPrice(costPrice),
    retailPrice: firstExplicitCatalogPrice(
      retailPrice,
      catalogDraft?.spuRetailPrice,
      resolveActivePrice(allocations[buildSkuAllocationKey(colorId, sizeId)]),
    ),
  }));
}

function assertSpecIsReady(item: DraftLineItem, draft: SalesNewProductDraft): void {
  const { specMode = 'single', skuState = createSingleSkuState(), quantity } = item;
  const verdict = validateProductDraftSpecReadiness({
    specMode,
    skuState,
    quantity,
    productBusinessId: item.productBusinessId ?? '',
    productCode: item.productCode ?? '',
    salesDraft: draft,
    ...(draft.measureUnit && { quantityUnit: { measureUnit: draft.measureUnit } }),
  });
  if (verdict.ok) return;
  throw new ValidationError(`销售新品 ${draft.productCode} 的规格状态未完成:${verdict.code}`);
}

function productFieldsOf(draft: SalesNewProductDraft): CatalogMaterializationItem {
  return {
    identifierFields: [{ name: '款号', value: canonicalizeProductCodeIdentity(draft.productCode) }],
    productBusinessId: draft.productBusinessId,
    barcode: draft.barcode,
    description: draft.description,
    images: JSON.stringify(draft.images ?? []),
    categoryId: draft.categoryId,
    baseUnitName: draft.baseUnitName,
    axis1Label: draft.axis1Label,
    axis2Label: draft.axis2Label,
    measureUnit: draft.measureUnit || undefined,
    isPackPrice: draft.isPackPrice ?? false,
    packRatio: draft.packRatio,
    packUnitName: draft.packUnitName,
  };
}

/** The cells of the draft's price table; without one, the cells that are sold. */
function cellsOf({ skuState }: DraftLineItem, { catalogDraft, productCode }: SalesNewProductDraft) {
  if (catalogDraft?.pricing) {
    return matrixPricingToSkuRows(catalogDraft.pricing, canonicalizeProductCodeIdentity(productCode));
  }
  const sold = isMatrixSkuState(skuState) ? Object.values(skuState.allocations) : [];
  return sold.map(({ archiveRetailPrice: retailPrice, ...cell }) => ({
    ...cell,
    retailPrice,
    costPrice: null,
  }));
}

/** The opening stock of the new product, before this sale. */
export function buildSalesDraftOpeningStockInputs({
  specMode,
  salesNewProductDraft: draft,
}: DraftLineItem): OpeningStockInput[] {
  if (!draft?.catalogDraft) return [];
  const { spuCostPrice, spuRetailPrice, singleOpeningQuantity, pricing } = draft.catalogDraft;
  if (specMode !== 'multi') {
    const prices = { costPrice: spuCostPrice, retailPrice: spuRetailPrice };
    return singleOpeningQuantity > 0
      ? [{ ...DEFAULT_SPEC, ...prices, initialQty: singleOpeningQuantity }]
      : [];
  }
  const rows = pricing
    ? matrixPricingToSkuRows(pricing, canonicalizeProductCodeIdentity(draft.productCode))
    : [];
  return rows
    .filter(({ inventory }) => inventory > 0)
    .map(({ colorName, sizeName, costPrice, retailPrice, inventory: initialQty }) => ({
      colorName,
      sizeName,
      costPrice,
      retailPrice,
      initialQty,
    }));
}
