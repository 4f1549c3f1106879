import type { ProductFormDraft } from './product-draft.ts';
import { applyDefaultPricesToSkus, PRICE_FIELDS, type PriceField, type SkuDraftRows } from './sku-rows.ts';

/** How many sizes a new price above them doesn't reach: whoever sets it has to know. */
export function countKeptPrices(draft: ProductFormDraft, stored: ProductFormDraft): number {
  const { retailPrice: price, specMode } = draft;
  if (specMode === 'single' || !price || price === stored.retailPrice) return 0;
  const rows = withCommonPrices(draft, stored);
  return rows.filter(({ retailPrice }) => retailPrice && retailPrice !== price).length;
}

/**
 * The sizes with the prices above them. A new one reaches those that cost what the product did, or all of them where they
 * cost the same. A size that is priced by itself stays, and a price that is cleared leaves them theirs.
 */
export function withCommonPrices(draft: ProductFormDraft, stored: ProductFormDraft): SkuDraftRows {
  const before = { ...stored, ...draft.handedPrices };
  const moved = PRICE_FIELDS.filter((field) => draft[field] && draft[field] !== before[field]);
  if (moved.length === 0) return draft.skus;
  const isCommon = (field: PriceField, price: string): boolean =>
    price !== '' && (price === before[field] || stored.skus.every((row) => row[field] === price));
  return draft.skus.map((row) => {
    const going = moved.filter((field) => !row.typedPrices?.[field] && isCommon(field, row[field]));
    return going.length === 0
      ? row
      : { ...row, ...Object.fromEntries(going.map((field) => [field, draft[field]])) };
  });
}

/** Hands the prices above down to all sizes, which follow them from then on. */
export function handDownPrices(
  draft: ProductFormDraft,
): Required<Pick<ProductFormDraft, 'skus' | 'handedPrices'>> {
  const { skus, retailPrice, costPrice, handedPrices } = draft;
  return {
    skus: applyDefaultPricesToSkus(skus, retailPrice, costPrice),
    handedPrices: { ...handedPrices, ...(retailPrice && { retailPrice }), ...(costPrice && { costPrice }) },
  };
}
