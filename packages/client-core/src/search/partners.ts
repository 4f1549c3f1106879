import { type Database, eq } from '@marwinto/object-store';
import { safeAdd } from '@marwinto/shared/money';
import { fetchPartnerAccountProjectionReadiness, queryPartnerAccountBalances } from '../reads/index.ts';
import { filterPartnersByTags, type PartnerRecord, sortMaterializedPartners } from './partner-order.ts';
import { fetchLiteralPartners, recallPartnersForKeyword } from './partner-recall.ts';
import {
  buildPartnerListKpiSql,
  buildPartnerListPageSql,
  PARTNER_TYPE,
  type PartnerListFilterOptions,
  type PartnerListPageOptions,
  type PartnerListSortMode,
} from './partner-sql.ts';
import { isVoiceSearch } from './sessions.ts';

export const PARTNER_LIST_PAGE_SIZE = 50;

export interface PartnerListPageRequest extends PartnerListPageOptions {
  readonly inputSource?: string | undefined;
}

export interface PartnerListPage {
  readonly rows: readonly PartnerRecord[];
  /** What the page read for each of its partners. */
  readonly balances: ReadonlyMap<string, number>;
  readonly nextOffset: number;
  readonly hasMore: boolean;
}

export interface PartnerListKpi {
  readonly totalCount: number;
  /** In yuan. */
  readonly totalOwed: number;
  readonly balancesReady: boolean;
}

interface PartnerPageRow {
  readonly id: string;
  readonly balance: number;
}

interface PrimaryPage {
  readonly rows: readonly PartnerPageRow[];
  readonly hasMore: boolean;
}

/** While the balances are not ready, the newest partners come first. */
export function resolvePartnerListSortMode(
  database: Database,
  tenantId: string,
): { readonly sortMode: PartnerListSortMode; readonly balancesReady: boolean } {
  const { useProjectionTable } = fetchPartnerAccountProjectionReadiness(database, tenantId);
  return { sortMode: useProjectionTable ? 'debtDesc' : 'dbDefault', balancesReady: useProjectionTable };
}

export function searchPartnerPage(database: Database, request: PartnerListPageRequest): PartnerListPage {
  const page = resolvePrimaryPartnerPage(database, { ...request, keyword: request.keyword?.trim() ?? '' });
  const ids = page.rows.map(({ id }) => id);
  const rows = fetchPartnersByOrderedIds(database, request, ids);
  return {
    rows,
    balances: new Map(page.rows.map(({ id, balance }) => [id, balance])),
    nextOffset: request.offset + rows.length,
    hasMore: page.hasMore,
  };
}

type KeywordRequest<Request> = Request & { readonly keyword: string };

function resolvePrimaryPartnerPage(
  database: Database,
  request: KeywordRequest<PartnerListPageRequest>,
): PrimaryPage {
  if (isVoiceSearch(request.inputSource) && request.keyword !== '') {
    return paginateMaterializedPartners(database, request);
  }
  const statement = buildPartnerListPageSql(request);
  const rows = statement && database.storage.all<PartnerPageRow>(statement.sql, statement.params);
  if (!rows || literalSqlMissedKeyword(request.keyword, rows.length)) {
    return paginateMaterializedPartners(database, request);
  }
  return { rows: rows.slice(0, request.limit), hasMore: rows.length > request.limit };
}

function literalSqlMissedKeyword(keyword: string, found: number): boolean {
  return keyword !== '' && found === 0;
}

function fetchPartnersByOrderedIds(
  database: Database,
  { entity, tenantId }: PartnerListPageRequest,
  ids: readonly string[],
): readonly PartnerRecord[] {
  const rows = database
    .collectionNamed(entity)
    .query(eq('tenant_id', tenantId), eq('is_deleted', false), { type: 'oneOf', column: 'id', values: ids })
    .rows() as unknown as readonly PartnerRecord[];
  const byId = new Map(rows.map((row) => [row.id, row]));
  return ids.flatMap((id) => byId.get(id) ?? []);
}

/** For keywords that the list's own statement can't look for, or doesn't find. */
function paginateMaterializedPartners(
  database: Database,
  request: KeywordRequest<PartnerListPageRequest>,
): PrimaryPage {
  const { entity, tenantId, shopId, offset, limit } = request;
  const balances =
    request.sortMode === 'debtDesc'
      ? queryPartnerAccountBalances(database, { tenantId, shopId, partnerType: PARTNER_TYPE[entity] })
      : new Map<string, number>();
  const { literal, others } = recallMaterialized(database, request);
  const ordered = [literal, others].flatMap((group) => sortMaterializedPartners(group, request, balances));
  return {
    rows: ordered.slice(offset, offset + limit).map(({ id }) => ({ id, balance: balances.get(id) ?? 0 })),
    hasMore: ordered.length > offset + limit,
  };
}

function recallMaterialized(
  database: Database,
  request: KeywordRequest<PartnerListFilterOptions> & { readonly inputSource?: string | undefined },
): { readonly literal: readonly PartnerRecord[]; readonly others: readonly PartnerRecord[] } {
  const { entity, tenantId, keyword, tags, allowPhoneSearch } = request;
  const hits = fetchLiteralPartners(database, tenantId, entity, keyword, { allowPhoneSearch });
  const literal = filterPartnersByTags(entity, hits, tags);
  const recalled = filterPartnersByTags(entity, recallPartnersForKeyword(database, request, literal), tags);
  const literalIds = new Set(literal.map(({ id }) => id));
  return { literal, others: recalled.filter(({ id }) => !literalIds.has(id)) };
}

export function fetchPartnerListKpi(
  database: Database,
  options: PartnerListFilterOptions & { readonly inputSource?: string | undefined },
): PartnerListKpi {
  const { balancesReady } = resolvePartnerListSortMode(database, options.tenantId);
  const request = { ...options, keyword: options.keyword?.trim() ?? '' };
  if (!isVoiceSearch(options.inputSource) || request.keyword === '') {
    const statement = buildPartnerListKpiSql({ ...request, balancesReady });
    const kpi =
      statement &&
      database.storage.first<Omit<PartnerListKpi, 'balancesReady'>>(statement.sql, statement.params);
    if (kpi && !literalSqlMissedKeyword(request.keyword, kpi.totalCount)) return { ...kpi, balancesReady };
  }
  return fetchPartnerListKpiMaterialized(database, request, balancesReady);
}

function fetchPartnerListKpiMaterialized(
  database: Database,
  request: KeywordRequest<PartnerListFilterOptions>,
  balancesReady: boolean,
): PartnerListKpi {
  const { entity, tenantId, shopId } = request;
  const { literal, others } = recallMaterialized(database, request);
  const partners = [...literal, ...others];
  if (!balancesReady) return { totalCount: partners.length, totalOwed: 0, balancesReady };
  const balances = queryPartnerAccountBalances(database, {
    tenantId,
    shopId,
    partnerType: PARTNER_TYPE[entity],
  });
  const totalOwed = safeAdd(...partners.map(({ id }) => Math.max(0, balances.get(id) ?? 0)));
  return { totalCount: partners.length, totalOwed, balancesReady };
}
