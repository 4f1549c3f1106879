import type { AnyRow, Database } from '@marwinto/object-store';
import {
  type PartnerEntity,
  type PartnerKeywordOptions,
  searchPartnersByKeyword,
} from '../text-search/index.ts';
import { BusinessReadContext } from './context.ts';
import type { DocumentListQuery } from './document-queries.ts';
import {
  buildDocumentListAnchorLookupSql,
  buildDocumentListAnchorPositionSql,
  type DocumentListAnchor,
  type DocumentListPage,
  type DocumentListPageSpec,
  readDocumentListPage,
} from './document-sql.ts';
import { resolveKeywordLines } from './line-keyword.ts';
import { pageEndsOf } from './page-ends.ts';

export const DOCUMENT_LIST_PAGE_SIZE = 50;

/** A few letters can mean hundreds of partners, and a list that left out some of their documents would not show it. */
const MAX_PARTNERS = 2000;

export interface DocumentListWindow {
  readonly offset: number;
  readonly limit: number;
  readonly anchor?: DocumentListAnchor | undefined;
}

export interface PartnerSearchMatch {
  readonly ids: readonly string[];
  readonly names: readonly string[];
}

const EMPTY_MATCH: PartnerSearchMatch = { ids: [], names: [] };

export function resolvePartnerHits(
  database: Database,
  { tenantId, keyword }: DocumentListQuery,
): PartnerSearchMatch {
  if (!keyword?.partnerMasterEntity || !keyword.partnerIdField || !keyword.partnerNameField)
    return EMPTY_MATCH;
  const { partnerMasterEntity, text, allowAsciiPinyin, allowPhoneSearch } = keyword;
  const options = { allowAsciiPinyin, allowPhoneSearch };
  return fetchPartnersByPinyinKeyword(database, tenantId, partnerMasterEntity, text, options);
}

export function fetchPartnersByPinyinKeyword(
  database: Database,
  tenantId: string,
  entity: PartnerEntity,
  keyword: string,
  options: Omit<PartnerKeywordOptions, 'limit'> = {},
): PartnerSearchMatch {
  const partners = searchPartnersByKeyword(database, tenantId, entity, keyword, {
    ...options,
    limit: MAX_PARTNERS,
  });
  return { ids: partners.map(({ id }) => id), names: partners.map(({ name }) => name) };
}

export function toPageSpec(
  { keyword, ...source }: DocumentListQuery,
  { offset, limit }: DocumentListWindow,
  { ids, names }: PartnerSearchMatch,
): DocumentListPageSpec {
  return {
    ...source,
    offset,
    limit,
    ...(keyword && { keyword: { ...keyword, partnerIds: ids, partnerNames: names } }),
  };
}

export function fetchDocumentListPage(
  database: Database,
  query: DocumentListQuery,
  window: DocumentListWindow,
  reads?: BusinessReadContext,
): Promise<DocumentListPage> {
  reads?.assertActive(database);
  return (reads ?? new BusinessReadContext(database)).withConsistentRead(() => {
    if (!query.tenantId || window.limit <= 0) return { rows: [], hasMore: false, nextOffset: window.offset };
    const spec = withKeywordLines(database, toPageSpec(query, window, resolvePartnerHits(database, query)));
    const limit = window.anchor ? reachAnchor(database, spec, window.anchor) : spec.limit;
    const ends = pageEndsOf(database, query);
    const page = readDocumentListPage(database, { ...spec, limit, after: ends.find(spec.offset) });
    const last = page.rows.at(-1);
    if (last) ends.remember(page.nextOffset, positionOf(last, spec));
    return page;
  });
}

function positionOf(row: Readonly<AnyRow>, { dateColumn }: DocumentListPageSpec): DocumentListAnchor {
  return {
    billNo: String(row.bill_no),
    dateMs: Number(row[dateColumn]),
    createdAtMs: Number(row.created_at),
  };
}

export function withKeywordLines(database: Database, spec: DocumentListPageSpec): DocumentListPageSpec {
  const { tenantId, keyword } = spec;
  if (!keyword) return spec;
  return { ...spec, keyword: { ...keyword, detailTables: resolveKeywordLines(database, tenantId, keyword) } };
}

/** The size of a first page that goes on past the anchor, wherever that stands. */
function reachAnchor(database: Database, spec: DocumentListPageSpec, anchor: DocumentListAnchor): number {
  if (spec.offset !== 0) return spec.limit;
  const lookup = buildDocumentListAnchorLookupSql(spec, anchor);
  const listed = database.storage.first<DocumentListAnchor>(lookup.sql, lookup.params);
  const position = buildDocumentListAnchorPositionSql(spec, listed ?? anchor);
  const row = database.storage.first<{ anchor_offset: number }>(position.sql, position.params);
  return Math.max(spec.limit, (row?.anchor_offset ?? 0) + DOCUMENT_LIST_PAGE_SIZE);
}
