/*
 * Turns the untyped form of the counter into a typed action, or throws at the first mistake with a
 * message for the cashier. `normalizeSaleActionInput` checks the request id, then the head of the
 * sale, then the lines through `cleanLines`. Discounts and cash come last, because they can only
 * be judged against the total that the lines give. Each line is checked and priced in one go by
 * `cleanLine`, so the total rests on the same numbers that are passed on.
 */
import type { CashSaleInput, LineAllocation, SaleItem } from '@marwinto/shared/bridge';
import { isValidBusinessCalendarDay, localDayKey } from '@marwinto/shared/calendar';
import { hasQuantityPrecision, lineAmount, safeAdd, safeSubtract } from '@marwinto/shared/money';
import { isWritableUnitPrice } from '@marwinto/shared/pricing';
import { SALES_SETTLEMENT_METHODS } from '@marwinto/shared/retail';
import { buildVirtualSkuKey } from '@marwinto/shared/sku';
import { isOneOf, isRecord, type UnknownRecord } from '@marwinto/shared/text';
import { normalizeDesktopSpecRegistration } from './line-builder/index.ts';

export type SaleActionInput =
  | { readonly kind: 'next'; readonly requestId: string }
  | { readonly kind: 'submit'; readonly input: CashSaleInput };

/**
 * Checks length and alphabet: 36 hex digits or hyphens, in upper or lower case.
 */
const REQUEST_ID = /^[0-9a-f-]{36}$/i;
const MAX_ID_LENGTH = 64;
const MAX_ITEMS = 100;
const MAX_ALLOCATIONS = 200;
/**
 * Counted before the remark is trimmed. The error message spells out the same number, so the two
 * have to change together.
 */
const MAX_REMARK_LENGTH = 500;

/** Checks what the counter sends, and leaves out what says nothing. The first mistake is the error. */
export function normalizeSaleActionInput(action: string, input: unknown): SaleActionInput {
  // Anything that is not a record counts as an empty form and fails at the request id with a
  // readable message.
  const sale = isRecord(input) ? input : {};
  const { requestId, customerId, cash, paymentMethod, remark, businessCalendarDay } = sale;
  if (typeof requestId !== 'string' || !REQUEST_ID.test(requestId)) throw new Error('成交请求号无效');
  // Leaving a sale needs nothing but its id. Every other action is read as a submission.
  if (action === 'next') return { kind: 'next', requestId };

  if (!isId(customerId)) throw new Error('商品或客户无效');
  if (!isMoney(cash)) throw new Error('请核对实收金额');
  // A discount of null counts as 0, while null for the payment method, the remark or the day is
  // refused: those may only be undefined.
  const discountAmount = sale.discountAmount ?? 0;
  if (!isMoney(discountAmount)) throw new Error('请核对优惠金额');
  const points = readPoints(sale);
  if (paymentMethod !== undefined && !isOneOf(SALES_SETTLEMENT_METHODS, paymentMethod)) {
    throw new Error('支付方式无效');
  }
  if (remark !== undefined && (typeof remark !== 'string' || remark.length > MAX_REMARK_LENGTH)) {
    throw new Error('备注长度不能超过 500 字');
  }
  if (businessCalendarDay !== undefined && !isPastOrPresentDay(businessCalendarDay)) {
    throw new Error('请核对单据日期，不能晚于今天');
  }

  const { total, lines } = cleanLines(sale);
  const discounts = safeAdd(discountAmount, points.pointsDiscountAmount);
  // Discount and points may together use up the whole total: of 40, a discount of 30 and points
  // worth 10 leave 0, and then cash must be 0 too.
  if (discounts > total) throw new Error('优惠金额不能超过应收总额');
  // Paying less than is due is allowed. With a total of 40 and a discount of 5, cash of 30 passes
  // and 36 is refused.
  if (cash > safeSubtract(total, discounts)) throw new Error('实收金额不能大于应收金额');
  // Spreading `false` adds no field, so zero discounts, blank remarks and plain cash leave no key
  // behind. Testing `pointsUsed` is enough for both points fields, since `readPoints` lets them be
  // positive only together.
  return {
    kind: 'submit',
    input: {
      requestId,
      customerId,
      cash,
      ...lines,
      ...(businessCalendarDay !== undefined && { businessCalendarDay }),
      ...(points.pointsUsed > 0 && points),
      ...(discountAmount > 0 && { discountAmount }),
      ...(paymentMethod !== undefined && paymentMethod !== 'cash' && { paymentMethod }),
      ...(remark?.trim() && { remark: remark.trim() }),
    },
  };
}

