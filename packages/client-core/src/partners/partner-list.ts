import type { Database } from '@marwinto/object-store';
import type {
  AdminPartnerItem,
  AdminPartnerPage,
  CatalogScope,
  PartnerListKpi,
  PartnerListOptions,
  PartnerSearchOptions,
} from '@marwinto/shared/bridge';
import { describePartnerBalanceDisplay } from '@marwinto/shared/finance';
import { safeAdd } from '@marwinto/shared/money';
import { spellingTest, spellPartner } from '@marwinto/shared/naming';
import { isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import { isPlaceholderPhone, matchesTextContains, trimSearch } from '@marwinto/shared/text';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import {
  mayPickPartners,
  mayViewPartners,
  mayViewPhones,
  PARTNER_NOUNS,
  queryCustomerAssetBalancesByCustomerIds,
  queryPartnerAccountBalances,
  readReopenedAccounts,
} from '../reads/index.ts';
import {
  fetchPartnerListKpi,
  PARTNER_LIST_PAGE_SIZE,
  type PartnerListPageRequest,
  resolvePartnerListSortMode,
  searchPartnerPage,
} from '../search/index.ts';
import type { PartnerEntity, PartnerRecord } from '../text-search/index.ts';

const ENTITY: Readonly<Record<PartnerType, PartnerEntity>> = { customer: 'customers', supplier: 'suppliers' };

const MAX_PAGE_SIZE = 200;
/** The least limit of the search for all partners who may owe something. */
const MIN_SUM_LIMIT = 5000;

/** The partners that a keyword finds, with their balances in the shop. */
export function listPartnersPageForAdmin(
  database: Database,
  scope: CatalogScope,
  partnerType: PartnerType,
  keyword = '',
  { offset = 0, limit = PARTNER_LIST_PAGE_SIZE, tags, ids }: PartnerListOptions = {},
): AdminPartnerPage {
  if (!mayViewPartners(scope, partnerType)) refuse(partnerType);
  const { request, items, hasMore, nextOffset, balances } = readPartners(database, scope, partnerType, {
    keyword,
    tags,
    offset: Math.max(0, Math.trunc(offset)),
    limit: Math.min(MAX_PAGE_SIZE, Math.max(1, Math.trunc(limit))),
    ...(ids && { meant: ids, limit: ids.length }),
  });
  const kpi = fetchPartnerListKpi(database, request);
  const reopened = readReopened(database, scope, partnerType, request);
  return {
    items: request.offset === 0 ? [...reopened, ...items] : items,
    hasMore,
    nextOffset,
    kpi: addReopened(kpi.balancesReady ? kpi : addUpDebts(database, request, kpi, balances), reopened),
  };
}

/** The partners whom a user can name on a document, whether or not he may see their archive. */
export function listFinancePartners(
  database: Database,
  scope: CatalogScope,
  partnerType: PartnerType,
  keyword = '',
  { limit = PARTNER_LIST_PAGE_SIZE, ids, includesDeleted = false }: PartnerSearchOptions = {},
): readonly AdminPartnerItem[] {
  if (!mayPickPartners(scope, partnerType)) refuse(partnerType);
  const { request, items } = readPartners(database, scope, partnerType, {
    keyword,
    offset: 0,
    limit,
    ...(ids && { meant: ids, limit: ids.length }),
  });
  if (!includesDeleted) return items;
  const reopened = readReopened(database, scope, partnerType, request);
  // Money settles accounts, not stored value.
  return [...reopened.filter(({ balance }) => balance !== 0), ...items];
}

/** Deleted partners with something open come first, because nobody would look for them. */
function readReopened(
  database: Database,
  scope: CatalogScope,
  partnerType: PartnerType,
  { keyword = '', meant, tags = [] }: PartnerSelection,
): readonly AdminPartnerItem[] {
  if (tags.length > 0) return [];
  const wanted = trimSearch(keyword);
  const isSpelledIn = spellingTest(wanted);
  const isFound = (name: string): boolean =>
    wanted === '' || matchesTextContains(name, wanted) || isSpelledIn(spellPartner(name));
  return readReopenedAccounts(database, { ...scope, partnerType })
    .filter(({ id, name }) => (meant ? meant.includes(id) : isFound(name)))
    .map(({ id, name, balance, storedValue }) => ({
      id,
      partnerType,
      name,
      balance,
      phone: null,
      address: null,
      remark: null,
      ...(partnerType === 'customer' && { storedValueBalance: storedValue }),
      isDefaultWalkIn: false,
      isDeleted: true,
    }));
}

function addReopened(kpi: PartnerListKpi, reopened: readonly AdminPartnerItem[]): PartnerListKpi {
  const debts = reopened.map(({ balance }) => Math.max(0, balance));
  return {
    ...kpi,
    totalCount: kpi.totalCount + reopened.length,
    totalOwed: safeAdd(kpi.totalOwed, ...debts),
  };
}

function refuse(partnerType: PartnerType): never {
  throw new Error(`当前账号无权查看${PARTNER_NOUNS[partnerType]}档案`);
}

type PartnerSelection = Pick<PartnerListPageRequest, 'keyword' | 'meant' | 'tags' | 'offset' | 'limit'>;

function readPartners(
  database: Database,
  scope: CatalogScope,
  partnerType: PartnerType,
  selection: PartnerSelection,
) {
  const { tenantId, shopId } = scope;
  const { sortMode, balancesReady } = resolvePartnerListSortMode(database, tenantId);
  const request: PartnerListPageRequest = {
    ...selection,
    entity: ENTITY[partnerType],
    tenantId,
    shopId,
    sortMode,
    pinDefaultCustomer: partnerType === 'customer',
    allowPhoneSearch: mayViewPhones(scope, partnerType),
  };
  const { rows, hasMore, nextOffset, ...page } = searchPartnerPage(database, request);
  // An input method may write wide figures and letters.
  const keyword = selection.keyword?.normalize('NFKC').trim();
  if (rows.length === 0 && keyword !== selection.keyword)
    return readPartners(database, scope, partnerType, { ...selection, keyword });
  const balances = balancesReady
    ? page.balances
    : queryPartnerAccountBalances(database, { tenantId, shopId, partnerType });
  const items = describePartners(database, scope, partnerType, rows, balances);
  return { request, items, hasMore, nextOffset, balances };
}

/** While the balances are not ready, the sum of the list can't come from the database alone. */
function addUpDebts(
  database: Database,
  request: PartnerListPageRequest,
  { totalCount }: PartnerListKpi,
  balances: ReadonlyMap<string, number>,
): PartnerListKpi {
  const limit = Math.max(totalCount, MIN_SUM_LIMIT);
  const { rows } = searchPartnerPage(database, { ...request, offset: 0, limit });
  const debts = rows.map(({ id }) => Math.max(0, balances.get(id) ?? 0));
  return {
    totalCount: Math.max(totalCount, rows.length),
    totalOwed: safeAdd(...debts),
    balancesReady: false,
  };
}

function describePartners(
  database: Database,
  scope: CatalogScope,
  partnerType: PartnerType,
  partners: readonly PartnerRecord[],
  balances: ReadonlyMap<string, number>,
): AdminPartnerItem[] {
  const isCustomer = partnerType === 'customer';
  const ids = isCustomer ? partners.map(({ id }) => id) : [];
  const { tenantId, shopId } = scope;
  const assets = queryCustomerAssetBalancesByCustomerIds(database, tenantId, shopId, ids, 'stored_value');
  const showsContact = mayViewPartners(scope, partnerType);
  const showsPhone = mayViewPhones(scope, partnerType);
  return partners.map((partner) => {
    const { id, name, phone, address, remark } = partner;
    const balance = balances.get(id) ?? 0;
    const { storedValueLabel } = describePartnerBalanceDisplay(partnerType, balance);
    const isDefaultWalkIn = isCustomer && isDefaultCustomerByRecord(partner);
    return {
      id,
      partnerType,
      name,
      phone: (showsPhone && !isDefaultWalkIn && !isPlaceholderPhone(phone) && phone) || null,
      ...(!showsPhone && !isDefaultWalkIn && { isPhoneHidden: true as const }),
      address: (showsContact && address) || null,
      remark: (showsContact && remark) || null,
      balance,
      ...(storedValueLabel && { balanceLabel: storedValueLabel }),
      ...(isCustomer && { storedValueBalance: assets.get(id)?.stored_value ?? 0 }),
      isDefaultWalkIn,
    };
  });
}
