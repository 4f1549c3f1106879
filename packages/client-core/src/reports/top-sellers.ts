import type { Database } from '@marwinto/object-store';
import type { SellerSort, TopSeller } from '@marwinto/shared/bridge';
import { addQuantities, safeAdd, safeSubtract } from '@marwinto/shared/money';
import { compareCodeUnits } from '@marwinto/shared/text';
import type { ContinuousUnitId } from '@marwinto/shared/units';
import type { DocumentScope } from './document-sums.ts';
import { describeProducts, loadProductFacts } from './product-descriptions.ts';
import { collectSalesSkuAggregates, type SalesSkuAggregate } from './sku-sales.ts';

interface ProductSales {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly quantity: number;
  readonly outQuantity: number;
  readonly returnQuantity: number;
  readonly salesAmount: number;
  readonly profit: number;
  readonly skuCount: number;
  readonly measureUnit?: ContinuousUnitId | undefined;
}

const MEASURES = {
  quantity: 'quantity',
  amount: 'salesAmount',
  profit: 'profit',
} as const satisfies Record<SellerSort, keyof ProductSales>;

/** The products that were sold most, with the shop's stock of all their SKUs. */
export function getSpuSalesRanking(
  database: Database,
  scope: DocumentScope,
  sortBy: SellerSort,
  limit: number,
): (TopSeller & { readonly profit: number; readonly inventory: number })[] {
  const skus = [...collectSalesSkuAggregates(database, scope).values()];
  const groups = Map.groupBy(skus, (sku) => sku.productBusinessId || sku.skuBusinessId);
  const facts = loadProductFacts(database, scope.tenantId, groups.keys());
  const measure = MEASURES[sortBy];
  const products = Array.from(groups, ([id, ofProduct]) => sumProduct(id, ofProduct, facts.get(id)?.code))
    .sort(
      (left, right) =>
        right[measure] - left[measure] ||
        compareCodeUnits(left.productCode, right.productCode) ||
        compareCodeUnits(left.productBusinessId, right.productBusinessId),
    )
    .slice(0, limit);
  const describe = describeProducts(
    database,
    scope,
    products.map(({ productBusinessId }) => productBusinessId),
  );
  return products.map(({ measureUnit, ...product }) => {
    const { categoryName, suppliers, inventory } = describe(product.productBusinessId);
    const supplier = suppliers.find(({ isDefault }) => isDefault) ?? suppliers[0];
    return {
      ...product,
      ...(measureUnit && { measureUnit }),
      categoryName: categoryName || '未分类',
      supplierName: supplier ? supplier.supplierName || '未知供应商' : null,
      inventory,
    };
  });
}

function sumProduct(id: string, skus: readonly SalesSkuAggregate[], code: string | undefined): ProductSales {
  const salesAmount = safeAdd(...skus.map((sku) => sku.salesAmount));
  const quantities = (name: 'quantity' | 'outQuantity' | 'returnQuantity') =>
    addQuantities(...skus.map((sku) => sku[name]));
  return {
    productBusinessId: id,
    productCode: code || skus[0]?.productCode || '',
    quantity: quantities('quantity'),
    outQuantity: quantities('outQuantity'),
    returnQuantity: quantities('returnQuantity'),
    salesAmount,
    profit: safeSubtract(salesAmount, safeAdd(...skus.map((sku) => sku.costAmount))),
    skuCount: skus.length,
    measureUnit: skus.find((sku) => sku.measureUnit)?.measureUnit,
  };
}
