/*
 * Checks and prices cart lines at the moment they are submitted, when quantities and prices may
 * still be typed text. A line is first resolved to a price context, which says whether its own
 * price or the prices of its matrix cells count, and validation and amount calculation both work
 * from that context. Validation stops at the first problem and throws it with a label for the
 * line. The purchase checkout builds on this and adds the limits on discount, amount payable and
 * payment. Nothing here changes the lines it is given.
 */
import { BusinessValidationError } from '../errors/business-validation.ts';
import { safeAdd } from '../money/amount.ts';
import { applyEnteredUnitPriceToAllocation } from '../pricing/cart-line-pricing.ts';
import {
  buildMatrixAllocationPriceContextFromSkus,
  type CatalogUnitPriceByKey,
  calculateCartItemLineAmount,
  findMatrixAllocationsMissingPositiveUnitPrice,
  formatMatrixAllocationsMissingPriceLabel,
  isMatrixAllocationExplicitlyPriced,
  type MatrixAllocationPriceContext,
  type MatrixSkuPrice,
} from '../pricing/sku-price-matrix.ts';
import { type PriceKind, readExplicitPrice } from '../pricing/unit-price.ts';
import { mapCells } from '../sku/matrix-cells.ts';
import { isMatrixSkuState, type SkuState } from '../sku/sku-state.ts';
import { isContinuousProduct, isValidProductQuantity } from '../units/measure-goods.ts';
import type { ProductMeasureFields } from '../units/measure-units.ts';
import { validateDiscount, validateItemsNotEmpty, validatePayment } from './business-checks.ts';

/** A number, or what the user typed for it. */
export type SubmittedNumber = number | string | null | undefined;

/** A line as it is submitted; its other fields pass through the checks. */
export interface SubmitCartLine extends ProductMeasureFields {
  /** In base units. */
  readonly quantity?: SubmittedNumber;
  /** The row's own price. The cells of a matrix are priced one by one. */
  readonly unitPrice?: SubmittedNumber;
  readonly skuState?: SkuState | null | undefined;
  readonly productCode?: string | null | undefined;
  readonly catalogUnitPriceByKey?: CatalogUnitPriceByKey | undefined;
  /** The product's SKUs price the cells when `catalogUnitPriceByKey` is absent. */
  readonly skus?: readonly MatrixSkuPrice[] | undefined;
}

/**
 * The prices of one line, resolved once so that the price check and the amount calculation use the
 * same figures.
 */
export interface SubmitLinePriceContext {
  readonly normalizedRowUnitPrice: number;
  readonly allocationPriceContext: MatrixAllocationPriceContext | undefined;
  /**
   * True exactly when there is an allocation price context; the row price is then not checked.
   */
  readonly isMatrixLine: boolean;
}

export interface SubmitLineRules {
  /** Goods sold by a continuous measure are never held to whole numbers. Default: for purchases. */
  readonly requireIntegerQuantity?: boolean | undefined;
  /**
   * Lets a price of 0 through, but an empty price is still refused. Default: false.
   */
  readonly allowZeroPrice?: boolean | undefined;
}

export interface PurchaseOrderCheckout {
  readonly items: readonly SubmitCartLine[];
  readonly totalAmountBeforeDiscount: number;
  readonly discountAmount: number;
  readonly payableAmount: number;
  readonly paidAmount: number;
  readonly requirePaidPositive?: boolean | undefined;
}

export function buildSubmitCartLineAllocationPriceContext(
  { skuState, catalogUnitPriceByKey, skus }: SubmitCartLine,
  kind: PriceKind,
): MatrixAllocationPriceContext | undefined {
  return buildMatrixAllocationPriceContextFromSkus({ skuState, kind, catalogUnitPriceByKey, skus });
}

/**
 * Typed text is converted with Number first, so '12.5' counts as a price. A price that can't be
 * read becomes 0 here, so this result alone can't tell a missing price from a free one;
 * findRowPriceProblem looks at the raw value for that.
 */
export function resolveSubmitLinePriceContext(line: SubmitCartLine, kind: PriceKind): SubmitLinePriceContext {
  const allocationPriceContext = buildSubmitCartLineAllocationPriceContext(line, kind);
  return {
    normalizedRowUnitPrice: readExplicitPrice(Number(line.unitPrice)) ?? 0,
    allocationPriceContext,
    isMatrixLine: allocationPriceContext !== undefined,
  };
}

/**
 * Doesn't validate: call the submit check first if the line may hold an empty or unreadable
 * quantity.
 */
export function calculateSubmitCartLineAmount(line: SubmitCartLine, kind: PriceKind): number {
  return amountOf(line, resolveSubmitLinePriceContext(line, kind));
}

/** Takes no price layer of the line itself: what the row shows is what it costs. */
function amountOf({ quantity, skuState }: SubmitCartLine, prices: SubmitLinePriceContext): number {
  return calculateCartItemLineAmount({
    quantity: Number(quantity),
    unitPrice: prices.normalizedRowUnitPrice,
    skuState,
    allocationPriceContext: prices.allocationPriceContext,
  });
}

export function sumSubmitCartLineAmounts(lines: readonly SubmitCartLine[], kind: PriceKind): number {
  // The line amounts are added with safeAdd so that binary fractions don't build up: 27 and 0.3
  // give 27.3. An empty list gives 0.
  return safeAdd(...lines.map((line) => calculateSubmitCartLineAmount(line, kind)));
}

