/*
 * Answers one counter search with both goods and customers. For the goods, an ordered list of ids
 * is found first, by the search service for a keyword or from the newest goods without one, and
 * the rows are then loaded by that list. Customers take one of two paths: with a shop they come
 * from the partner page and carry a stored value balance and a walk-in mark, without one they are
 * bare ids and labels.
 */
import { type Database, eq, sortBy, take } from '@marwinto/object-store';
import type { QuickCatalog, QuickCustomer, QuickProduct } from '@marwinto/shared/bridge';
import { DEFAULT_CUSTOMER, isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import { resolveProductMeasureUnit } from '@marwinto/shared/units';
import { Customer } from '../database/index.ts';
import { queryCustomerAssetBalancesByCustomerIds, resolveStoredProductIdentity } from '../reads/index.ts';
import {
  billGoodsFilters,
  fetchProductsByOrderedBusinessIds,
  type ProductSearchFilters,
  type ProductSearchOptions,
  ProductSearchService,
  resolvePartnerListSortMode,
  searchPartnerPage,
} from '../search/index.ts';
import { type PartnerRecord, searchPartnersByKeyword } from '../text-search/index.ts';

export interface QuickCatalogOptions {
  readonly limit?: number | undefined;
  /** The shop whose stock and stored value count. */
  readonly shopId?: string | undefined;
  /**
   * Reaches only the customer searches; the goods search is not given it.
   */
  readonly allowPhoneSearch?: boolean | undefined;
  /** The goods to search: those on sale, unless the bill takes others too. */
  readonly goods?: ProductSearchFilters | undefined;
}

/**
 * What stored customer rows and keyword hits have in common, so that one mapping serves both.
 */
interface NamedPartner {
  readonly id: string;
  readonly name: string;
  readonly phone?: string | null;
}

/** An older name of the walk-in customer. */
const FORMER_WALK_IN_NAME = '散客';

/** The goods and the customers that the counter offers for a keyword, or without one. */
export async function searchQuickCatalog(
  database: Database,
  tenantId: string,
  rawKeyword: string,
  { limit = 30, shopId, allowPhoneSearch, goods = billGoodsFilters(false) }: QuickCatalogOptions = {},
): Promise<QuickCatalog> {
  // Trimming decides the mode as well: a keyword of blanks becomes '' and lists goods and
  // customers as if nothing had been typed.
  const keyword = rawKeyword.trim();
  const products = await searchProducts(database, tenantId, { keyword, limit, shopId }, goods);
  // An empty shop id counts as no shop, and the customers then carry neither balance nor walk-in
  // mark.
  const customers = shopId
    ? searchShopCustomers(database, tenantId, keyword, limit, shopId, allowPhoneSearch)
    : searchCustomers(database, tenantId, keyword, limit, allowPhoneSearch).map(toCustomer);
  return { products, customers };
}

async function searchProducts(
  database: Database,
  tenantId: string,
  options: ProductSearchOptions & { readonly limit: number },
  filters: ProductSearchFilters,
): Promise<QuickProduct[]> {
  const search = new ProductSearchService(database, tenantId);
  const ids = options.keyword
    ? await findProductIds(search, options, filters)
    : search.listNewestBusinessIds(filters, options.limit, options.shopId);
  return fetchProductsByOrderedBusinessIds(search.searchContext, ids).map((product) => {
    const unit = resolveProductMeasureUnit({ measureUnit: product.measure_unit });
    // Any spec mode but 'multi' is reported as 'single'. The measureUnit key is left out when no
    // unit resolves, whereas a missing or empty base unit name becomes null.
    return {
      id: product.business_id,
      label: resolveStoredProductIdentity(product).code,
      specMode: product.spec_mode === 'multi' ? 'multi' : 'single',
      retailPrice: product.retail_price,
      ...(unit && { measureUnit: unit.id }),
      baseUnitName: product.base_unit_name || null,
    };
  });
}

async function findProductIds(
  search: ProductSearchService,
  options: ProductSearchOptions,
  filters: ProductSearchFilters,
): Promise<readonly string[]> {
  // The scene and the input source come after the spread, so they hold whatever the options say.
  const { items } = await search.search(
    { ...options, searchScene: 'selection', inputSource: 'keyboard' },
    filters,
  );
  return items.map(({ productBusinessId }) => productBusinessId);
}

function searchShopCustomers(
  database: Database,
  tenantId: string,
  keyword: string,
  limit: number,
  shopId: string,
  allowPhoneSearch?: boolean,
): QuickCustomer[] {
  const { rows } = searchPartnerPage(database, {
    entity: 'customers',
    tenantId,
    shopId,
    keyword,
    offset: 0,
    limit,
    sortMode: resolvePartnerListSortMode(database, tenantId).sortMode,
    pinDefaultCustomer: true,
    allowPhoneSearch,
  });
  // Keyword results stay pure matches; only the plain list gets the walk-in customer. He is put in
  // front before the cut, so with a limit of 30 and 30 rows without him, he comes first and the
  // last row drops out.
  const customers = keyword ? rows : withWalkIn(database, tenantId, rows).slice(0, limit);
  const ids = customers.map(({ id }) => id);
  // Asked once for all ids, and after the cut, so that no balance is read for a customer who is
  // not returned. A customer without an entry gets 0 below.
  const assets = queryCustomerAssetBalancesByCustomerIds(database, tenantId, shopId, ids, 'stored_value');
  return customers.map((customer) => ({
    ...toCustomer(customer),
    isDefaultWalkIn: isDefaultCustomerByRecord(customer) || customer.name === FORMER_WALK_IN_NAME,
    storedValueBalance: assets.get(customer.id)?.stored_value ?? 0,
  }));
}

/** Adds the walk-in customer to a list that lacks him, because a sale to an unknown customer needs him. */
function withWalkIn(
  database: Database,
  tenantId: string,
  customers: readonly PartnerRecord[],
): readonly PartnerRecord[] {
  // Keeps him from appearing twice when the page already has him.
  if (customers.some(isDefaultCustomerByRecord)) return customers;
  // He is looked up by the default phone among the tenant's live customers. If there is no such
  // row, the list comes back unchanged.
  const walkIn = database
    .collection(Customer)
    .query(eq('tenant_id', tenantId), eq('is_deleted', false), eq('phone', DEFAULT_CUSTOMER.PHONE), take(1))
    .rows();
  return [...walkIn, ...customers];
}

function searchCustomers(
  database: Database,
  tenantId: string,
  keyword: string,
  limit: number,
  allowPhoneSearch?: boolean,
): readonly NamedPartner[] {
  if (keyword) {
    return searchPartnersByKeyword(database, tenantId, 'customers', keyword, {
      limit,
      allowPhoneSearch,
      allowAsciiPinyin: true,
    });
  }
  // Without a keyword, the first live customers by name are offered, up to the limit.
  return database
    .collection(Customer)
    .query(eq('tenant_id', tenantId), eq('is_deleted', false), sortBy('name'), take(limit))
    .rows();
}

/**
 * Takes the id and the name alone, so a partner's phone and other fields stay out of the catalog.
 */
function toCustomer({ id, name }: NamedPartner): QuickCustomer {
  return { id, label: name };
}
