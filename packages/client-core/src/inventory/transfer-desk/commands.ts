import type { Database } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import type { CatalogScope, TransferInput, TransferTargetShop } from '@marwinto/shared/bridge';
import { eligibleInventoryTransferShops } from '@marwinto/shared/stock';
import { findLatestHeaderByBillNo, InventoryTransfer, ValidationError } from '../../database/index.ts';
import {
  assertDocumentSubmitValid,
  validateInventoryTransferSubmitParams,
} from '../../document-lines/index.ts';
import { bringProjectionsUpToDate, type TradeProjections } from '../../projections/index.ts';
import { isCancelledRow } from '../../reads/index.ts';
import { assertMatchingCreatedBillNo, drawBillNo } from '../../trading/index.ts';
import { mapInSlices } from '../long-lists.ts';
import { type InventoryTransferService, readTransferShops } from '../transfers/index.ts';
import { resolveTransferLine } from './lines.ts';

export interface TransferDeskRuntime extends Pick<TradeProjections, 'inventory'> {
  readonly inventoryTransfers: Pick<InventoryTransferService, 'create' | 'cancel'>;
}

/** The input of the form. `billNo` comes from the attempt that it runs in. */
export type InventoryTransferInput = Omit<TransferInput, 'clientRequestId'> & {
  readonly billNo?: string | undefined;
};

export async function createInventoryTransferAdmin(
  database: Database,
  { tenantId, shopId, userId: operatedBy, permissions }: CatalogScope,
  input: InventoryTransferInput,
  runtime: TransferDeskRuntime,
): Promise<{ readonly billNo: string }> {
  if (!matchesPermission(permissions, 'goods.inventory_transfer.create')) {
    throw new ValidationError('当前账号无权开具库存调拨单');
  }
  if (input.items.length === 0) throw new ValidationError('请至少添加一个调拨商品');
  const items = await mapInSlices(input.items, (line) => resolveTransferLine(database, tenantId, line));

  const billNo = input.billNo?.trim() || drawBillNo(database, tenantId, 'createInventoryTransfer');
  const params = {
    tenantId,
    shopId,
    billNo,
    sourceShopId: shopId,
    targetShopId: input.targetShopId,
    items,
    remark: input.remark?.trim() || undefined,
    operatedBy,
    permissions,
  };
  assertDocumentSubmitValid(await validateInventoryTransferSubmitParams(params));
  const created = await runtime.inventoryTransfers.create(params);
  await bringProjectionsUpToDate({ inventory: runtime.inventory }, tenantId);
  return { billNo: assertMatchingCreatedBillNo('调拨单', billNo, created) };
}

export async function voidInventoryTransferAdmin(
  database: Database,
  { tenantId, shopId, userId: cancelledBy, permissions }: CatalogScope,
  billNo: string,
  runtime: TransferDeskRuntime,
  reason = '桌面端作废',
): Promise<void> {
  if (!matchesPermission(permissions, 'goods.inventory_transfer.void')) {
    throw new ValidationError('当前账号无权作废库存调拨单');
  }
  const transfer = findLatestHeaderByBillNo(database, InventoryTransfer, { tenantId, billNo });
  if (transfer?.source_shop_id !== shopId) throw new ValidationError('仅调出门店可作废该调拨单');
  if (isCancelledRow(transfer) || transfer.event_type !== 'created' || transfer._status !== 'synced') {
    throw new ValidationError('仅支持作废已同步的原始调拨单');
  }
  await runtime.inventoryTransfers.cancel({ tenantId, shopId, billNo, reason, cancelledBy, permissions });
  await bringProjectionsUpToDate({ inventory: runtime.inventory }, tenantId);
}

/** The shops that goods of this one can go to. */
export function listInventoryTransferShops(
  database: Database,
  { tenantId, shopId: currentShopId }: CatalogScope,
): TransferTargetShop[] {
  const shops = readTransferShops(database, tenantId);
  return eligibleInventoryTransferShops(shops, { tenantId, currentShopId }, 'target').map(({ id, name }) => ({
    id,
    name,
  }));
}
