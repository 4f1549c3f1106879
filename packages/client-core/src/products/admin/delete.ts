import type { CatalogScope } from '@marwinto/shared/bridge';
import type { PermissionsByShop } from '@marwinto/shared/stock';
import { bringProjectionsUpToDate, type TradeProjections } from '../../projections/index.ts';
import {
  deleteProductsWithInventoryZeroing,
  type ZeroingDelete,
  type ZeroingDeleteDependencies,
} from '../delete-with-zeroing.ts';
import { type ProductAdminRuntime, requireSuccess } from './save.ts';

export interface ZeroingRuntime extends ZeroingDeleteDependencies, Pick<TradeProjections, 'inventory'> {}

export interface ZeroingOptions {
  /** The user's permissions in each shop. Without them he may only empty the shop where he works. */
  readonly permissionsByShop?: PermissionsByShop | undefined;
  readonly shopNameById?: Readonly<Record<string, string>> | undefined;
}

/** Refuses a product that any shop still has. */
export async function deleteProductAdmin(
  context: CatalogScope,
  productBusinessId: string,
  { productEdit }: ProductAdminRuntime,
): Promise<void> {
  const payload = { productBusinessId };
  requireSuccess(await productEdit.execute({ type: 'DELETE_PRODUCT', context, payload }), '删除商品失败');
}

export async function deleteProductWithInventoryZeroingAdmin(
  scope: CatalogScope,
  productBusinessId: string,
  runtime: ZeroingRuntime,
  options: ZeroingOptions = {},
): Promise<ZeroingDelete> {
  const { tenantId, shopId, permissions } = scope;
  const { permissionsByShop = { [shopId]: permissions }, shopNameById } = options;
  const deletion = await deleteProductsWithInventoryZeroing(runtime, {
    ...scope,
    permissionsByShop,
    shopNameById,
    productBusinessIds: [productBusinessId],
  });
  await bringProjectionsUpToDate({ inventory: runtime.inventory }, tenantId);
  return deletion;
}
