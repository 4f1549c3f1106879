/*
 * Describes how recently a shop sold or took in a product. One part classifies movement types and
 * gives the time before which movements are too old to look at; the other turns the two times into
 * a single recency for ranking, or into a short Chinese hint for display.
 */
import { DAY_MS } from '../calendar/report-ranges.ts';
import { isFiniteNumber } from '../money/decimal.ts';
import {
  INBOUND_TYPES,
  PRODUCT_SHOP_ACTIVITY_HINT_DAYS,
  PRODUCT_SHOP_ACTIVITY_LOOKBACK_DAYS,
  STOCK_MOVEMENT_TYPES,
} from '../vocabulary/codes.ts';

type OptionalTime = number | null | undefined;

export interface ProductShopActivity {
  readonly lastSaleAtMs?: OptionalTime;
  readonly lastInboundAtMs?: OptionalTime;
}

export function isProductShopSaleMovementType(type: string): boolean {
  return type === STOCK_MOVEMENT_TYPES.SALE;
}

/** A sales return brings goods in: it counts here, not as a sale. */
export function isProductShopInboundMovementType(type: string): boolean {
  return INBOUND_TYPES.includes(type);
}

export function productShopActivityLookbackCutoffMs(nowMs: number): number {
  return nowMs - PRODUCT_SHOP_ACTIVITY_LOOKBACK_DAYS * DAY_MS;
}

/**
 * An unusable time becomes 0, because one NaN would make the whole Math.max NaN.
 */
const timeOrZero = (time: OptionalTime): number => (isFiniteNumber(time) ? time : 0);

export function getProductShopActivityRecencyMs(
  lastSaleAtMs: OptionalTime,
  lastInboundAtMs: OptionalTime,
): number {
  // 0 means that neither time is known.
  return Math.max(timeOrZero(lastSaleAtMs), timeOrZero(lastInboundAtMs));
}

export function buildProductShopActivityHint({
  nowMs,
  lastSaleAtMs,
  lastInboundAtMs,
}: ProductShopActivity & { readonly nowMs: number }): string | undefined {
  const parts = [
    activityHintPart(nowMs, lastSaleAtMs, '销售过'),
    activityHintPart(nowMs, lastInboundAtMs, '入库过'),
  ];
  // With no part left the join is empty, and the caller gets undefined.
  return parts.filter((part) => part !== undefined).join(' · ') || undefined;
}

export function isProductShopActivityHint(text: string | null | undefined): boolean {
  // Tied to the wording of activityHintPart: a change to 近 or 天 there has to be made here too.
  return text?.startsWith('近') === true && text.includes('天');
}

function activityHintPart(nowMs: number, time: OptionalTime, activity: string): string | undefined {
  // A missing time makes the age NaN, which fails the comparison below and yields no part, just as
  // a future time does.
  const ageMs = nowMs - (time ?? Number.NaN);
  const days =
    ageMs >= 0 ? PRODUCT_SHOP_ACTIVITY_HINT_DAYS.find((window) => ageMs <= window * DAY_MS) : undefined;
  return days && `近${days}天${activity}`;
}
