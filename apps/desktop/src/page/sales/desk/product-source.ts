import { matchesPermission } from '@marwinto/shared/access';
import type { CatalogView, ScannerPreferences } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import {
  buildCatalogPickerProducts,
  fallbackProductFromCatalogRow,
  fromAdminProduct,
  type PickerProduct,
} from '../bill-lines/index.ts';
import type { ProductSource } from '../product-pickers/index.ts';
import type { Desk } from './desk.ts';

const listed = new WeakMap<object, readonly PickerProduct[]>();

/** The products that the view holds: those of the archive, or the quick rows for who may not see it. */
export function catalogProductsOf(view: CatalogView): readonly PickerProduct[] {
  const source = view.adminProducts ?? view.products;
  const found =
    listed.get(source) ?? buildCatalogPickerProducts(view.adminProducts ? { ...view, products: [] } : view);
  listed.set(source, found);
  return found;
}

/** Who may not see the archive scans and searches through the quick catalogue, which knows barcodes as well. */
export function productSourceOf(
  desk: Desk,
  permissions: readonly string[],
  scanner: () => ScannerPreferences,
  addProduct: ProductSource['addProduct'],
): ProductSource {
  const canView = canViewArchive(permissions);
  return {
    priceMode: 'retail',
    scanner,
    addProduct,
    ownProducts: () => catalogProductsOf(desk.view),
    lookupBarcode: canView
      ? (code, prefix) => (prefix ? account.lookupBarcode(code, prefix) : account.lookupBarcode(code))
      : undefined,
    searchProducts: async (keyword, limit) => {
      if (!canView) {
        const { products } = await account.catalog(keyword);
        return products.map((row) => fallbackProductFromCatalogRow(row));
      }
      const { products } = await account.searchProducts(keyword, { limit });
      return products.map((product) => fromAdminProduct(product));
    },
  };
}

export function canViewArchive(permissions: readonly string[]): boolean {
  return matchesPermission(permissions, 'goods.product.view');
}
