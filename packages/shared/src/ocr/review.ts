import { isSameColorName, stripColorSuffix } from '../naming/colour-name.ts';
import { isSameSize } from '../sku/size-order.ts';
import type { SpecMode } from '../sku/sku-state.ts';
import { isSkipSkuAttributeName } from '../sku/spec-axis-labels.ts';
import { matchPurchaseOcrSizeMatrixHeader } from './identity.ts';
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
  /** This price and the retail price are per base unit. */
  readonly costPrice?: number | null | undefined;
  readonly retailPrice?: number | null | undefined;
}

/** The texts in the two inputs of a line: in the product's base unit, and blank when the user has to decide. */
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
    isPriceImplausible: isImplausiblePrice(unitPrice ?? 0, usualPrice ?? 0, quantity),
  };
}

interface OcrSkuProduct {
  readonly code?: string | undefined;
  readonly specMode: SpecMode;
  readonly skus: readonly OcrSku[];
}

/** A name as the paper has it; null or blank where it says nothing. */
type WrittenName = string | null | undefined;

/** Han characters, or letters and digits: 308#黑 and 6621黑M have two and three. */
const WORDS = /\p{Script=Han}+|[A-Z\d]+/giu;
/** Suppliers number their colours: 01黑色, 黑色(01). */
const COLOR_NUMBER = /^\d+[\s#.-]*(?=\p{Script=Han})|(?<=\p{Script=Han})\s*[(（#]?\d+[)）#]?$/gu;

/** The SKU that a colour and a size mean, be they written in the name of the goods; empty when none fits, or several. */
export function matchOcrSku(
  product: OcrSkuProduct | undefined,
  color: WrittenName,
  size: WrittenName,
  name = '',
): string {
  const fitting = product?.specMode === 'single' ? product.skus : skusOf(product, color, size, isSameColor);
  const known: readonly string[] = product?.code?.match(WORDS) ?? [];
  const words = (name.match(WORDS) ?? []).filter((word) => !known.includes(word));
  const inColor = prefer(fitting, ({ colorName }) => words.some((word) => isSameColor(word, colorName)));
  const named = prefer(inColor, ({ sizeName }) => words.some((word) => isSameSize(word, sizeName)));
  const [sku, ...others] = named;
  return sku && others.length === 0 ? sku.businessId : '';
}

/** The SKUs that may be meant when no colour has exactly the name on the paper: 大红 for 红. */
export function proposeOcrSkus(
  product: OcrSkuProduct | undefined,
  color: WrittenName,
  size: WrittenName,
): readonly string[] {
  const isNear = (wanted: string, name: string): boolean => {
    const [a, b] = [wanted, name].map(stripColorSuffix) as [string, string];
    return a !== '' && b !== '' && (a.includes(b) || b.includes(a));
  };
  return skusOf(product, color, size, isNear).map(({ businessId }) => businessId);
}

function skusOf(
  product: OcrSkuProduct | undefined,
  color: WrittenName,
  size: WrittenName,
  isColor: (wanted: string, name: string) => boolean,
): readonly OcrSku[] {
  const [wantedColor, writtenSize] = [nameOrBlank(color), nameOrBlank(size)];
  const wantedSize = matchPurchaseOcrSizeMatrixHeader(writtenSize) ?? writtenSize;
  const fitting = (product?.skus ?? []).filter(
    ({ colorName, sizeName }) =>
      (wantedColor === '' || isColor(wantedColor, colorName)) &&
      (wantedSize === '' || [writtenSize, wantedSize].some((name) => isSameSize(name, sizeName))),
  );
  // A product with both XXL and 2XL treats them as different sizes, so the exact name comes first.
  const inColor = prefer(fitting, ({ colorName }) => isSameText(wantedColor, colorName));
  return prefer(inColor, ({ sizeName }) => isSameText(writtenSize, sizeName));
}

function prefer(skus: readonly OcrSku[], fits: (sku: OcrSku) => boolean): readonly OcrSku[] {
  const fitting = skus.filter(fits);
  return fitting.length > 0 ? fitting : skus;
}

function isSameColor(a: string, b: string): boolean {
  const plain = (name: string): string => name.replace(COLOR_NUMBER, '');
  return isSameColorName(a, b) || isSameColorName(plain(a), plain(b));
}

function isSameText(a: string, b: string): boolean {
  return a.trim().toLowerCase() === b.trim().toLowerCase();
}

function nameOrBlank(name: WrittenName): string {
  return isSkipSkuAttributeName(name) ? '' : (name?.trim() ?? '');
}
