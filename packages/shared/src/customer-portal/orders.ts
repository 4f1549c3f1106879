import { amountsEqual, lineAmount, safeAdd } from '../money/amount.ts';
import {
  assertDecimalSumFits,
  assertFitsDecimalBounds,
  DecimalBoundsError,
} from '../money/decimal-bounds.ts';
import { addQuantities } from '../money/quantity.ts';
import type { OptionalText } from '../naming/product-code.ts';
import {
  type DetailBillingDisplay,
  type DetailBillingInput,
  resolveDetailBillingDisplay,
} from '../pricing/pack-display.ts';
import type { MaybePrice } from '../pricing/unit-price.ts';
import { isSkipSkuAttributeName } from '../sku/spec-axis-labels.ts';
import { isValidProductQuantity } from '../units/measure-goods.ts';
import { continuousUnitSymbol, resolveContinuousLineUnit } from '../units/measure-units.ts';
import { DEFAULT_PACK_UNIT, isValidPackRatio } from '../units/pack.ts';
import { PRODUCT_STATUS } from '../vocabulary/codes.ts';

const DEFAULT_SPEC_LABEL = '默认规格';
/** Occurs in no id, so that no two fingerprints are equal by chance. */
const FIELD_SEPARATOR = '\0';

export const CUSTOMER_ORDER_ERROR_CODES = {
  SUBMISSION_REJECTED: 'CUSTOMER_ORDER_SUBMISSION_REJECTED',
} as const;

/** Piece prices in yuan, the quantity in base units. */
export interface CustomerPriceSources {
  readonly retailPrice: number;
  /** The price that the customer last paid for the SKU. */
  readonly skuLatestPiece?: MaybePrice;
  /** The price that the customer last paid for any SKU of the product. */
  readonly productLatestPiece?: MaybePrice;
}

export interface CatalogPriceRow {
  readonly skuBusinessId: string;
  readonly productBusinessId: string;
  readonly unitPrice: number;
}

export interface CustomerHistoryPrices {
  readonly skuLatestPieceByBusinessId: ReadonlyMap<string, MaybePrice>;
  readonly productLatestPieceByBusinessId: ReadonlyMap<string, MaybePrice>;
}

export interface SubmittedLine {
  readonly catalogRetailPrice: MaybePrice;
  readonly baseQuantity: number;
  /** Id of a continuous unit; absent for goods counted in pieces. */
  readonly measureUnit?: OptionalText;
  readonly packRatio?: number | null | undefined;
  readonly packUnitName?: OptionalText;
  readonly clientIsPackPrice?: boolean | null | undefined;
  readonly catalogIsPackPrice: boolean;
}

export interface SubmittedLinePricing {
  readonly unitPrice: number;
  readonly amount: number;
  readonly isPackPrice: boolean;
  readonly packRatio: number | null;
  readonly packUnitName: string | null;
}

export interface PricedOrderLine extends SubmittedLinePricing {
  readonly productBusinessId: string;
  readonly skuBusinessId?: OptionalText;
  readonly quantity: number;
}

export interface CustomerOrderRequestSummary {
  /** Products, not lines. */
  readonly itemCount: number;
  readonly totalQuantity: number;
  readonly totalAmount: number;
}

/** A customer's order without its prices, to tell whether a repeated request asks for the same. */
export interface CustomerOrderIntent {
  readonly remark?: OptionalText;
  readonly items: readonly {
    readonly skuBusinessId: string;
    readonly quantity: number | string;
    readonly isPackPrice?: boolean | null | undefined;
    readonly measureUnit?: OptionalText;
  }[];
}

export function buildWechatMiniOrderSpecLabel(line: {
  readonly colorName?: OptionalText;
  readonly sizeName?: OptionalText;
}): string {
  const names = [line.colorName, line.sizeName].map((name) => name?.trim() ?? '');
  return (
    names.filter((name) => name !== '' && !isSkipSkuAttributeName(name)).join(' / ') || DEFAULT_SPEC_LABEL
  );
}

export function formatWechatMiniBillingLineTexts(
  line: DetailBillingInput,
): Omit<DetailBillingDisplay, 'amountText'> {
  const { amountText: _, ...texts } = resolveDetailBillingDisplay(line);
  return texts;
}

/** A last price of 0 is a price. */
export function overlayCustomerHistoryPriceOntoCatalog(sources: CustomerPriceSources): number {
  return sources.skuLatestPiece ?? sources.productLatestPiece ?? sources.retailPrice;
}

export function overlayCatalogSkuRowsWithCustomerHistoryPrices<Row extends CatalogPriceRow>(
  rows: readonly Row[],
  { skuLatestPieceByBusinessId, productLatestPieceByBusinessId }: CustomerHistoryPrices,
): (Omit<Row, 'unitPrice'> & Pick<CatalogPriceRow, 'unitPrice'>)[] {
  return rows.map((row) => ({
    ...row,
    unitPrice: overlayCustomerHistoryPriceOntoCatalog({
      retailPrice: row.unitPrice,
      skuLatestPiece: skuLatestPieceByBusinessId.get(row.skuBusinessId),
      productLatestPiece: productLatestPieceByBusinessId.get(row.productBusinessId),
    }),
  }));
}

