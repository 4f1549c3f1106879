/*
 * Turns a full list of statement items into the part a reader asked for. The items are sorted
 * first, then filtered, and only then cut to the limit, so the limit counts matches and keeps the
 * newest. An item must pass every condition that is set. The view mode looks only at which impact
 * an item carries, not at its event type.
 */
import { normalizeTextContainsQuery } from '../text/matching.ts';
import type { PartnerStatementItem, StatementEventType, StatementSettlementStatus } from './item.ts';

export type StatementViewMode = 'all' | 'account' | 'money' | 'goods';

/** An absent field filters nothing. Dates and amounts equal to a bound pass. */
export interface PartnerStatementFilters {
  readonly startDate?: Date;
  readonly endDate?: Date;
  readonly eventTypes?: readonly StatementEventType[];
  readonly settlementStatuses?: readonly StatementSettlementStatus[];
  /** Compared with the dominant amount. */
  readonly minAmount?: number;
  readonly maxAmount?: number;
  /**
   * Drops only 'settled' items, so 'not_involved' ones stay.
   */
  readonly outstandingOnly?: boolean;
  readonly viewMode?: StatementViewMode;
}

export interface StatementSelection {
  readonly filters?: PartnerStatementFilters;
  readonly searchText?: string;
  /** The most items to return after filtering. */
  readonly limit?: number;
}

/** Sorts the newest first; at the same time, documents stand before the money that settles them. */
export function finalizePartnerStatementItems(
  items: readonly PartnerStatementItem[],
  { filters, searchText, limit }: StatementSelection,
): PartnerStatementItem[] {
  // The sort works on a copy and is stable, so items with equal times keep the order of the input;
  // callers decide that order by how they build the list.
  const newestFirst = items.toSorted((left, right) => right.eventDate.getTime() - left.eventDate.getTime());
  // Without a limit, slice runs to the end of the list; a limit of 0 returns nothing.
  return applyPartnerStatementFilters(newestFirst, filters, searchText).slice(0, limit);
}

export function applyPartnerStatementFilters(
  items: readonly PartnerStatementItem[],
  filters: PartnerStatementFilters = {},
  searchText = '',
): PartnerStatementItem[] {
  const { startDate, endDate, eventTypes, settlementStatuses, outstandingOnly } = filters;
  // Infinite defaults let the two comparisons below pass when no bound is given.
  const { minAmount = Number.NEGATIVE_INFINITY, maxAmount = Number.POSITIVE_INFINITY, viewMode } = filters;
  const query = normalizeTextContainsQuery(searchText);
  // An empty list of types or statuses counts as absent, not as "match none".
  return items.filter(
    (item) =>
      (!startDate || item.eventDate >= startDate) &&
      (!endDate || item.eventDate <= endDate) &&
      (!eventTypes?.length || eventTypes.includes(item.eventType)) &&
      (!settlementStatuses?.length || settlementStatuses.includes(item.settlementStatus)) &&
      item.dominantAmount >= minAmount &&
      item.dominantAmount <= maxAmount &&
      !(outstandingOnly && item.settlementStatus === 'settled') &&
      (!viewMode || matchesViewMode(item, viewMode)) &&
      item.searchText.includes(query),
  );
}

export function matchesViewMode(item: PartnerStatementItem, viewMode: StatementViewMode): boolean {
  switch (viewMode) {
    case 'all':
      return true;
    case 'account':
      return item.accountImpact !== undefined;
    case 'money':
      return item.moneyImpact !== undefined;
    // Reached by 'goods', and by a mode added to the union without its own case.
    default:
      return item.goodsImpact !== undefined;
  }
}
