/*
 * Grades a product's shop signals into values from 0 to 3 for search ranking, each with a reason
 * text for diagnostics. sceneComponent chooses the rule: sales, selection and ocr grade the age of
 * the latest sale or inbound, exchanges also look at stock, and purchase weighs low stock against
 * the time since the last inbound. The caller passes nowMs, so equal input gives an equal result
 * whenever it runs.
 */
import { DAY_MS } from '../calendar/report-ranges.ts';
import { isFiniteNumber } from '../money/decimal.ts';
import { getProductShopActivityRecencyMs, type ProductShopActivity } from './shop-activity.ts';

/** The purpose of a search, which decides how its results are ranked. */
export type ProductSearchScene =
  'selection' | 'sales' | 'ocr' | 'purchase' | 'purchaseReturn' | 'salesExchangeReturn' | 'salesExchangeOut';

export interface ProductSearchRankingSignals extends ProductShopActivity {
  readonly inventory?: number | null | undefined;
  readonly linkedToPreferredSupplier?: boolean | undefined;
  readonly createdAt?: number | null | undefined;
}

export interface RankComponent {
  readonly value: number;
  /** Explains the value in diagnostics; nothing is ordered by it. */
  readonly reason: string;
}

/**
 * Must stay sorted by maxDays, since the first bucket that fits is taken. Bounds are inclusive: 7
 * days is still a week, anything above that a month.
 */
const RECENCY_BUCKETS = [
  { maxDays: 7, value: 3, word: 'week' },
  { maxDays: 30, value: 2, word: 'month' },
  { maxDays: 90, value: 1, word: 'quarter' },
] as const;

/**
 * Null, 0, negative and NaN times count as no time at all. A time in the future gets age 0 and so
 * lands in the newest bucket.
 */
function ageInDays(time: number | null | undefined, nowMs: number): number | undefined {
  return time && time > 0 ? Math.max(0, (nowMs - time) / DAY_MS) : undefined;
}

export function recencyComponent(
  label: string,
  time: number | null | undefined,
  nowMs: number,
): RankComponent {
  const days = ageInDays(time, nowMs);
  // No time and a time older than 90 days both give 0; only the reason tells them apart.
  if (days === undefined) return { value: 0, reason: `${label}=none` };
  const bucket = RECENCY_BUCKETS.find(({ maxDays }) => days <= maxDays);
  return { value: bucket?.value ?? 0, reason: `${label}=${bucket?.word ?? 'older'}` };
}

export function sceneComponent(
  scene: string,
  signals: ProductSearchRankingSignals | null | undefined,
  nowMs: number,
): RankComponent {
  if (!signals) return { value: 0, reason: 'scene=none' };
  const label = `scene=${scene}`;
  // This is 0 when neither time is known, which ageInDays reads as no activity.
  const lastActivity = getProductShopActivityRecencyMs(signals.lastSaleAtMs, signals.lastInboundAtMs);
  const activity = () => recencyComponent(label, lastActivity, nowMs);

  switch (scene) {
    case 'purchase':
      if (signals.linkedToPreferredSupplier) return { value: 3, reason: `${label}:preferredSupplier` };
      return purchaseComponent(label, signals, nowMs);
    case 'purchaseReturn':
      if (signals.linkedToPreferredSupplier) return { value: 3, reason: `${label}:preferredSupplier` };
      return activity();
    case 'salesExchangeReturn':
    case 'salesExchangeOut': {
      const { value } = activity();
      // Stock is worth 1 at most, so it only lifts a product whose activity is 0. An inventory of
      // 0.5 without activity gives max(0, 1) = 1.
      const stock = (inventoryOf(signals) ?? 0) > 0 ? 1 : 0;
      return { value: Math.max(value, stock), reason: `${label}:activity=${value},stock=${stock}` };
    }
    case 'sales':
    case 'selection':
    case 'ocr':
      return activity();
    // The scene arrives as a plain string, so an unknown one ranks as neutral and doesn't throw.
    default:
      return { value: 0, reason: 'scene=none' };
  }
}

/** A purchase search favours goods that run out or have not been restocked for a while. */
function purchaseComponent(
  label: string,
  signals: ProductSearchRankingSignals,
  nowMs: number,
): RankComponent {
  const inventory = purchaseInventoryTier(inventoryOf(signals));
  const inbound = purchaseInboundTier(ageInDays(signals.lastInboundAtMs, nowMs));
  return {
    value: Math.max(inventory, inbound),
    reason: `${label}:inventory=${inventory},inbound=${inbound}`,
  };
}

function inventoryOf({ inventory }: ProductSearchRankingSignals): number | undefined {
  return isFiniteNumber(inventory) ? inventory : undefined;
}

/**
 * An unknown inventory gives 0, not the 3 of an empty shelf. Otherwise 0 or less gives 3, up to 5
 * gives 2, up to 20 gives 1.
 */
function purchaseInventoryTier(inventory: number | undefined): number {
  if (inventory === undefined || inventory > 20) return 0;
  if (inventory <= 0) return 3;
  return inventory <= 5 ? 2 : 1;
}

/**
 * A product without an inbound time gets 2, the same as one last restocked 14 to 30 days ago.
 */
function purchaseInboundTier(days: number | undefined): number {
  if (days === undefined) return 2;
  if (days >= 30) return 3;
  if (days >= 14) return 2;
  return days >= 7 ? 1 : 0;
}