/** The price stays per base unit where the customer orders, and sees, packs. */
export function resolveWechatMiniSubmitLinePricing(line: SubmittedLine): SubmittedLinePricing {
  const { measureUnit, packRatio, packUnitName, baseQuantity } = line;
  const unitPrice = line.catalogRetailPrice ?? Number.NaN;
  const amount = lineAmount(unitPrice, baseQuantity);
  assertFitsDecimalBounds(unitPrice, 19, 8, 'unitPrice');
  assertFitsDecimalBounds(amount, 15, 2, 'amount');

  if (measureUnit) {
    const symbol = continuousUnitSymbol(measureUnit);
    return { unitPrice, amount, isPackPrice: false, packRatio: null, packUnitName: symbol };
  }
  if ((line.clientIsPackPrice ?? line.catalogIsPackPrice) && isValidPackRatio(packRatio)) {
    return {
      unitPrice,
      amount,
      isPackPrice: true,
      packRatio,
      packUnitName: packUnitName ?? DEFAULT_PACK_UNIT,
    };
  }
  return { unitPrice, amount, isPackPrice: false, packRatio: null, packUnitName: null };
}

export function buildCustomerOrderRequestSummary(
  lines: readonly Pick<PricedOrderLine, 'productBusinessId' | 'quantity' | 'amount'>[],
): CustomerOrderRequestSummary {
  const totalQuantity = addQuantities(...lines.map(({ quantity }) => quantity));
  assertFitsDecimalBounds(totalQuantity, 15, 4, 'totalQuantity');
  const amounts = lines.map(({ amount }) => amount);
  assertDecimalSumFits(amounts, 15, 2, 'totalAmount');
  return {
    itemCount: new Set(lines.map(({ productBusinessId }) => productBusinessId)).size,
    totalQuantity,
    totalAmount: safeAdd(...amounts),
  };
}

/** Throws a `DecimalBoundsError` for the first line or total that can't be stored as it stands. */
export function validateWechatMiniPricedOrder(lines: readonly PricedOrderLine[]): void {
  for (const line of lines) {
    const { quantity, unitPrice, amount } = line;
    const measureUnit = resolveContinuousLineUnit(line)?.id;
    if (quantity <= 0 || !isValidProductQuantity(quantity, { measureUnit })) {
      throw new DecimalBoundsError('商品数量与计量单位不符', 'quantity');
    }
    assertFitsDecimalBounds(quantity, 15, 4, 'quantity');
    assertFitsDecimalBounds(unitPrice, 19, 8, 'unitPrice');
    assertFitsDecimalBounds(amount, 15, 2, 'amount');
    const expected = lineAmount(unitPrice, quantity);
    if (!amountsEqual(amount, expected)) {
      throw new DecimalBoundsError(`amount must equal lineAmount (expected ${expected}, got ${amount})`);
    }
  }
  buildCustomerOrderRequestSummary(lines);
}

type FingerprintedLine = Readonly<Record<'quantity' | 'unitPrice' | 'amount', number | string>> & {
  readonly skuBusinessId?: OptionalText;
};

export function isSameWechatMiniPricedOrderLines(
  left: readonly FingerprintedLine[],
  right: readonly FingerprintedLine[],
): boolean {
  const fingerprint = ({ skuBusinessId, quantity, unitPrice, amount }: FingerprintedLine) =>
    [skuBusinessId ?? '', Number(quantity), Number(unitPrice), Number(amount)].join(FIELD_SEPARATOR);
  return haveSameTexts(left.map(fingerprint), right.map(fingerprint));
}

export function isSameWechatMiniOrderIntent(
  existing: CustomerOrderIntent,
  body: CustomerOrderIntent,
): boolean {
  const fingerprint = ({
    skuBusinessId,
    quantity,
    isPackPrice,
    measureUnit,
  }: CustomerOrderIntent['items'][number]) =>
    [skuBusinessId, Number(quantity), isPackPrice ?? '', measureUnit ?? ''].join(FIELD_SEPARATOR);
  return (
    (existing.remark ?? undefined) === (body.remark ?? undefined) &&
    haveSameTexts(existing.items.map(fingerprint), body.items.map(fingerprint))
  );
}

function haveSameTexts(left: readonly string[], right: readonly string[]): boolean {
  const sorted = right.toSorted();
  return left.length === right.length && left.toSorted().every((text, index) => text === sorted[index]);
}

export function isCheckoutCatalogLineOrderable(hit: {
  readonly productDeleted: boolean;
  readonly skuDeleted: boolean;
  readonly productStatus: string;
}): boolean {
  return !hit.productDeleted && !hit.skuDeleted && hit.productStatus === PRODUCT_STATUS.ACTIVE;
}
