import { eq, type RowOf } from '@marwinto/object-store';
import { readExplicitPrice } from '@marwinto/shared/pricing';
import { fetchByTenantAndFieldChunks, fetchSuppliersByIds, ProductSupplier } from '../../database/index.ts';
import { attachSkuSupplierPrices } from '../../reads/index.ts';
import type { ProductSearchContext } from '../context.ts';
import type { SearchSessionFilters } from '../sessions.ts';
import type { ProductSearchItem, ProductSearchSupplier } from './item.ts';

type Items = readonly ProductSearchItem[];

const NO_SUPPLIER = '未关联供应商';
const UNKNOWN_SUPPLIER = '未知供应商';

/** Adds the suppliers of each product, when the filters ask for them. */
export function enrichWithSupplierInfo(
  context: ProductSearchContext,
  items: Items,
  filters: SearchSessionFilters = {},
): Items {
  if (!filters.includeSupplierInfo || items.length === 0) return items;
  const { database, tenantId } = context;
  const links = fetchLinks(context, items);
  const suppliers = fetchSuppliersByIds(
    database,
    tenantId,
    links.map((link) => link.supplier_id),
  );
  const names = new Map(suppliers.map(({ id, name }) => [id, name]));
  const linksByProduct = Map.groupBy(links, (link) => link.product_business_id);
  const supplied = items.map((item): ProductSearchItem => {
    const allSuppliers = (linksByProduct.get(item.productBusinessId) ?? []).map((link) => {
      const price = readRegisteredSupplierPrice(link);
      const id = link.supplier_id;
      return { id, name: names.get(id) ?? UNKNOWN_SUPPLIER, ...(price !== undefined && { price }) };
    });
    return {
      ...item,
      supplierId: allSuppliers[0]?.id ?? '',
      supplierName: describeSuppliers(allSuppliers),
      allSuppliers,
    };
  });
  return attachSkuSupplierPrices(database, tenantId, supplied, filters.supplierId);
}

function describeSuppliers(suppliers: readonly ProductSearchSupplier[]): string {
  const [first] = suppliers;
  if (!first) return NO_SUPPLIER;
  return suppliers.length === 1 ? first.name : `${first.name} 等${suppliers.length}个供应商`;
}

/** Adds the price with which the one on a recognised purchase line is compared. */
export function attachOcrComparisonPrice(
  context: ProductSearchContext,
  items: Items,
  supplierId?: string,
): Items {
  if (!supplierId) return items.map((item) => ({ ...item, comparisonPrice: item.costPrice }));
  const links = fetchLinks(context, items, supplierId);
  const prices = new Map(links.map((link) => [link.product_business_id, readRegisteredSupplierPrice(link)]));
  const compared = items.map((item) => {
    const supplierPrice = prices.get(item.productBusinessId);
    return { ...item, supplierId, supplierPrice, comparisonPrice: supplierPrice ?? item.costPrice };
  });
  return attachSkuSupplierPrices(context.database, context.tenantId, compared, supplierId);
}

function fetchLinks(
  { database, tenantId }: ProductSearchContext,
  items: Items,
  supplierId?: string,
): readonly RowOf<ProductSupplier>[] {
  const productIds = items.map(({ productBusinessId }) => productBusinessId);
  return fetchByTenantAndFieldChunks(database, ProductSupplier, tenantId, 'product_business_id', productIds, [
    eq('is_latest', true),
    eq('is_deleted', false),
    ...(supplierId ? [eq('supplier_id', supplierId)] : []),
  ]);
}

function readRegisteredSupplierPrice(link: RowOf<ProductSupplier>): number | undefined {
  return readExplicitPrice(link.supplier_price);
}
