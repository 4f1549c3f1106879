import { matchesPermission } from '@marwinto/shared/access';
import { EMBEDDED_FINANCIAL_SOURCE_RULES } from '@marwinto/shared/finance';
import { sqlIdentifier } from '@marwinto/shared/text';
import { type DocumentCenterType, permittedDocumentCenterCategories } from '@marwinto/shared/vocabulary';
import {
  buildBaseOrderListQuery,
  buildDocumentListSourceSql,
  buildExpenseListQuery,
  buildInventoryCheckListQuery,
  buildInventoryTransferListQuery,
  buildPaymentListQuery,
  buildPurchaseReturnListQuery,
  buildReceiptListQuery,
  buildSalesExchangeListQuery,
  type DocumentListAnchor,
  type DocumentListFilter,
  type DocumentListOptions,
  type DocumentListQuery,
  type SqlFragment,
} from '../reads/index.ts';

/** All kinds of documents of a shop in one list, the newest first. */

export const DOCUMENT_TABLES = {
  sales: 'sales_orders',
  purchase: 'purchase_orders',
  salesReturn: 'sales_exchanges',
  purchaseReturn: 'purchase_returns',
  inventoryCheck: 'inventory_checks',
  inventoryTransfer: 'inventory_transfers',
  receipt: 'receipts',
  payment: 'payments',
  expense: 'expenses',
} as const satisfies Readonly<Record<DocumentCenterType, string>>;

export interface DocumentTimelineQuery {
  readonly tenantId: string;
  /** The sources of the list, one for each kind of document, in the order of the categories. */
  readonly sources: readonly (TimelineKind & { readonly query: DocumentListQuery })[];
  /** The money that was booked with a document shows only where the document itself doesn't. */
  readonly embeddedSettlementPolicy: 'hide-when-parent-matches';
}

export interface DocumentTimelineOptions
  extends Pick<DocumentListOptions, 'shopId' | 'startDate' | 'endDate' | 'hideVoided'> {
  readonly tenantId: string | undefined;
  readonly userId?: string | undefined;
  readonly permissions: readonly string[];
  readonly documentType?: DocumentCenterType | undefined;
  readonly searchText?: string | undefined;
}

interface TimelineKind {
  readonly documentType: DocumentCenterType;
  /** The user whose sales alone may show, in their receipts too, when he may not see those of others. */
  readonly salesOf?: string | undefined;
}

export interface TimelineSource extends TimelineKind {
  readonly spec: DocumentListFilter;
}

export interface DocumentTimelineAnchor extends DocumentListAnchor {
  readonly documentType: DocumentCenterType;
}

const TIMELINE_ORDER =
  'business_date DESC, created_at DESC, document_type COLLATE BINARY ASC, bill_no COLLATE BINARY DESC';

/** Undefined for a user who may see no kind of document. */
export function buildDocumentTimelineQuery(
  options: DocumentTimelineOptions,
): DocumentTimelineQuery | undefined {
  const { tenantId, permissions, documentType } = options;
  if (!tenantId) return undefined;
  const salesOf = ownSalesOnly(options);
  const categories = permittedDocumentCenterCategories(permissions).filter(
    ({ id }) => !documentType || id === documentType,
  );
  if (categories.length === 0) return undefined;
  return {
    tenantId,
    sources: categories.map(({ id }) => {
      const query = buildQueryOf(id, tenantId, options);
      if (!query) throw new Error(`Missing timeline query for ${id}`);
      return { documentType: id, query, ...(id === 'receipt' && { salesOf }) };
    }),
    embeddedSettlementPolicy: 'hide-when-parent-matches',
  };
}

function ownSalesOnly({ permissions, userId }: DocumentTimelineOptions): string | undefined {
  return matchesPermission(permissions, 'sensitive.order.view_others') ? undefined : userId;
}

