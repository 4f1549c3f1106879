import type { Database } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import type { CatalogScope, RestockRecommendation } from '@marwinto/shared/bridge';
import { ValidationError } from '../../database/index.ts';
import { hydrateAdminProductsByBusinessIds } from '../../products/index.ts';
import { PurchaseRestockService } from '../../reports/index.ts';
import type { ProductSearchService } from '../../search/index.ts';

/** The goods that the shop should buy from a supplier again, the most urgent first. */
export async function listPurchaseRestockRecommendations(
  database: Database,
  scope: CatalogScope,
  supplierId: string,
  search: ProductSearchService,
  { limit = 12, recentSalesDays }: { readonly limit?: number; readonly recentSalesDays?: number } = {},
): Promise<readonly RestockRecommendation[]> {
  const { tenantId, shopId, permissions } = scope;
  const may = (permission: string) => matchesPermission(permissions, permission);
  if (!may('goods.purchase.view') && !may('goods.purchase.create')) {
    throw new ValidationError('当前账号无权查看进货补货建议');
  }
  if (!may('goods.product.view') || !supplierId.trim()) return [];
  const candidates = new PurchaseRestockService(database, () => search).getRecommendations({
    tenantId,
    shopId,
    supplierId: supplierId.trim(),
    limit,
    recentSalesDays,
  });
  const ids = candidates.map(({ productBusinessId }) => productBusinessId);
  const records = await hydrateAdminProductsByBusinessIds(database, scope, ids);
  const products = new Map(records.map((record) => [record.businessId, record]));
  return candidates.flatMap(({ productBusinessId, recentSalesQuantity, recommendationReason }) => {
    const product = products.get(productBusinessId);
    return product ? [{ product, recentSalesQuantity, recommendationReason }] : [];
  });
}
