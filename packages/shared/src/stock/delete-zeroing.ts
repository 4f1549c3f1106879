export * from './delete-zeroing-permissions.ts';
export * from './delete-zeroing-sync.ts';

/** Deleting products that still hold stock zeroes it by inventory checks; this begins the remark that marks one. */
export const DELETE_INDUCED_INVENTORY_CHECK_REMARK_PREFIX = '删除自动盘点:';
export const DELETE_INDUCED_INVENTORY_CHECK_VOID_ERROR = '删除自动盘点单不可作废';
/** Ends the refusal to delete goods in stock. The page recognises it and offers to zero the stock. */
export const STILL_IN_STOCK = '仍有库存，请先清空库存后再删除';

const DEFAULT_MAX_CODES = 8;

export interface DeleteInducedZeroingBalance {
  readonly shopId: string | null | undefined;
  readonly skuBusinessId: string | null | undefined;
  readonly productBusinessId?: string | null | undefined;
  /** In the base unit. Negative where more was sold than booked in. */
  readonly quantity: number;
  readonly productCode?: string | null | undefined;
}

export interface DeleteInducedZeroingLine {
  readonly skuBusinessId: string;
  readonly productBusinessId: string | null | undefined;
  readonly bookQuantity: number;
  readonly actualQuantity: 0;
}

export interface DeleteInducedZeroingShopPlan {
  readonly shopId: string;
  readonly lines: readonly DeleteInducedZeroingLine[];
}

export function isDeleteInducedInventoryCheckRemark(remark: unknown): boolean {
  return typeof remark === 'string' && remark.startsWith(DELETE_INDUCED_INVENTORY_CHECK_REMARK_PREFIX);
}

/** One inventory check for each shop that holds stock. */
export function planDeleteInducedInventoryZeroing(
  balances: readonly DeleteInducedZeroingBalance[],
): DeleteInducedZeroingShopPlan[] {
  const linesByShop = new Map<string, Map<string, DeleteInducedZeroingLine>>();
  for (const { shopId, skuBusinessId, productBusinessId, quantity } of balances) {
    if (!shopId || !skuBusinessId || !Number.isFinite(quantity) || quantity === 0) continue;
    const lines = linesByShop.get(shopId) ?? new Map<string, DeleteInducedZeroingLine>();
    lines.set(skuBusinessId, { skuBusinessId, productBusinessId, bookQuantity: quantity, actualQuantity: 0 });
    linesByShop.set(shopId, lines);
  }
  return [...linesByShop]
    .map(([shopId, lines]) => ({ shopId, lines: [...lines.values()] }))
    .sort((left, right) => (left.shopId < right.shopId ? -1 : 1));
}

export function buildDeleteInducedInventoryCheckRemark({
  productCodes,
  maxCodes = DEFAULT_MAX_CODES,
}: {
  readonly productCodes: readonly string[];
  readonly maxCodes?: number | undefined;
}): string {
  const codes = [...new Set(productCodes.map((code) => code.trim()))].filter((code) => code !== '');
  if (codes.length === 0) return DELETE_INDUCED_INVENTORY_CHECK_REMARK_PREFIX;
  const named = `${DELETE_INDUCED_INVENTORY_CHECK_REMARK_PREFIX} ${codes.slice(0, maxCodes).join(',')}`;
  return codes.length > maxCodes ? `${named} 等${codes.length - maxCodes}款` : named;
}