function isId(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= MAX_ID_LENGTH;
}

/** To the cent, as it is paid. */
function isMoney(value: unknown): value is number {
  // NaN fails the comparison with 0; zero itself is a valid amount.
  return typeof value === 'number' && value >= 0 && hasQuantityPrecision(value, 2);
}

function readPoints({ pointsUsed = 0, pointsDiscountAmount = 0 }: UnknownRecord) {
  const isWhole = typeof pointsUsed === 'number' && Number.isSafeInteger(pointsUsed) && pointsUsed >= 0;
  // The comparisons bind tighter than `===`, so both values must be zero or both positive. 100
  // points for a discount of 0 are refused, and so is a discount without points.
  if (isWhole && isMoney(pointsDiscountAmount) && pointsUsed > 0 === pointsDiscountAmount > 0) {
    return { pointsUsed, pointsDiscountAmount };
  }
  throw new Error('请核对积分抵扣');
}

function isPastOrPresentDay(value: unknown): value is string {
  return (
    typeof value === 'string' && isValidBusinessCalendarDay(value) && value <= (localDayKey(new Date()) ?? '')
  );
}

/** A sale of one line may carry the line's fields itself. */
function cleanLines(sale: UnknownRecord): {
  readonly total: number;
  readonly lines: { readonly items: readonly SaleItem[] } | SaleItem;
} {
  const { items } = sale;
  // An empty list is treated like a missing one: the sale itself is then read as its only line.
  if (!Array.isArray(items) || items.length === 0) {
    const { total, line } = cleanLine(sale);
    return { total, lines: line };
  }
  if (items.length > MAX_ITEMS) throw new Error('单次开单商品行数过多');
  const cleaned = items.map(cleanLine);
  return {
    total: safeAdd(...cleaned.map(({ total }) => total)),
    lines: { items: cleaned.map(({ line }) => line) },
  };
}

export function cleanLine(value: unknown): { readonly total: number; readonly line: SaleItem } {
  const { productId, quantity, unitPrice, sellByPack, allocations } = isRecord(value) ? value : {};
  if (!isId(productId)) throw new Error('商品或客户无效');
  if (sellByPack !== undefined && typeof sellByPack !== 'boolean') throw new Error('销售单位参数无效');
  // `false` means the same as leaving the field out, so it is dropped.
  const unit = sellByPack ? { sellByPack } : {};
  if (allocations !== undefined) {
    const cleaned = cleanAllocations(allocations);
    // With allocations the quantity and price of the line itself are ignored and written as 0, and
    // the allocations carry the money: 2 at 20 and 1 at 25 make a total of 65.
    return {
      total: safeAdd(...cleaned.map((each) => lineAmount(each.unitPrice, each.quantity))),
      line: { productId, quantity: 0, unitPrice: 0, ...unit, allocations: cleaned },
    };
  }
  if (!isQuantity(quantity) || !isWritableUnitPrice(unitPrice)) throw new Error('请核对数量、单价和实收金额');
  return { total: lineAmount(unitPrice, quantity), line: { productId, quantity, unitPrice, ...unit } };
}

function isQuantity(value: unknown): value is number {
  return typeof value === 'number' && value > 0 && hasQuantityPrecision(value);
}

function cleanAllocations(allocations: unknown): LineAllocation[] {
  if (!Array.isArray(allocations) || allocations.length === 0 || allocations.length > MAX_ALLOCATIONS) {
    throw new Error('请至少填写一个规格数量');
  }
  // Holds the keys seen within this one line, so the same SKU may still appear in another line.
  const keys = new Set<string>();
  return allocations.map((value: unknown) => {
    const allocation = isRecord(value) ? value : {};
    const registration = normalizeDesktopSpecRegistration(allocation.registration);
    const { skuBusinessId, quantity, unitPrice } = allocation;
    // One SKU can stand for several colours and sizes that are only noted.
    const key =
      registration && typeof skuBusinessId === 'string'
        ? buildVirtualSkuKey({ skuBusinessId, specMode: 'single', ...registration })
        : skuBusinessId;
    // The id is checked after the key is built, which is why the key falls back to the raw value
    // when the id is no string. A repeated key is refused, not added up.
    if (!isId(skuBusinessId) || typeof key !== 'string' || keys.has(key)) throw new Error('多规格明细无效');
    keys.add(key);
    if (!isQuantity(quantity) || !isWritableUnitPrice(unitPrice)) throw new Error('请核对多规格数量和单价');
    return { ...(registration && { registration }), skuBusinessId, quantity, unitPrice };
  });
}