function buildQueryOf(
  documentType: DocumentCenterType,
  tenantId: string,
  options: DocumentTimelineOptions,
): DocumentListQuery | undefined {
  const { searchText, shopId, permissions, startDate, endDate, hideVoided } = options;
  const common = {
    searchQuery: searchText,
    allowAsciiPinyin: true,
    permissions,
    startDate,
    endDate,
    hideVoided,
  };
  const ofShop = { ...common, shopId };
  const order = { ...ofShop, tenantId, isLatestOnly: true };
  switch (documentType) {
    case 'sales':
      return buildBaseOrderListQuery(DOCUMENT_TABLES.sales, {
        ...order,
        partnerMasterEntity: 'customers',
        detailTableName: 'sales_order_details',
        createdBy: ownSalesOnly(options),
      });
    case 'purchase':
      return buildBaseOrderListQuery(DOCUMENT_TABLES.purchase, {
        ...order,
        partnerMasterEntity: 'suppliers',
        detailTableName: 'purchase_order_details',
      });
    case 'salesReturn':
      return buildSalesExchangeListQuery(tenantId, ofShop);
    case 'purchaseReturn':
      return buildPurchaseReturnListQuery(tenantId, ofShop);
    case 'inventoryCheck':
      return buildInventoryCheckListQuery(tenantId, ofShop);
    case 'inventoryTransfer':
      return buildInventoryTransferListQuery({
        ...common,
        tenantId,
        direction: 'all',
        fromShopId: shopId,
        toShopId: shopId,
      });
    case 'receipt':
      return buildReceiptListQuery(tenantId, ofShop);
    case 'payment':
      return buildPaymentListQuery(tenantId, ofShop);
    case 'expense':
      return buildExpenseListQuery(tenantId, ofShop);
  }
}

export function assertTimelineSources(
  wantedTenantId: string | undefined,
  sources: readonly {
    readonly documentType: DocumentCenterType;
    readonly table: string;
    readonly tenantId: string;
  }[],
): void {
  const types = new Set(sources.map(({ documentType }) => documentType));
  const areValid = sources.every(
    ({ documentType, table, tenantId }) =>
      table === DOCUMENT_TABLES[documentType] && tenantId === wantedTenantId,
  );
  if (types.size !== sources.length || !areValid) throw new Error('Invalid timeline source scope');
}

export function buildDocumentTimelinePageSql(
  sources: readonly TimelineSource[],
  { offset, limit }: { readonly offset: number; readonly limit: number },
): SqlFragment {
  if (!Number.isSafeInteger(limit) || limit <= 0 || !Number.isSafeInteger(offset) || offset < 0) {
    throw new Error('Invalid timeline page');
  }
  // No kind can fill more of the page than this, so the older documents of a long history are never looked at.
  const reach = offset + limit + 1;
  const documents = selectEach(sources, (select, { spec }) => ({
    sql: `SELECT * FROM (${select.sql}
ORDER BY h.${sqlIdentifier(spec.dateColumn)} DESC, h.created_at DESC, h.bill_no COLLATE BINARY DESC LIMIT ?)`,
    params: [...select.params, reach],
  }));
  return {
    sql: `${documents.sql}\nORDER BY ${TIMELINE_ORDER} LIMIT ? OFFSET ?`,
    params: [...documents.params, limit + 1, offset],
  };
}

export function buildDocumentTimelineAnchorLookupSql(
  sources: readonly TimelineSource[],
  anchor: DocumentTimelineAnchor,
): SqlFragment {
  assertAnchor(anchor);
  const documents = selectEach(sources, (select) => ({
    sql: `${select.sql} AND h.bill_no = ?`,
    params: [...select.params, anchor.billNo],
  }));
  return {
    sql: `SELECT * FROM (${documents.sql}) WHERE document_type = ? LIMIT 1`,
    params: [...documents.params, anchor.documentType],
  };
}

