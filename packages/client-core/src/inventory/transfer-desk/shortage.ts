import { formatInventoryShortageMessage } from '@marwinto/shared/access';
import type { TransferStockAssessment } from '@marwinto/shared/bridge';
import { measureFromCatalog } from '@marwinto/shared/units';

export interface TransferStockRow {
  readonly skuBusinessId: string;
  /** The name of the goods that the user sees. */
  readonly productLabel: string;
  readonly measureUnit?: string | undefined;
  /** The quantity in base units, as is the stock of the shop that sends the goods. */
  readonly quantity: number;
  readonly inventory: number;
}

/** Asks before more goods leave than are there. The key changes with the route, the quantities and the stock. */
export function assessTransferStockRows(
  route: { readonly tenantId: string; readonly sourceShopId: string; readonly targetShopId: string },
  rows: readonly TransferStockRow[],
  showQuantity: boolean,
): TransferStockAssessment {
  const short = rows.filter(({ quantity, inventory }) => quantity > 0 && quantity > inventory);
  if (short.length === 0) return { kind: 'ready' };
  const rowKeys = short.map(({ skuBusinessId, quantity, inventory }) =>
    JSON.stringify([skuBusinessId, quantity, inventory]),
  );
  const lines = short.map(
    ({ productLabel, measureUnit, inventory }) =>
      `${productLabel} ${formatInventoryShortageMessage(inventory, showQuantity, measureFromCatalog({ measureUnit }, {}))}`,
  );
  return {
    kind: 'needs_confirmation',
    key: JSON.stringify([route.tenantId, route.sourceShopId, route.targetShopId, rowKeys.sort()]),
    message: ['以下商品调拨数量超过当前库存：', ...lines, '', '是否仍然继续？'].join('\n'),
  };
}
