/*
 * Reads one page of documents of several kinds, merged into a single order, and prepares it for
 * display. A first SQL statement finds kind, number, record id and dates; the full rows are then
 * read kind by kind and put back in the order found. On the way each document gains its settled
 * amount and status, its voided mark, its exchange counts and its shop names. All of this happens
 * inside one consistent read, so the steps see the same data. Day headings are added by a separate
 * function that needs no database.
 */
import { type AnyRow, type Database, eq } from '@marwinto/object-store';
import { formatLocalDayChapterLabel, localDayKey } from '@marwinto/shared/calendar';
import { resolveEffectiveDocumentStatus } from '@marwinto/shared/finance';
import { getReversedFlowVoidedRule } from '@marwinto/shared/tables';
import type { DocumentCenterType } from '@marwinto/shared/vocabulary';
import {
  fetchByTenantAndFieldChunks,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  Shop,
} from '../database/index.ts';
import {
  BusinessReadContext,
  buildExchangeQuantityMapFromDetails,
  DOCUMENT_LIST_PAGE_SIZE,
  type DocumentListQuery,
  type ExchangePieces,
  hydrateInOrder,
  loadDocumentSettlementFactsBatch,
  type PartnerSearchMatch,
  projectCurrentBusinessRows,
  resolvePartnerHits,
  type SettledHeader,
  toPageSpec,
  withKeywordLines,
} from '../reads/index.ts';
import { type DocumentCardData, toDocumentCardData } from './document-card.ts';
import {
  assertTimelineSources,
  buildDocumentTimelineAnchorLookupSql,
  buildDocumentTimelineAnchorPositionSql,
  buildDocumentTimelinePageSql,
  DOCUMENT_TABLES,
  type DocumentTimelineAnchor,
  type DocumentTimelineQuery,
  type TimelineSource,
} from './timeline-sql.ts';

/**
 * The offset counts documents in the merged order, not within one kind. The anchor matters only at
 * offset 0, where it can make the page longer than the limit.
 */
export interface DocumentTimelineWindow {
  readonly offset: number;
  readonly limit: number;
  /** A document that the first page must reach. */
  readonly anchor?: DocumentTimelineAnchor | undefined;
}

export interface DocumentTimelineDocument {
  readonly kind: 'document';
  /**
   * Joins kind and number, as in sales:SO1, because two kinds may use the same bill number. The
   * database id of the row is kept apart in recordId.
   */
  readonly id: string;
  readonly documentType: DocumentCenterType;
  readonly billNo: string;
  readonly recordId: string;
  readonly businessDate: Date;
  readonly createdAt: Date;
  readonly fields: DocumentCardData;
  /** A receipt, payment or expense that a reversal has voided. */
  readonly isVoidedOriginal: boolean;
  readonly pieceCounts?: ExchangePieces | undefined;
}

export interface DocumentTimelineDateRow {
  readonly kind: 'date';
  readonly id: string;
  readonly dayKey: string;
  readonly label: string;
}

export interface DocumentTimelinePage {
  readonly rows: readonly DocumentTimelineDocument[];
  readonly hasMore: boolean;
  /**
   * The offset plus the rows actually returned, which stays right when an anchor has stretched the
   * page beyond the requested limit.
   */
  readonly nextOffset: number;
}

/**
 * One row of the merged list, with dates as numbers. It holds just enough to order a document and
 * to find its full row later.
 */
interface DocumentTimelineMetadata {
  readonly document_type: DocumentCenterType;
  readonly bill_no: string;
  readonly record_id: string;
  readonly business_date: number;
  readonly created_at: number;
}

/** The documents whose paid amount and status follow from their settlement. */
const TIMELINE_SETTLEMENT_TABLES = {
  sales: 'sales_orders',
  purchase: 'purchase_orders',
  salesReturn: 'sales_exchanges',
} as const;

export function fetchDocumentTimelinePage(
  database: Database,
  query: DocumentTimelineQuery,
  window: DocumentTimelineWindow,
  reads?: BusinessReadContext,
): Promise<DocumentTimelinePage> {
  // A read context handed in must still be active for this database. Without one, a context is
  // made for this call alone.
  reads?.assertActive(database);
  return (reads ?? new BusinessReadContext(database)).withConsistentRead(() => {
    const { offset } = window;
    // Nothing to read is not an error: the page is empty and the offset stays where it was, so a
    // limit of 0 at offset 4 returns nextOffset 4.
    if (!query.tenantId || window.limit <= 0 || query.sources.length === 0) {
      return { rows: [], hasMore: false, nextOffset: offset };
    }
    assertTimelineSources(
      query.tenantId,
      query.sources.map(({ documentType, query }) => ({ documentType, ...query })),
    );
    const hitsOf = rememberPartnerHits(database);
    const sources = query.sources.map(({ query, ...kind }) => ({
      ...kind,
      spec: withKeywordLines(database, toPageSpec(query, window, hitsOf(query))),
    }));
    // Settled before the page SQL is built, since the same number limits the statement, cuts the
    // result and decides hasMore.
    const limit = window.anchor ? reachAnchor(database, sources, window, window.anchor) : window.limit;
    const { sql, params } = buildDocumentTimelinePageSql(sources, { offset, limit });
    // A result longer than the limit shows that more documents follow. The surplus is cut off
    // before hydration, so no full row is read for it.
    const found = database.storage.all<DocumentTimelineMetadata>(sql, params);
    const rows = hydrate(database, query, found.slice(0, limit));
    return { rows, hasMore: found.length > limit, nextOffset: offset + rows.length };
  });
}

