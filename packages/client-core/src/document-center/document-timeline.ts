import type { Database } from '@marwinto/object-store';
import {
  HIDDEN_VALUE,
  matchesPermission,
  PURCHASE_PRICE_PERMISSION,
  SENSITIVE_INVENTORY_VIEW_PERMISSION,
} from '@marwinto/shared/access';
import type {
  CatalogScope,
  DocKind,
  TimelineDocumentRow,
  TimelineOptions,
  TimelinePage,
} from '@marwinto/shared/bridge';
import { localDayKey, toDate } from '@marwinto/shared/calendar';
import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import { safeSubtract } from '@marwinto/shared/money';
import {
  type DocumentCenterType,
  documentCenterTypeLabel,
  formatExpenseTypeLabel,
} from '@marwinto/shared/vocabulary';
import { resolveAdminDayRange, resolveAdminListWindow } from '../reads/index.ts';
import type { DocumentCardData } from './document-card.ts';
import {
  buildDocumentTimelineRows,
  type DocumentTimelineDocument,
  fetchDocumentTimelinePage,
} from './timeline.ts';
import { buildDocumentTimelineQuery } from './timeline-sql.ts';

const DOCUMENT_TYPE_TO_PRINT_KIND: Readonly<Record<DocumentCenterType, DocKind>> = {
  sales: 'salesOrder',
  purchase: 'purchaseOrder',
  salesReturn: 'salesExchange',
  purchaseReturn: 'purchaseReturn',
  inventoryCheck: 'inventoryCheck',
  inventoryTransfer: 'inventoryTransfer',
  receipt: 'receipt',
  payment: 'payment',
  expense: 'expense',
};

/** The documents whose totals reveal what goods cost. */
const PURCHASES: ReadonlySet<DocumentCenterType> = new Set(['purchase', 'purchaseReturn']);

/** All documents of the shop that the user may see, under the headings of their days. */
export async function listDocumentTimelineAdmin(
  database: Database,
  { tenantId, shopId, userId, permissions }: CatalogScope,
  options: Partial<TimelineOptions> = {},
): Promise<TimelinePage> {
  const { documentType, keyword = '', hideVoided = false, startDay, endDay } = options;
  const window = resolveAdminListWindow(options);
  const query = buildDocumentTimelineQuery({
    tenantId,
    shopId,
    userId,
    permissions,
    documentType,
    hideVoided,
    searchText: keyword.trim(),
    ...resolveAdminDayRange(startDay, endDay),
  });
  if (!query) return { rows: [], hasMore: false, nextOffset: window.offset };
  const { rows, hasMore, nextOffset } = await fetchDocumentTimelinePage(database, query, window);
  const showsCosts = matchesPermission(permissions, PURCHASE_PRICE_PERMISSION);
  const showsStock = matchesPermission(permissions, SENSITIVE_INVENTORY_VIEW_PERMISSION);
  return {
    rows: buildDocumentTimelineRows(rows).map((row) => {
      if (row.kind === 'date') return row;
      const document = toDocumentRow(row, showsStock);
      return showsCosts || !PURCHASES.has(document.documentType) ? document : { ...document, amount: null };
    }),
    hasMore,
    nextOffset,
  };
}

function toDocumentRow(document: DocumentTimelineDocument, showsStock: boolean): TimelineDocumentRow {
  const { id, documentType, billNo, businessDate, fields, isVoidedOriginal } = document;
  const typeLabel = documentCenterTypeLabel(documentType);
  const partnerName = fields.customerName ?? fields.supplierName ?? fields.payee ?? null;
  return {
    kind: 'document',
    id,
    documentType,
    typeLabel,
    printDocKind: DOCUMENT_TYPE_TO_PRINT_KIND[documentType],
    billNo,
    businessDateIso: toDate(businessDate)?.toISOString() ?? '',
    dayKey: localDayKey(businessDate) ?? '',
    partnerName,
    amount: resolveTimelineAmount(documentType, fields),
    summaryText: resolveTimelineSummaryText(documentType, fields, partnerName || typeLabel, showsStock),
    remark: fields.remark ?? null,
    isVoided: isVoidedOriginal || isDocumentTerminalCancelled(fields),
  };
}

function resolveTimelineAmount(documentType: DocumentCenterType, fields: DocumentCardData): number | null {
  const { finalAmount, totalAmount, netAmount, outTotalAmount, returnTotalAmount } = fields;
  switch (documentType) {
    case 'sales':
    case 'purchase':
      return finalAmount ?? totalAmount ?? null;
    case 'purchaseReturn':
      return totalAmount ?? finalAmount ?? null;
    case 'salesReturn': {
      const isUnknown = outTotalAmount === undefined && returnTotalAmount === undefined;
      const goods = isUnknown ? null : safeSubtract(outTotalAmount ?? 0, returnTotalAmount ?? 0);
      return netAmount ?? finalAmount ?? goods;
    }
    case 'receipt':
    case 'payment':
    case 'expense':
      return fields.amount ?? null;
    default:
      return null;
  }
}

function resolveTimelineSummaryText(
  documentType: DocumentCenterType,
  fields: DocumentCardData,
  common: string,
  showsStock: boolean,
): string {
  switch (documentType) {
    case 'inventoryCheck':
      return `盘盈亏 ${showsStock ? (fields.diffQuantity ?? 0) : HIDDEN_VALUE}`;
    case 'inventoryTransfer': {
      const { sourceShopName = '调出门店', targetShopName = '调入门店', totalQuantity = 0 } = fields;
      return `${sourceShopName} → ${targetShopName} · ${totalQuantity}`;
    }
    case 'expense':
      return fields.expenseType ? formatExpenseTypeLabel(fields.expenseType) : common;
    default:
      return common;
  }
}
