import { mulDivDecimal, roundDecimal } from '../money/decimal.ts';
import { roundUnitPrice, UNIT_PRICE_DECIMAL_PLACES } from '../money/quantity.ts';

const RATE_DECIMALS = 8;

/** The last digit that a suggested retail price is moved to; null for none. */
export const RETAIL_TAIL_DIGITS = [8, 9, null] as const;
type RetailTailDigit = (typeof RETAIL_TAIL_DIGITS)[number];

interface PurchasePricing {
  readonly markupRatePercent: number;
  readonly tailDigit: RetailTailDigit;
  /** The shop has set it, rather than left it at the default. */
  readonly configured?: boolean;
}

interface PriceOperation {
  readonly kind: string;
}

/** The part of a pricing plan for a product line that these rules read. */
export type PricingPlanOperations =
  | { readonly scope: 'all'; readonly price: PriceOperation }
  | { readonly scope: 'cells'; readonly cells: readonly { readonly price?: PriceOperation }[] };

const isMarkup = (price: PriceOperation | undefined): boolean => price?.kind === 'markup';

export function isProductLinePricingPlanMarkup(plan: PricingPlanOperations): boolean {
  return plan.scope === 'all' ? isMarkup(plan.price) : plan.cells.some((cell) => isMarkup(cell.price));
}

export function hasProductLinePricingMarkup(plans: readonly PricingPlanOperations[]): boolean {
  return plans.some(isProductLinePricingPlanMarkup);
}

export function hasProductLinePricingConfigChanged(
  current: PurchasePricing,
  expected: PurchasePricing,
): boolean {
  return (
    current.markupRatePercent !== expected.markupRatePercent ||
    current.tailDigit !== expected.tailDigit ||
    (expected.configured !== undefined && current.configured !== expected.configured)
  );
}

/** The nearest whole price with the last digit, the upper one at equal distance. */
function applyTailDigitToBase(base: number, digit: RetailTailDigit): number {
  if (digit === null) return base;
  if (base <= 0) return digit;
  const upper = base + ((digit - (base % 10) + 10) % 10);
  const lower = upper - 10;
  return lower >= 0 && base - lower < upper - base ? lower : upper;
}

/** Suggests a retail price from a purchase cost. A price below 1 yuan keeps its decimals and gets no tail digit. */
export function calculateRetailPrice(
  costPrice: number,
  markupRatePercent: number,
  tailDigit: RetailTailDigit,
): number {
  if (!Number.isFinite(costPrice) || costPrice <= 0) return 0;
  // Floating point adds 100 and 33.33 to 133.32999999999998, which would miss a price just at the half.
  const ratePercent = roundDecimal(100 + markupRatePercent, RATE_DECIMALS);
  const markedUp = (decimals: number) => mulDivDecimal(costPrice, ratePercent, 100, decimals);
  const exact = markedUp(16);
  if (exact > 0 && exact < 1) return markedUp(UNIT_PRICE_DECIMAL_PLACES);
  return applyTailDigitToBase(markedUp(0), tailDigit);
}

export function applyTailDigit(rawPrice: number, digit: RetailTailDigit): number {
  if (!Number.isFinite(rawPrice)) return 0;
  if (rawPrice > 0 && rawPrice < 1) return roundUnitPrice(rawPrice);
  return applyTailDigitToBase(roundDecimal(rawPrice, 0), digit);
}