/** Several kinds of documents name the same partners, who are searched once for all. */
function rememberPartnerHits(database: Database): (query: DocumentListQuery) => PartnerSearchMatch {
  // Hits are remembered by partner entity alone. Within one call, queries that name the same
  // entity must therefore carry the same search text, or the later one would get the hits of the
  // first. The map lives for one page only.
  const found = new Map<unknown, PartnerSearchMatch>();
  return (query) => {
    const entity = query.keyword?.partnerMasterEntity;
    const hits = found.get(entity) ?? resolvePartnerHits(database, query);
    found.set(entity, hits);
    return hits;
  };
}

/** The size of a first page that goes on past the anchor, wherever that stands. */
function reachAnchor(
  database: Database,
  sources: readonly TimelineSource[],
  { offset, limit }: DocumentTimelineWindow,
  anchor: DocumentTimelineAnchor,
): number {
  // Only the first page stretches. Later pages start from the nextOffset it returned and keep
  // their plain limit.
  if (offset !== 0) return limit;
  // Position depends on the dates, and those in the anchor may be out of date. The stored dates
  // replace them when the document is found; otherwise the anchor's own dates decide where it
  // would stand.
  const lookup = buildDocumentTimelineAnchorLookupSql(sources, anchor);
  const listed = database.storage.first<DocumentTimelineMetadata>(lookup.sql, lookup.params);
  const position = buildDocumentTimelineAnchorPositionSql(
    sources,
    listed ? { ...anchor, dateMs: listed.business_date, createdAtMs: listed.created_at } : anchor,
  );
  const row = database.storage.first<{ anchor_offset: number }>(position.sql, position.params);
  // Adds a whole list page to the anchor's position, so an anchor_offset of 6 asks for 6 plus
  // DOCUMENT_LIST_PAGE_SIZE. Without a position it counts as 0, and the result is never below the
  // requested limit.
  return Math.max(limit, (row?.anchor_offset ?? 0) + DOCUMENT_LIST_PAGE_SIZE);
}

/** Reads the documents on a page, each kind at once. */
function hydrate(
  database: Database,
  query: DocumentTimelineQuery,
  page: readonly DocumentTimelineMetadata[],
): readonly DocumentTimelineDocument[] {
  const { tenantId } = query;
  // Grouping lets each kind be read in one batch but loses the order between kinds. The documents
  // map restores it at the end. It is keyed by record id alone, so ids must differ between kinds
  // too.
  const keysByType = Map.groupBy(page, ({ document_type }) => document_type);
  const documents = new Map<string, DocumentTimelineDocument>();
  for (const { documentType, query: source } of query.sources) {
    const keys = keysByType.get(documentType);
    if (!keys) continue;
    const ids = keys.map(({ record_id }) => record_id);
    const rows = hydrateInOrder(database, source, ids);
    // A listed document that can't be read fails the whole page. Leaving it out silently would
    // lower nextOffset, and the following page would start too early.
    if (rows.length < ids.length) throw new Error(`Incomplete timeline page: ${documentType}`);

    // A source that already excludes voided rows has none to mark, which saves the second look.
    const voided = source.excludeVoided
      ? new Set()
      : findVoidedOriginals(database, tenantId, source.table, rows);
    const pieces = documentType === 'salesReturn' ? loadExchangePieces(database, tenantId, rows) : undefined;
    // Loads the settlement of all rows of this kind once; the function it returns is then applied
    // to each card without further reads.
    const settle = settlementOf(database, tenantId, documentType, rows);
    for (const row of rows) {
      const fields = settle(toDocumentCardData(documentType, row));
      documents.set(row.id, {
        kind: 'document',
        id: `${documentType}:${fields.billNo}`,
        documentType,
        billNo: fields.billNo,
        recordId: row.id,
        businessDate: fields.date,
        createdAt: fields.createdAt,
        fields,
        isVoidedOriginal: voided.has(row.id),
        ...(pieces && { pieceCounts: pieces.get(fields.billNo) }),
      });
    }
  }
  // Walks the list as the SQL ordered it, so documents of different kinds interleave again.
  const ordered = page.flatMap(({ record_id }) => documents.get(record_id) ?? []);
  return nameShops(database, tenantId, ordered);
}

/** The rows that a reversal has voided, without the reversals themselves. */
function findVoidedOriginals(
  database: Database,
  tenantId: string,
  table: string,
  rows: readonly Readonly<AnyRow>[],
): ReadonlySet<unknown> {
  // Tables without a reversal rule have no voided originals. For the others, the projection to
  // current business rows drops what a reversal has cancelled, and the prefix test keeps the
  // reversals themselves out: RCT-9 is marked, RCT-CAN-9 is not.
  const rule = getReversedFlowVoidedRule(table);
  if (!rule) return new Set();
  const effective = new Set(projectCurrentBusinessRows(database, tenantId, table, rows).map(({ id }) => id));
  return new Set(
    rows
      .filter(({ id, bill_no }) => !effective.has(id) && !String(bill_no).startsWith(rule.reversePrefix))
      .map(({ id }) => id),
  );
}