/** Turns every missing price into a price of 0, for documents that may hold goods without a price. */
export function coerceUnpricedSubmitCartLines<Line extends SubmitCartLine>(
  lines: readonly Line[],
  kind: PriceKind,
): (Line & { readonly unitPrice: number })[] {
  return lines.map((line) => {
    const unitPrice = readExplicitPrice(line.unitPrice) ?? 0;
    const { skuState } = line;
    // Without a matrix the row price is the only one to fill in.
    if (!isMatrixSkuState(skuState)) return { ...line, unitPrice };

    const context = buildSubmitCartLineAllocationPriceContext(line, kind);
    const pricedState = mapCells(skuState, (cell) => {
      // Cells without pieces stay as they are. A price that the context supplies, such as one from
      // the catalogue, also counts, so it isn't overwritten with 0.
      const isUnpriced = cell.quantity > 0 && !isMatrixAllocationExplicitlyPriced(cell, context);
      return isUnpriced ? applyEnteredUnitPriceToAllocation(cell, 0) : cell;
    });
    return { ...line, skuState: pricedState, unitPrice };
  });
}

export function validateSubmitCartLinesForSubmit(
  lines: readonly SubmitCartLine[],
  kind: PriceKind,
  { requireIntegerQuantity = kind === 'cost', allowZeroPrice = false }: SubmitLineRules = {},
): void {
  validateItemsNotEmpty(lines);
  lines.forEach((line, index) => {
    // Quantity goes first, and the price is looked at only when the quantity is fine, because the
    // amount in the price check is computed from it.
    const problem =
      findQuantityProblem(line, requireIntegerQuantity) ?? findPriceProblem(line, kind, allowZeroPrice);
    if (problem === undefined) return;
    // The index starts at 0, so a line without a product code at index 2 is called 第 3 行.
    const label = line.productCode ? `「${line.productCode}」` : `第 ${index + 1} 行`;
    throw new BusinessValidationError(`${label}：${problem}`);
  });
}

function findQuantityProblem(line: SubmitCartLine, requireInteger: boolean): string | undefined {
  // Number turns null and blank text into 0, so without this test an empty field would be reported
  // as a wrong quantity instead of a missing one.
  if (isEmpty(line.quantity)) return '请填写数量';
  const quantity = Number(line.quantity);
  // Comes before the whole-number rule, so 0.5 kg passes even in a purchase, while 1.255 cm fails
  // on precision.
  if (isContinuousProduct(line)) {
    const isValid = quantity > 0 && isValidProductQuantity(quantity, line);
    return isValid ? undefined : '请填写符合商品单位精度的正数数量';
  }
  if (requireInteger) return quantity > 0 && Number.isInteger(quantity) ? undefined : '数量必须为正整数';
  return quantity > 0 && Number.isFinite(quantity) ? undefined : '数量必须大于 0';
}

function findPriceProblem(line: SubmitCartLine, kind: PriceKind, allowZero: boolean): string | undefined {
  const prices = resolveSubmitLinePriceContext(line, kind);
  const problem = prices.isMatrixLine
    ? findCellPriceProblem(line, prices, allowZero)
    : findRowPriceProblem(line.unitPrice, allowZero);
  if (problem !== undefined) return problem;
  // Valid parts can still give an unusable amount: 2 × 0.001 comes to less than a cent and is
  // refused, unless zero is allowed. An amount that isn't finite is refused either way.
  const amount = amountOf(line, prices);
  return Number.isFinite(amount) && (allowZero || amount > 0) ? undefined : '行金额无效，请检查数量与单价';
}

function findCellPriceProblem(
  { skuState }: SubmitCartLine,
  { allocationPriceContext }: SubmitLinePriceContext,
  allowZeroPrice: boolean,
): string | undefined {
  if (!skuState) return undefined;
  const missing = findMatrixAllocationsMissingPositiveUnitPrice({
    skuState,
    allocationPriceContext,
    allowZeroPrice,
  });
  if (missing.length === 0) return undefined;
  return `请为 ${formatMatrixAllocationsMissingPriceLabel(missing)} 填写单价`;
}

function findRowPriceProblem(unitPrice: SubmittedNumber, allowZero: boolean): string | undefined {
  // Blank text has to be caught before the conversion, which would make it a price of 0 and let it
  // through where zero is allowed.
  if (isEmpty(unitPrice) || !Number.isFinite(Number(unitPrice))) return '请填写单价';
  return allowZero || Number(unitPrice) > 0 ? undefined : '单价必须大于 0';
}

function isEmpty(value: SubmittedNumber): boolean {
  return value == null || (typeof value === 'string' && value.trim() === '');
}

/**
 * Purchases may hold goods without a charge, so a price of 0 passes, but pieces must be whole.
 */
export function validatePurchaseCartLinesForSubmit(lines: readonly SubmitCartLine[]): void {
  validateSubmitCartLinesForSubmit(lines, 'cost', { requireIntegerQuantity: true, allowZeroPrice: true });
}

/**
 * The lines are checked before the totals, so a bad line is reported ahead of a wrong discount or
 * payment. The totals are taken as given and not compared with the sum of the lines.
 */
export function validatePurchaseOrderCheckout(checkout: PurchaseOrderCheckout): void {
  const { payableAmount, paidAmount } = checkout;
  validatePurchaseCartLinesForSubmit(checkout.items);
  validateDiscount(checkout.discountAmount, checkout.totalAmountBeforeDiscount);
  if (!Number.isFinite(payableAmount) || payableAmount < 0) {
    throw new BusinessValidationError('扣除优惠后应付金额无效');
  }
  validatePayment(paidAmount, payableAmount);
  // A payment of 0 is normally accepted, which leaves the purchase unpaid; this flag demands that
  // something is paid now.
  if (checkout.requirePaidPositive && paidAmount <= 0) {
    throw new BusinessValidationError('本单付款金额必须大于 0');
  }
}
