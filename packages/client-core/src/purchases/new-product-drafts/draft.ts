import {
  isWritableUnitPrice,
  type MatrixPricingSkuRow,
  matrixPricingToSkuRows,
  resolveCreateCostPrice,
} from '@marwinto/shared/pricing';
import type { ProductCreationItem } from '@marwinto/shared/product-identity';
import { createSingleSkuState, validateProductDraftSpecReadiness } from '@marwinto/shared/sku';
import { normalizeProductQuantity } from '@marwinto/shared/units';
import { ValidationError } from '../../database/index.ts';
import type { PurchaseLine, PurchaseNewProductDraft } from '../purchase-line.ts';

type DraftRow = Pick<MatrixPricingSkuRow, 'colorName' | 'sizeName' | 'costPrice'> & {
  readonly retailPrice: number;
};

export type DraftInspection =
  | {
      readonly ok: true;
      readonly draft: PurchaseNewProductDraft;
      /** The SKUs of a product with colours and sizes. */
      readonly rows: readonly DraftRow[];
      readonly maxRetailPrice: number;
    }
  | {
      readonly ok: false;
      readonly code: 'not_draft' | 'missing_draft' | 'matrix_missing' | 'matrix_empty' | 'retail_required';
      readonly message: string;
    };

const refuse = (code: Extract<DraftInspection, { ok: false }>['code'], message: string) =>
  ({ ok: false, code, message }) as const;

/** Whether a line's draft is complete enough to become a product. Without a retail price it costs 0. */
export function inspectPurchaseDraftSubmission(line: PurchaseLine): DraftInspection {
  const { purchaseNewProductDraft: source } = line;
  if (line.isNewProductDraft !== true) {
    return refuse('not_draft', 'readPurchaseDraftFromCart: expected new product draft cart item');
  }
  if (!source) {
    return refuse('missing_draft', 'readPurchaseDraftFromCart: missing purchaseNewProductDraft blob');
  }
  const draft = { ...source, isPackPrice: line.isPackPrice ?? source.isPackPrice ?? false };
  if (draft.specMode === 'multi' && !draft.pricing) {
    return refuse('matrix_missing', 'multi draft missing pricing blob');
  }
  const isMulti = draft.specMode === 'multi';
  const rows = draft.pricing && isMulti ? rowsOf(draft.pricing, draft.productCode) : [];
  if (isMulti && rows.length === 0) return refuse('matrix_empty', 'multi draft has no SKU rows');
  const prices = isMulti ? rows.map(({ retailPrice }) => retailPrice) : [draft.spuRetailPrice ?? 0];
  if (!prices.every(isWritableUnitPrice)) return refuse('retail_required', '请输入有效零售价');
  return { ok: true, draft, rows, maxRetailPrice: Math.max(...prices) };
}

function rowsOf(
  pricing: NonNullable<PurchaseNewProductDraft['pricing']>,
  productCode: string,
): readonly DraftRow[] {
  return matrixPricingToSkuRows(pricing, productCode).map((row) => ({
    ...row,
    retailPrice: row.retailPrice ?? 0,
  }));
}

function requireDraft(line: PurchaseLine) {
  const inspection = inspectPurchaseDraftSubmission(line);
  if (!inspection.ok) throw new ValidationError(inspection.message);
  return inspection;
}

/** The retail price of a new product in one colour and size. */
export function resolveDraftArchiveCellRetailPrice(
  line: PurchaseLine,
  colorName: string,
  sizeName: string,
): number {
  const { draft, rows, maxRetailPrice } = requireDraft(line);
  if (draft.specMode === 'single') return maxRetailPrice;
  const cell = rows.find((row) => row.colorName === colorName && row.sizeName === sizeName);
  if (cell) return cell.retailPrice;
  throw new Error(`resolveDraftArchiveCellRetailPrice: missing cell ${colorName}/${sizeName}`);
}

export type ProductCreationInput = ProductCreationItem & { readonly quantity: number };

/** The SKUs of the new product, as the catalogue creates them. */
export function buildNewProductDraftCreationInputs(line: PurchaseLine): ProductCreationInput[] {
  const { draft, rows, maxRetailPrice } = requireDraft(line);
  assertSpecIsReady(line, draft);
  const product = productFieldsOf(line, draft);
  if (draft.specMode === 'single') {
    return [
      {
        ...product,
        specMode: 'single',
        quantity: normalizeProductQuantity(draft.lineQuantity ?? 0, draft, 'floor'),
        unitPrice: resolveCreateCostPrice(draft.spuCostPrice),
        retailPrice: maxRetailPrice,
      },
    ];
  }
  const quantity = Math.max(1, normalizeProductQuantity(line.quantity, undefined, 'round'));
  return rows.map(({ colorName, sizeName, costPrice, retailPrice }) => ({
    ...product,
    specMode: 'multi',
    colorName,
    sizeName,
    quantity,
    unitPrice: resolveCreateCostPrice(costPrice),
    retailPrice,
  }));
}

function assertSpecIsReady(line: PurchaseLine, draft: PurchaseNewProductDraft): void {
  const { specMode, pricing, measureUnit, productBusinessId, productCode } = draft;
  const verdict = validateProductDraftSpecReadiness({
    specMode,
    skuState:
      specMode === 'multi' && pricing
        ? pricing.matrix
        : createSingleSkuState(line.skuBusinessId ?? undefined),
    quantity: line.quantity,
    productBusinessId,
    productCode,
    ...(measureUnit && { quantityUnit: { measureUnit } }),
  });
  if (!verdict.ok) throw new ValidationError(`进货新品 ${productCode} 的规格状态未完成:${verdict.code}`);
}

function productFieldsOf(line: PurchaseLine, draft: PurchaseNewProductDraft) {
  const { barcode = null, description = null, images = [], categoryId, ...names } = draft.meta ?? {};
  return {
    ...names,
    identifierFields: line.identifierFields,
    productBusinessId: draft.productBusinessId,
    barcode,
    description,
    ...(images.length > 0 && { images: JSON.stringify(images) }),
    categoryId,
    ...(draft.measureUnit && { measureUnit: draft.measureUnit }),
    isPackPrice: draft.productIsPackPrice ?? draft.isPackPrice ?? false,
    packRatio: draft.packRatio ?? null,
    packUnitName: draft.packUnitName ?? null,
  };
}