/**
 * Counts only the latest, undeleted detail lines. The result is keyed by bill number, and an
 * exchange that is not in the map has its pieceCounts undefined.
 */
function loadExchangePieces(
  database: Database,
  tenantId: string,
  exchanges: readonly Readonly<AnyRow>[],
): ReadonlyMap<string, ExchangePieces> {
  const billNos = exchanges.map(({ bill_no }) => String(bill_no));
  const current = [eq('is_latest', true), eq('is_deleted', false)] as const;
  return buildExchangeQuantityMapFromDetails(
    fetchByTenantAndFieldChunks(database, SalesExchangeReturnDetail, tenantId, 'bill_no', billNos, current),
    fetchByTenantAndFieldChunks(database, SalesExchangeOutDetail, tenantId, 'bill_no', billNos, current),
  );
}

function settlementOf(
  database: Database,
  tenantId: string,
  documentType: DocumentCenterType,
  rows: readonly Readonly<AnyRow>[],
): (card: DocumentCardData) => DocumentCardData {
  // Kinds without settlement keep their stored status, and a missing paid amount becomes 0.
  if (!isSettled(documentType)) return (card) => ({ ...card, paidAmount: card.paidAmount ?? 0 });
  const facts = loadDocumentSettlementFactsBatch({
    database,
    tenantId,
    table: TIMELINE_SETTLEMENT_TABLES[documentType],
    // The rows were read from that table.
    headers: rows as unknown as readonly SettledHeader[],
    includeEmbeddedCash: false,
  });
  return (card) => {
    // The amount from the settlement facts wins over the one stored on the document. A settled
    // amount of 0 counts as known and is not replaced by the stored one.
    const paidAmount = facts.get(card.billNo)?.settled ?? card.paidAmount ?? 0;
    // The status is worked out after the paid amount because it compares the two. An exchange is
    // measured by its net amount, which can be negative; sales and purchases by their final
    // amount.
    const status = resolveEffectiveDocumentStatus({
      status: card.status,
      cancelledAt: card.cancelledAt,
      documentType: DOCUMENT_TABLES[documentType],
      totalAmount: (documentType === 'salesReturn' ? card.netAmount : card.finalAmount) ?? 0,
      settledAmount: paidAmount,
    });
    return { ...card, paidAmount, status };
  };
}

/**
 * Narrows the type as well, so that the settlement table can be looked up by document type without
 * a cast.
 */
function isSettled(
  documentType: DocumentCenterType,
): documentType is keyof typeof TIMELINE_SETTLEMENT_TABLES {
  return Object.hasOwn(TIMELINE_SETTLEMENT_TABLES, documentType);
}

function nameShops(
  database: Database,
  tenantId: string,
  documents: readonly DocumentTimelineDocument[],
): readonly DocumentTimelineDocument[] {
  // Collects both shops of every document first, so the names come from one batched read instead
  // of one per document.
  const ids = documents.flatMap(({ fields }) => [fields.sourceShopId, fields.targetShopId]);
  // Deleted shops are not read. Their id stays on the document while the name is undefined, and
  // the display has to cope with that.
  const shops = fetchByTenantAndFieldChunks(database, Shop, tenantId, 'id', ids, [eq('is_deleted', false)]);
  const names = new Map(shops.map(({ id, name }) => [id, name]));
  return documents.map((document) => {
    const { fields } = document;
    if (!fields.sourceShopId && !fields.targetShopId) return document;
    const sourceShopName = names.get(fields.sourceShopId ?? '');
    const targetShopName = names.get(fields.targetShopId ?? '');
    return { ...document, fields: { ...fields, sourceShopName, targetShopName } };
  });
}

/** Puts a heading before the documents of each day. One with an impossible date must not hide the others. */
export function buildDocumentTimelineRows(
  documents: readonly DocumentTimelineDocument[],
  now: Date = new Date(),
): readonly (DocumentTimelineDateRow | DocumentTimelineDocument)[] {
  // Starts undefined, so the first document gets a heading too. The documents must arrive in day
  // order: a day that came up twice would get two headings with the same id.
  let currentDay: string | undefined;
  return documents.flatMap((document) => {
    const dayKey = localDayKey(document.businessDate) ?? '';
    if (dayKey === currentDay) return [document];
    currentDay = dayKey;
    // Only 今天 and 昨天 are taken from the shared label. Any other day shows its key, such as
    // 2026-05-02, and a date without a usable key is headed 日期无效.
    const chapter = formatLocalDayChapterLabel(document.businessDate, now);
    const label = chapter === '今天' || chapter === '昨天' ? chapter : dayKey || '日期无效';
    return [{ kind: 'date' as const, id: `date:${dayKey}`, dayKey, label }, document];
  });
}
