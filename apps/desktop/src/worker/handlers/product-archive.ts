import { checkInventoryBeforeDeactivate } from '@marwinto/client-core/master-data';
import {
  type DeleteBlockedProduct,
  describeStockLeft,
  type ProductCommand,
  requireSuccess,
} from '@marwinto/client-core/products';
import { fetchProductsByBusinessIds, readDefaultBaseUnit } from '@marwinto/client-core/reads';
import { type ProductSearchItem, productArchiveFilters } from '@marwinto/client-core/search';
import { buildDeactivateInventoryConfirmMessage, MAY_NOT, matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  ProductArchiveFilter,
  ProductBatchInput,
  ProductBatchResult,
} from '@marwinto/shared/bridge';
import { isInventorySaleProductCode } from '@marwinto/shared/tenant';
import { sha256Hex } from '@marwinto/shared/text';
import type { HandlerDeps } from './family.ts';

const PAGE_SIZE = 50;

/** A page of the product archive. Who may not see the stock can't filter by it either. */
export async function searchArchive(
  { archiveSearch }: HandlerDeps,
  { shopId, permissions }: CatalogScope,
  { keyword, status, categoryId, onlyWithStock = false, cursor, limit = PAGE_SIZE }: ProductArchiveFilter,
): Promise<{ readonly items: readonly ProductSearchItem[]; readonly nextCursor?: string }> {
  if (!matchesPermission(permissions, 'goods.product.view')) throw new Error(MAY_NOT.readProducts);
  const filtersStock = onlyWithStock && matchesPermission(permissions, 'sensitive.inventory.view');
  const { items, nextCursor } = await archiveSearch.search(
    {
      keyword: keyword.trim(),
      shopId,
      cursor,
      limit: Math.min(Math.max(1, limit), PAGE_SIZE),
      sortBy: 'createdDesc',
      inputSource: 'keyboard',
    },
    productArchiveFilters(status, categoryId ? [categoryId] : [], filtersStock),
  );
  return { items, ...(nextCursor && { nextCursor }) };
}

/** Takes products off sale, back on sale, or away. What can't be done for some of them is done for the others. */
export async function processProductBatch(
  deps: HandlerDeps,
  scope: CatalogScope,
  { ids, operation, confirmation }: ProductBatchInput,
): Promise<ProductBatchResult> {
  const right = operation === 'delete' ? 'goods.product.delete' : 'goods.product.disable';
  if (!matchesPermission(scope.permissions, right)) throw new Error('无权批量管理商品');
  const productBusinessIds = [...new Set(ids)];
  if (operation === 'inactive') {
    const question = askBeforeDeactivation(deps, scope, productBusinessIds);
    if (question && question.confirmation !== confirmation)
      return { processed: [], skipped: [], ...question };
  }
  const command: ProductCommand =
    operation === 'delete'
      ? { type: 'BATCH_DELETE_PRODUCT', context: scope, payload: { productBusinessIds, mode: 'skipBlocked' } }
      : { type: 'BATCH_UPDATE_STATUS', context: scope, payload: { productBusinessIds, status: operation } };
  const result = requireSuccess(await deps.runtime.productEdit.execute(command), '商品处理失败');
  const processed = result.batchSummary?.deleted ?? result.updatedProductIds ?? [];
  const skipped = productBusinessIds.filter((id) => !processed.includes(id));
  if (skipped.length === 0) return { processed, skipped };
  return { processed, skipped, reasons: readReasons(deps, scope, skipped, result.batchSummary?.skipped) };
}

/** Why products were passed over. */
function readReasons(
  { database }: HandlerDeps,
  scope: CatalogScope,
  skipped: readonly string[],
  inStock: readonly DeleteBlockedProduct[] = [],
): Readonly<Record<string, string>> {
  const products = fetchProductsByBusinessIds(database, scope.tenantId, skipped);
  const reasonOf = (id: string): string => {
    const product = products.find((each) => each.business_id === id);
    const blocked = inStock.find(({ productBusinessId }) => productBusinessId === id);
    if (blocked) return `库存：${describeStockLeft(blocked, scope)}`;
    if (!product) return '已在别处删除';
    if (isInventorySaleProductCode(product.code)) return '系统商品';
    return product.status === 'active' ? '已上架' : '已下架';
  };
  return Object.fromEntries(skipped.map((id) => [id, reasonOf(id)]));
}

/** The token stands for the stock that the user has agreed to: once it changes, he is asked again. */
function askBeforeDeactivation(
  { database }: HandlerDeps,
  { tenantId, shopId, permissions }: CatalogScope,
  productBusinessIds: readonly string[],
): { readonly confirmation: string; readonly message: string } | undefined {
  const stocked = checkInventoryBeforeDeactivate(database, productBusinessIds, tenantId, shopId);
  if (stocked.length === 0) return undefined;
  return {
    confirmation: sha256Hex(JSON.stringify([tenantId, shopId, productBusinessIds, stocked])),
    message: buildDeactivateInventoryConfirmMessage({
      scope: 'batch',
      canViewQuantity: matchesPermission(permissions, 'sensitive.inventory.view'),
      defaultUnit: readDefaultBaseUnit(tenantId),
      units: stocked,
    }),
  };
}
