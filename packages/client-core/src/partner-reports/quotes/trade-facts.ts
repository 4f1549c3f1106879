import { type Database, eq } from '@marwinto/object-store';
import { buildEffectiveBusinessSql } from '@marwinto/shared/documents';
import {
  assertPartnerQuoteSourcesForRole,
  PARTNER_QUOTE_SOURCE_REGISTRY,
  type PartnerQuoteLookup,
  type PartnerQuotePolicy,
  type PartnerQuoteSource,
  type PartnerTradeFact,
  pickLatestPartnerQuotes,
} from '@marwinto/shared/pricing';
import { isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import { Customer, findOptionalById } from '../../database/index.ts';

/** With more documents than this it is quicker to begin with the goods. */
const MANY_DOCUMENTS = 1000;

export interface PartnerQuoteQuery extends Pick<PartnerQuotePolicy, 'partnerRole' | 'sources' | 'scope'> {
  readonly tenantId: string;
  readonly shopId: string;
  readonly partnerId: string;
  readonly productBusinessIds: readonly string[];
  /** The SKUs of the products whose own price is wanted. */
  readonly skuBusinessIds?: readonly string[] | undefined;
}

/** The prices that a partner last paid, or was paid. The walk-in customer has none, being somebody else every time. */
export function loadPartnerQuotes(database: Database, query: PartnerQuoteQuery): PartnerQuoteLookup {
  const { partnerRole, sources, partnerId, tenantId } = query;
  assertPartnerQuoteSourcesForRole(partnerRole, sources);
  const isAnonymous = partnerRole === 'customer' && isWalkInCustomer(database, tenantId, partnerId);
  const facts = isAnonymous ? [] : sources.flatMap((source) => loadTradeFacts(database, query, source));
  return pickLatestPartnerQuotes(facts, query);
}

export function isWalkInCustomer(database: Database, tenantId: string, customerId: string): boolean {
  const scope = [eq('tenant_id', tenantId), eq('is_deleted', false)] as const;
  return isDefaultCustomerByRecord(findOptionalById(database.collection(Customer), customerId, ...scope));
}

type TradeRow = Omit<PartnerTradeFact, 'source' | 'partnerId' | 'cancelled'> & {
  readonly isCancelled: 0 | 1;
};

/** The lines by which the products were traded, of documents that hold. */
function loadTradeFacts(
  { storage }: Database,
  { tenantId, shopId, scope, partnerId, productBusinessIds }: PartnerQuoteQuery,
  source: PartnerQuoteSource,
): PartnerTradeFact[] {
  const isOfShop = scope === 'shop';
  if (!tenantId || !partnerId || productBusinessIds.length === 0 || (isOfShop && !shopId)) return [];

  const { headerTable, detailTable, partnerColumn } = PARTNER_QUOTE_SOURCE_REGISTRY[source];
  const isOfPartner = `${buildEffectiveBusinessSql({ table: headerTable, alias: 'header', dialect: 'sqlite', tenantId })}
    and header.is_latest = 1 and header.${partnerColumn} = ?${isOfShop ? ' and header.shop_id = ?' : ''}`;
  const partner = isOfShop ? [partnerId, shopId] : [partnerId];
  const hasManyDocuments = storage.first(
    `select 1 from ${headerTable} header where ${isOfPartner} limit 1 offset ${MANY_DOCUMENTS}`,
    partner,
  );
  // Most partners have fewer documents than the goods have lines. `cross join` keeps the tables in this order.
  const tables = [`${headerTable} header`, `${detailTable} line`];
  const rows = storage.all<TradeRow>(
    `select line.product_business_id as productBusinessId, line.sku_business_id as skuBusinessId,
      line.unit_price as piecePrice, coalesce(nullif(header.bill_date, 0), header.created_at) as billDateMs,
      line.created_at as createdAtMs, line.sequence as sequence, line.sort_order as sortOrder,
      line.event_type = 'cancelled' as isCancelled
    from ${(hasManyDocuments ? tables.toReversed() : tables).join(' cross join ')} on line.bill_no = header.bill_no
    where ${isOfPartner} and line.tenant_id = ? and line.is_latest = 1 and line.is_deleted = 0
      and line.product_business_id in (select value from json_each(?))`,
    [...partner, tenantId, JSON.stringify(productBusinessIds)],
  );
  return rows.map(({ isCancelled, ...fact }) => ({
    ...fact,
    source,
    partnerId,
    cancelled: isCancelled === 1,
  }));
}
