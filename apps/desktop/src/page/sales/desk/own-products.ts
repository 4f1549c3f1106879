import type { AdminProductRecord, CounterLists } from '@marwinto/shared/bridge';
import { fallbackProductFromCatalogRow, fromAdminProduct, type PickerProduct } from '../../bills/index.ts';

const listed = new WeakMap<object, readonly PickerProduct[]>();
const entries = new WeakMap<AdminProductRecord, PickerProduct>();

/** The products at hand: those of the archive, or the quick rows for users who may not see it. */
export function ownProductsOf({ adminProducts, products }: CounterLists): readonly PickerProduct[] {
  const source = adminProducts ?? products;
  const found =
    listed.get(source) ??
    (adminProducts ? adminProducts.map(entryOf) : products.map((row) => fallbackProductFromCatalogRow(row)));
  listed.set(source, found);
  return found;
}

/** The same for a record that hasn't changed, so that its card isn't drawn again. */
function entryOf(record: AdminProductRecord): PickerProduct {
  const entry = fromAdminProduct(record);
  const known = entries.get(record);
  // The usual unit is a setting of the shop.
  if (known?.baseUnitName === entry.baseUnitName) return known;
  entries.set(record, entry);
  return entry;
}
