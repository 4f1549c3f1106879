import { type Database, eq, type RowOf } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  DocumentListPage,
  InventoryTransferListItem,
  ListOptions,
} from '@marwinto/shared/bridge';
import {
  fetchByTenantAndFieldChunks,
  type InventoryTransfer,
  InventoryTransferDetail,
} from '../../database/index.ts';
import {
  buildInventoryTransferListQuery,
  fetchDocumentListPage,
  isCancelledRow,
  loadLineGoods,
  resolveAdminDayRange,
  resolveAdminListWindow,
} from '../../reads/index.ts';
import { readTransferShops } from '../transfers/index.ts';

/** What the shop has sent and received, the newest first. Who may not see transfers sees none. */
export async function listInventoryTransfersPage(
  database: Database,
  scope: CatalogScope,
  keyword = '',
  options: ListOptions = {},
): Promise<DocumentListPage<InventoryTransferListItem>> {
  const { tenantId, shopId, permissions } = scope;
  const window = resolveAdminListWindow(options);
  const empty = { items: [], hasMore: false, nextOffset: window.offset };
  if (!matchesPermission(permissions, 'goods.inventory_transfer.view')) return empty;
  const query = buildInventoryTransferListQuery({
    ...resolveAdminDayRange(options.startDay, options.endDay),
    tenantId,
    direction: 'all',
    fromShopId: shopId,
    toShopId: shopId,
    searchQuery: keyword,
    hideVoided: options.hideVoided,
  });
  if (!query) return empty;
  const { rows, ...page } = await fetchDocumentListPage(database, query, window);
  const transfers = rows as readonly RowOf<InventoryTransfer>[];
  return { ...page, items: transfers.length === 0 ? [] : toItems(database, scope, transfers) };
}

function toItems(
  database: Database,
  { tenantId, shopId, permissions }: CatalogScope,
  transfers: readonly RowOf<InventoryTransfer>[],
): InventoryTransferListItem[] {
  const shopNames = new Map(readTransferShops(database, tenantId).map(({ id, name }) => [id, name]));
  const billNos = transfers.map((transfer) => transfer.bill_no);
  const details = fetchByTenantAndFieldChunks(
    database,
    InventoryTransferDetail,
    tenantId,
    'bill_no',
    billNos,
    [eq('is_latest', true), eq('is_deleted', false)],
  ).sort((left, right) => left.sort_order - right.sort_order);
  const detailsByBill = Map.groupBy(details, (detail) => detail.bill_no);
  const goodsOf = loadLineGoods(database, tenantId, details);
  const mayVoid = matchesPermission(permissions, 'goods.inventory_transfer.void');

  return transfers.map((transfer) => {
    const { bill_no: billNo, event_type: eventType } = transfer;
    const { source_shop_id: sourceShopId, target_shop_id: targetShopId } = transfer;
    const isSynced = transfer._status === 'synced';
    return {
      billNo,
      billDate: transfer.bill_date,
      sourceShopId,
      sourceShopName: shopNames.get(sourceShopId) ?? sourceShopId,
      targetShopId,
      targetShopName: shopNames.get(targetShopId) ?? targetShopId,
      totalQuantity: transfer.total_quantity,
      totalLines: transfer.total_lines,
      eventType,
      cancelled: isCancelledRow(transfer),
      synced: isSynced,
      canVoid: mayVoid && eventType === 'created' && isSynced && sourceShopId === shopId,
      remark: transfer.remark || null,
      lines: (detailsByBill.get(billNo) ?? []).map((detail) => ({
        ...goodsOf(detail),
        skuBusinessId: detail.sku_business_id,
        quantity: detail.quantity,
      })),
    };
  });
}
