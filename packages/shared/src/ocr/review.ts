import { isSameColorName, stripColorSuffix } from '../naming/colour-name.ts';
import { isSameSize } from '../sku/size-order.ts';
import type { SpecMode } from '../sku/sku-state.ts';
import { isSkipSkuAttributeName } from '../sku/spec-axis-labels.ts';
import { resolveSalesOcrAmounts, type WrittenSalesLine } from './sales-ids.ts';
import { isImplausiblePrice, type OcrProductUnits } from './unit-resolution.ts';
import { resolvePurchaseOcrBaseAmounts } from './units.ts';
import { writeAmount } from './written-number.ts';

/** A line of a photographed document, as the user reviews it. */
export interface ReviewedOcrRow extends WrittenSalesLine {
  readonly productId?: string | null | undefined;
  /** The server's price for `productId`, per base unit. */
  readonly matchedBasePrice?: number | null | undefined;
}

export interface OcrReviewProduct extends Omit<OcrProductUnits, 'productIsPackPrice' | 'usualPrice'> {
  readonly businessId: string;
  readonly isPackPrice?: boolean | null | undefined;
  /** Both are per base unit. */
  readonly costPrice?: number | null | undefined;
  readonly retailPrice?: number | null | undefined;
}

/** What the two inputs of a line show: in the product's base unit, and blank where the user has to decide. */
export interface ReviewedOcrTexts {
  readonly quantity: string;
  readonly price: string;
  /** A decimal point may be lost, or another figure stand in the place of the price. */
  readonly isPriceImplausible: boolean;
}

interface OcrSku {
  readonly businessId: string;
  readonly colorName: string;
  readonly sizeName: string;
}

const BLANK: ReviewedOcrTexts = { quantity: '', price: '', isPriceImplausible: false };

export function reviewOcrAmounts(
  row: ReviewedOcrRow,
  product: OcrReviewProduct | undefined,
  scene: 'purchase' | 'sales' = 'purchase',
): ReviewedOcrTexts {
  if (!product || row.quantity === null || row.quantity <= 0) return BLANK;
  const usualPrice = scene === 'sales' ? product.retailPrice : product.costPrice;
  const units = { ...product, productIsPackPrice: product.isPackPrice, usualPrice };
  const { unitConversionStatus, quantity, unitPrice } =
    scene === 'sales'
      ? resolveSalesOcrAmounts(row, units)
      : resolvePurchaseOcrBaseAmounts({
          rawQuantity: row.quantity,
          rawUnit: row.unit,
          rawUnitPrice: row.price,
          rawPriceUnit: row.priceUnit,
          product: units,
        });
  if (unitConversionStatus === 'incompatible') return BLANK;
  const isMatchedProduct = scene === 'sales' && row.price === null && row.productId === product.businessId;
  const price = isMatchedProduct ? row.matchedBasePrice : unitPrice;
  return {
    quantity: writeAmount(quantity),
    price: writeAmount(price),
    isPriceImplausible: isImplausiblePrice(unitPrice ?? 0, usualPrice ?? 0),
  };
}

interface OcrSkuProduct {
  readonly specMode: SpecMode;
  readonly skus: readonly OcrSku[];
}

/** The SKU that a colour and a size mean; empty when none fits them, or several. */
export function matchOcrSku(
  product: OcrSkuProduct | undefined,
  color: string | null | undefined,
  size: string | null | undefined,
): string {
  const fitting =
    product?.specMode === 'single' ? product.skus : skusOf(product, color, size, isSameColorName);
  const [sku, ...others] = fitting;
  return sku && others.length === 0 ? sku.businessId : '';
}

/** Those that may be meant where no colour has quite the name on the paper: 红 for 大红. */
export function proposeOcrSkus(
  product: OcrSkuProduct | undefined,
  color: string | null | undefined,
  size: string | null | undefined,
): readonly string[] {
  const isNear = (wanted: string, name: string): boolean => {
    const [a, b] = [wanted, name].map(stripColorSuffix) as [string, string];
    return a !== '' && b !== '' && (a.includes(b) || b.includes(a));
  };
  return skusOf(product, color, size, isNear).map(({ businessId }) => businessId);
}

function skusOf(
  product: OcrSkuProduct | undefined,
  color: string | null | undefined,
  size: string | null | undefined,
  isColor: (wanted: string, name: string) => boolean,
): readonly OcrSku[] {
  const [wantedColor, wantedSize] = [nameOrBlank(color), nameOrBlank(size)];
  const fitting = (product?.skus ?? []).filter(
    ({ colorName, sizeName }) =>
      (wantedColor === '' || isColor(wantedColor, colorName)) &&
      (wantedSize === '' || isSameSize(wantedSize, sizeName)),
  );
  // Who keeps both XXL and 2XL has his reasons.
  const literal = fitting.filter(({ sizeName }) => isSameText(wantedSize, sizeName));
  return literal.length > 0 ? literal : fitting;
}

function isSameText(a: string, b: string): boolean {
  return a.trim().toLowerCase() === b.trim().toLowerCase();
}

function nameOrBlank(name: string | null | undefined): string {
  return isSkipSkuAttributeName(name) ? '' : (name?.trim() ?? '');
}
