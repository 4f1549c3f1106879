import { matchesPermission } from '@marwinto/shared/access';
import type { BillGoods } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import { fallbackProductFromCatalogRow, fromAdminProduct } from '../lines/index.ts';
import type { ProductSource } from './product-search.ts';

/** A user who may not see the archive searches the quick catalogue. Rights are asked each time, as they may change. */
export function productSourceOf(
  permissions: () => readonly string[],
  source: Pick<ProductSource, 'priceMode' | 'ownProducts' | 'addProduct'>,
  goods: () => BillGoods = () => ({}),
): ProductSource {
  const { priceMode } = source;
  return {
    ...source,
    lookupBarcode: (code, prefix) =>
      prefix ? account.lookupBarcode(code, prefix) : account.lookupBarcode(code),
    searchProducts: async (keyword, limit) => {
      if (!canViewArchive(permissions())) {
        const { products } = await account.catalog(keyword, goods());
        return products.map((row) => fallbackProductFromCatalogRow(row, priceMode));
      }
      const { products } = await account.searchProducts(keyword, { ...goods(), limit });
      return products.map((product) => fromAdminProduct(product, priceMode));
    },
    searchOffSale: async (keyword) => {
      // Where such goods are offered like all others, the search has found them already.
      const { withRemainders, withOffSale } = goods();
      if (withRemainders || withOffSale || !canViewArchive(permissions())) return [];
      const { products } = await account.searchProducts(keyword, { withRemainders: true });
      return products
        .filter(({ status }) => status === 'inactive')
        .map((product) => fromAdminProduct(product, priceMode));
    },
  };
}

export function canViewArchive(permissions: readonly string[]): boolean {
  return matchesPermission(permissions, 'goods.product.view');
}
