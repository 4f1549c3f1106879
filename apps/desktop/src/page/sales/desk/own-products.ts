import type { CounterLists } from '@marwinto/shared/bridge';
import { buildCatalogPickerProducts, type PickerProduct } from '../../bills/index.ts';

const listed = new WeakMap<object, readonly PickerProduct[]>();

/** The products at hand: those of the archive, or the quick rows for users who may not see it. */
export function ownProductsOf(lists: CounterLists): readonly PickerProduct[] {
  const source = lists.adminProducts ?? lists.products;
  const found =
    listed.get(source) ??
    buildCatalogPickerProducts(lists.adminProducts ? { ...lists, products: [] } : lists);
  listed.set(source, found);
  return found;
}
