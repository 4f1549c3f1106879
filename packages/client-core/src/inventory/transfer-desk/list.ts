import type { Database, RowOf } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  DocumentListPage,
  InventoryTransferListItem,
  ListOptions,
} from '@marwinto/shared/bridge';
import { type InventoryTransfer, InventoryTransferDetail } from '../../database/index.ts';
import {
  buildInventoryTransferListQuery,
  isCancelledRow,
  loadListedLines,
  readDeskListPage,
  resolveAdminDayRange,
} from '../../reads/index.ts';
import { readTransferShops } from '../transfers/index.ts';

/** The transfers that the shop has sent and received, the newest first. A user who may not see them gets none. */
export async function listInventoryTransfersPage(
  database: Database,
  scope: CatalogScope,
  keyword = '',
  options: ListOptions = {},
): Promise<DocumentListPage<InventoryTransferListItem>> {
  const { tenantId, shopId, permissions } = scope;
  const mayView = matchesPermission(permissions, 'goods.inventory_transfer.view');
  const query = mayView
    ? buildInventoryTransferListQuery({
        ...resolveAdminDayRange(options.startDay, options.endDay),
        tenantId,
        direction: 'all',
        fromShopId: shopId,
        toShopId: shopId,
        searchQuery: keyword,
        hideVoided: options.hideVoided,
      })
    : undefined;
  return readDeskListPage(database, query, options, (transfers: readonly RowOf<InventoryTransfer>[]) =>
    toItems(database, scope, transfers),
  );
}

function toItems(
  database: Database,
  { tenantId, shopId, permissions }: CatalogScope,
  transfers: readonly RowOf<InventoryTransfer>[],
): InventoryTransferListItem[] {
  const shopNames = new Map(readTransferShops(database, tenantId).map(({ id, name }) => [id, name]));
  const billNos = transfers.map((transfer) => transfer.bill_no);
  const linesOf = loadListedLines(database, InventoryTransferDetail, { tenantId, billNos }, (detail) => ({
    skuBusinessId: detail.sku_business_id,
    quantity: detail.quantity,
  }));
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
      lines: linesOf(billNo),
    };
  });
}