/** Counts the documents before the anchor. */
export function buildDocumentTimelineAnchorPositionSql(
  sources: readonly TimelineSource[],
  anchor: DocumentTimelineAnchor,
): SqlFragment {
  assertAnchor(anchor);
  const { documentType, billNo, dateMs, createdAtMs } = anchor;
  const documents = selectEach(sources, (select, { spec }) => ({
    sql: `${select.sql} AND h.${sqlIdentifier(spec.dateColumn)} >= ?`,
    params: [...select.params, dateMs],
  }));
  return {
    sql: `SELECT COUNT(*) AS anchor_offset FROM (${documents.sql})
WHERE (business_date, created_at) > (?, ?) OR ((business_date, created_at) = (?, ?)
  AND (document_type < ? OR (document_type = ? AND bill_no COLLATE BINARY > ?)))`,
    params: [
      ...documents.params,
      dateMs,
      createdAtMs,
      dateMs,
      createdAtMs,
      documentType,
      documentType,
      billNo,
    ],
  };
}

function assertAnchor({ documentType }: DocumentTimelineAnchor): void {
  if (!documentType) throw new Error('Timeline anchor needs a document type');
}

/** One select for each kind of document, all with the same columns. */
function selectEach(
  sources: readonly TimelineSource[],
  complete: (select: SqlFragment, source: TimelineSource) => SqlFragment,
): SqlFragment {
  if (sources.length === 0) throw new Error('Timeline needs at least one authorized source');
  assertTimelineSources(
    sources[0]?.spec.tenantId,
    sources.map(({ documentType, spec }) => ({ documentType, ...spec })),
  );
  const selects = sources.map((source) => complete(selectDocuments(source, sources), source));
  return {
    sql: selects.map(({ sql }) => sql).join('\nUNION ALL\n'),
    params: selects.flatMap(({ params }) => params),
  };
}

function selectDocuments(
  { documentType, spec, salesOf }: TimelineSource,
  sources: readonly TimelineSource[],
): SqlFragment {
  const source = buildDocumentListSourceSql(spec);
  const visible = salesOf ? [isOfNoOtherSale(spec.tenantId, salesOf)] : [];
  const embedded = EMBEDDED_FINANCIAL_SOURCE_RULES.flatMap(
    ({ financialTable, sourceTable, referenceTypes }) => {
      const parent = sources.find((other) => other.spec.table === sourceTable);
      return financialTable === spec.table && parent ? [isEmbeddedIn(parent, referenceTypes)] : [];
    },
  );
  return {
    sql: [
      `SELECT ? AS document_type, h.bill_no AS bill_no, h.id AS record_id,
  h.${sqlIdentifier(spec.dateColumn)} AS business_date, h.created_at AS created_at ${source.sql}`,
      ...visible.map(({ sql }) => `AND ${sql}`),
      ...embedded.map(({ sql }) => `AND NOT ${sql}`),
    ].join('\n  '),
    params: [documentType, ...source.params, ...[...visible, ...embedded].flatMap(({ params }) => params)],
  };
}

const SALE_RECEIPT_TYPES = EMBEDDED_FINANCIAL_SOURCE_RULES.flatMap(
  ({ financialTable, sourceTable, referenceTypes }) =>
    financialTable === DOCUMENT_TABLES.receipt && sourceTable === DOCUMENT_TABLES.sales ? referenceTypes : [],
);

/** Leaves out receipts of other users' sales, because a receipt tells the customer and the amount. */
function isOfNoOtherSale(tenantId: string, userId: string): SqlFragment {
  return {
    sql: `(COALESCE(h.reference_type, '') NOT IN (${SALE_RECEIPT_TYPES.map(() => '?').join(', ')})
    OR EXISTS (SELECT 1 FROM ${DOCUMENT_TABLES.sales} s
      WHERE s.bill_no = h.reference_no AND +s.tenant_id = ? AND s.created_by = ?))`,
    params: [...SALE_RECEIPT_TYPES, tenantId, userId],
  };
}

/** The receipt or payment belongs to a document that is in the timeline itself. */
function isEmbeddedIn({ spec }: TimelineSource, referenceTypes: readonly string[]): SqlFragment {
  const parent = buildDocumentListSourceSql(spec, 'p');
  return {
    sql: `(COALESCE(h.reference_type, '') IN (${referenceTypes.map(() => '?').join(', ')})
    AND EXISTS (SELECT 1 ${parent.sql} AND p.bill_no = h.reference_no))`,
    params: [...referenceTypes, ...parent.params],
  };
}
