import { matchesPermission } from '@marwinto/shared/access';
import { account } from '../../account.ts';
import { fallbackProductFromCatalogRow, fromAdminProduct } from '../lines/index.ts';
import type { ProductSource } from './product-search.ts';

/** Who may not see the archive searches through the quick catalogue. */
export function productSourceOf(
  permissions: readonly string[],
  source: Pick<ProductSource, 'priceMode' | 'scanner' | 'ownProducts' | 'addProduct'>,
): ProductSource {
  const canView = canViewArchive(permissions);
  const { priceMode } = source;
  return {
    ...source,
    lookupBarcode: (code, prefix) =>
      prefix ? account.lookupBarcode(code, prefix) : account.lookupBarcode(code),
    searchProducts: async (keyword, limit) => {
      if (!canView) {
        const { products } = await account.catalog(keyword);
        return products.map((row) => fallbackProductFromCatalogRow(row, priceMode));
      }
      const { products } = await account.searchProducts(keyword, { limit });
      return products.map((product) => fromAdminProduct(product, priceMode));
    },
  };
}

export function canViewArchive(permissions: readonly string[]): boolean {
  return matchesPermission(permissions, 'goods.product.view');
}
