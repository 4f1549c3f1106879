export const SHOP_DISPLAY_NAME_FALLBACK = '门店';

export const INVENTORY_TRANSFER_SHOP_MESSAGES = {
  transfer_shop_not_found: '当前租户下未找到该门店，请重新选择',
  transfer_shop_inactive: '门店已停用，请选择正常营业的门店',
  transfer_source_shop_mismatch: '调出店必须是当前门店，请先切换当前门店，再重新填写调拨单',
  transfer_same_shop: '调入店不能与调出店相同，请重新选择',
} as const;
export type InventoryTransferShopError = keyof typeof INVENTORY_TRANSFER_SHOP_MESSAGES;

export type InventoryTransferRole = 'source' | 'target';

export interface TransferShop {
  readonly id: string;
  readonly tenantId: string;
  readonly isDeleted?: boolean | null | undefined;
  readonly status?: string | null | undefined;
  readonly name: string;
}

/** The shop in which the user works. */
export interface CurrentShop {
  readonly tenantId: string | null | undefined;
  readonly currentShopId: string | null | undefined;
}

interface TransferShopIds {
  readonly currentShopId: string | null | undefined;
  readonly sourceShopId: string;
  readonly targetShopId: string;
}

export type TransferShopCheck =
  | { readonly ok: true }
  | {
      readonly ok: false;
      readonly error: InventoryTransferShopError;
      readonly message: string;
      readonly field: 'sourceShopId' | 'targetShopId';
    };

const FIELD_BY_ROLE = { source: 'sourceShopId', target: 'targetShopId' } as const;

/** Goods leave only the shop that the user works in. */
export function validateInventoryTransferShopIds({
  currentShopId,
  sourceShopId,
  targetShopId,
}: TransferShopIds): TransferShopCheck {
  if (sourceShopId !== currentShopId) return refuse('transfer_source_shop_mismatch', 'source');
  if (sourceShopId === targetShopId) return refuse('transfer_same_shop', 'target');
  return { ok: true };
}

export function validateInventoryTransferShop(
  shop: TransferShop | null | undefined,
  { tenantId, currentShopId }: CurrentShop,
  role: InventoryTransferRole,
): TransferShopCheck {
  if (!tenantId || !currentShopId || !shop || shop.tenantId !== tenantId || shop.isDeleted) {
    return refuse('transfer_shop_not_found', role);
  }
  if (shop.status !== 'active') return refuse('transfer_shop_inactive', role);
  return validateInventoryTransferShopIds(
    role === 'source'
      ? { currentShopId, sourceShopId: shop.id, targetShopId: '' }
      : { currentShopId, sourceShopId: currentShopId, targetShopId: shop.id },
  );
}

export function eligibleInventoryTransferShops<Shop extends TransferShop>(
  shops: readonly Shop[],
  current: CurrentShop,
  role: InventoryTransferRole,
): Shop[] {
  return shops.filter((shop) => validateInventoryTransferShop(shop, current, role).ok);
}

export function validateInventoryTransferShops(
  shops: readonly TransferShop[],
  context: CurrentShop & TransferShopIds,
): TransferShopCheck {
  const ids = validateInventoryTransferShopIds(context);
  if (!ids.ok) return ids;
  const shopOf = (shopId: string) => shops.find(({ id }) => id === shopId);
  const source = validateInventoryTransferShop(shopOf(context.sourceShopId), context, 'source');
  return source.ok ? validateInventoryTransferShop(shopOf(context.targetShopId), context, 'target') : source;
}

export function resolveShopDisplayName(
  shops: readonly { readonly id: string; readonly name?: string | null | undefined }[],
  shopId: string | null | undefined,
  fallback: string = SHOP_DISPLAY_NAME_FALLBACK,
): string {
  if (!shopId) return fallback;
  return shops.find(({ id }) => id === shopId)?.name?.trim() || fallback;
}

function refuse(error: InventoryTransferShopError, role: InventoryTransferRole): TransferShopCheck {
  return { ok: false, error, message: INVENTORY_TRANSFER_SHOP_MESSAGES[error], field: FIELD_BY_ROLE[role] };
}
