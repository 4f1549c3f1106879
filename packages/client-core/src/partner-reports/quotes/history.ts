import type { Database } from '@marwinto/object-store';
import type { PartnerQuoteLookup } from '@marwinto/shared/pricing';
import {
  loadRegisteredSupplierQuotes,
  mergeSupplierHistoryLookup,
  type QuotedLine,
} from './supplier-prices.ts';
import { loadPartnerQuotes, type PartnerQuoteQuery } from './trade-facts.ts';

/** The partner's own prices of some goods: for a supplier also those that are only registered. */
export function loadPartnerHistoryLookup(
  database: Database,
  query: Omit<PartnerQuoteQuery, 'skuBusinessIds' | 'productBusinessIds'>,
  lines: readonly QuotedLine[],
): PartnerQuoteLookup {
  const goods = {
    ...query,
    productBusinessIds: lines.map(({ productBusinessId }) => productBusinessId),
    skuBusinessIds: lines.flatMap(({ skuBusinessIds }) => skuBusinessIds),
  };
  const deals = loadPartnerQuotes(database, goods);
  if (query.partnerRole !== 'supplier') return deals;
  const registered = loadRegisteredSupplierQuotes(database, query.tenantId, goods);
  return mergeSupplierHistoryLookup(deals, registered, lines);
}
