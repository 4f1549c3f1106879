import type {
  AdminProductRecord,
  ProductSaveInput,
  ProductSaveSku,
  ProductSaveSupplier,
} from '@marwinto/shared/bridge';
import { withCommonPrices } from './common-prices.ts';
import {
  createProductEditDraft,
  effectiveSpecMode,
  type ProductFormDraft,
  readNumber,
} from './product-draft.ts';
import { fillOnlyName, isCompleteRow, type SkuDraftRow } from './sku-rows.ts';

/** Everything that the form says. What it leaves out stays as it is stored; null clears it. */
export function buildSaveProductInput(draft: ProductFormDraft): ProductSaveInput {
  const { editingId, measureUnit, hadCategoryId, isDelivered, supplierId, supplierPrice } = draft;
  const isEditing = editingId !== undefined;
  const openingStockOf = (typed: string): number => (isDelivered ? 0 : (readNumber(typed) ?? 0));
  const specMode = effectiveSpecMode(draft);
  const barcode = draft.barcode.trim();
  const categoryId = draft.categoryId.trim();
  const pack = packOf(draft);
  return {
    ...(isEditing && { businessId: editingId }),
    code: draft.code.trim(),
    ...(isEditing ? { barcode: barcode || null } : barcode && { barcode }),
    ...(categoryId ? { categoryId } : isEditing && hadCategoryId && { categoryId: null }),
    ...(!isEditing && measureUnit && { measureUnit }),
    specMode,
    retailPrice: readNumber(draft.retailPrice),
    costPrice: readNumber(draft.costPrice),
    isPackPrice: draft.isPackPrice && pack !== undefined,
    ...(!measureUnit && baseUnitOf(draft)),
    ...(pack ? { packConversion: pack } : draft.hadPackConversion && { packConversion: null }),
    ...(!isEditing && specMode === 'single' && { singleInitStock: openingStockOf(draft.singleInitStock) }),
    ...(specMode === 'multi' && {
      skus: fillOnlyName(draft.skus)
        .filter(isCompleteRow)
        .map((row) => skuOf(row, openingStockOf(row.initialQty))),
    }),
    ...(supplierId && {
      suppliers: [{ supplierId, supplierPrice: readNumber(supplierPrice) ?? 0, isDefault: true }],
    }),
  };
}

function baseUnitOf({ editingId, baseUnitName, baseUnitDirty }: ProductFormDraft) {
  const name = baseUnitName.trim();
  if (editingId === undefined) return name && { baseUnitName: name };
  return baseUnitDirty && { baseUnitName: name || null };
}

/** The pack that the form describes, if it is one. */
export function packOf({ measureUnit, packUnitName, packRatio }: ProductFormDraft) {
  const name = packUnitName.trim();
  const ratio = readNumber(packRatio) ?? 0;
  const isPack = !measureUnit && name !== '' && Number.isFinite(ratio) && ratio > 0;
  return isPack ? { packUnitName: name, packRatio: ratio } : undefined;
}

/** Said where it could be taken for another: prices are those of a piece, also of goods that are sold by the pack. */
export function priceUnitOf(draft: ProductFormDraft, defaultBaseUnit: string): string | undefined {
  return packOf(draft) && `每${draft.baseUnitName.trim() || defaultBaseUnit}`;
}

function skuOf(
  { businessId, colorName, sizeName, ...prices }: SkuDraftRow,
  initialQty: number,
): ProductSaveSku {
  return {
    ...(businessId && { businessId }),
    colorName: colorName.trim(),
    sizeName: sizeName.trim(),
    retailPrice: readNumber(prices.retailPrice),
    costPrice: readNumber(prices.costPrice),
    ...(!businessId && { initialQty }),
  };
}

/**
 * Contains only what the form has changed. A colleague may have changed the rest since it was read, and prices that go
 * along would count as the SKUs' own.
 */
export function buildProductUpdate(product: AdminProductRecord, draft: ProductFormDraft): ProductSaveInput {
  const stored = createProductEditDraft(product);
  const typed = { ...draft, skus: withCommonPrices(draft, stored) };
  const { businessId, specMode, skus = [], suppliers = [], ...fields } = buildSaveProductInput(typed);
  const before = buildSaveProductInput(stored);
  const changed = Object.entries(fields).filter(
    ([name, value]) => !isSame(value, before[name as keyof ProductSaveInput]),
  );
  const changedSkus = skus.flatMap((sku) => changeOfSku(sku, before.skus));
  const changedSuppliers = isSame(suppliers, before.suppliers ?? [])
    ? []
    : suppliers.map((supplier) => changeOfSupplier(supplier, product));
  return {
    ...(businessId && { businessId }),
    specMode,
    ...Object.fromEntries(changed),
    ...(changedSkus.length > 0 && { skus: changedSkus }),
    ...(changedSuppliers.length > 0 && { suppliers: changedSuppliers }),
  };
}

function changeOfSku(sku: ProductSaveSku, before: readonly ProductSaveSku[] = []): ProductSaveSku[] {
  const { businessId, colorName, sizeName, retailPrice, costPrice } = sku;
  const stored = before.find((other) => other.businessId === businessId);
  if (!businessId || !stored) return [sku];
  const prices = {
    ...(retailPrice !== stored.retailPrice && { retailPrice }),
    ...(costPrice !== stored.costPrice && { costPrice }),
  };
  return Object.keys(prices).length > 0 ? [{ businessId, colorName, sizeName, ...prices }] : [];
}

/** Another usual supplier keeps the price that he has, unless it was changed as well. */
function changeOfSupplier(
  supplier: ProductSaveSupplier,
  { suppliers }: AdminProductRecord,
): ProductSaveSupplier {
  const { supplierPrice, ...choice } = supplier;
  const stored = suppliers.find(({ supplierId }) => supplierId === supplier.supplierId);
  return (stored?.supplierPrice ?? 0) === supplierPrice ? choice : supplier;
}

export function isSame(left: unknown, right: unknown): boolean {
  return JSON.stringify(left) === JSON.stringify(right);
}
