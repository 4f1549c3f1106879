import type { CatalogScope } from '@marwinto/shared/bridge';
import type { PermissionsByShop } from '@marwinto/shared/stock';
import { createLogger } from '../../diagnostics/index.ts';
import type { ProjectionEngine } from '../../projections/index.ts';
import {
  deleteProductsWithInventoryZeroing,
  type ZeroingDelete,
  type ZeroingDeleteDependencies,
} from '../delete-with-zeroing.ts';
import { type ProductAdminRuntime, requireSuccess } from './save.ts';

export interface ZeroingRuntime extends ZeroingDeleteDependencies {
  readonly inventory: Pick<ProjectionEngine, 'ensureProjectionReadyForTenant'>;
}

export interface ZeroingOptions {
  /** Without them the user may only empty the shop where he works. */
  readonly permissionsByShop?: PermissionsByShop | undefined;
  readonly shopNameById?: Readonly<Record<string, string>> | undefined;
}

const log = createLogger('ProductAdmin');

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
  try {
    await runtime.inventory.ensureProjectionReadyForTenant(tenantId);
  } catch (error) {
    // The product is gone: until the balances follow, stock is added up from the movements.
    log.error('The stock balances are behind', { tenantId, error });
  }
  return deletion;
}
