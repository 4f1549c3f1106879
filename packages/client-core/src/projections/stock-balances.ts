/*
 * Keeps the stored balances of SKUs and products, per shop, in step with sums of what came in and
 * went out. The sums come either from all movements, in recountStock, or from the stored balances
 * plus what is new, in addStock, and both ways end in replaceStock. There the rows that ought to
 * exist are derived and handed to replaceDerivedRows together with the stored ones. Product rows
 * are added up from SKU sums, not from stored product rows, so whoever calls replaceStock has to
 * supply the sums of all SKUs of the products concerned.
 */
import { type Database, eq, oneOf, type RowOf } from '@marwinto/object-store';
import { toQuantityTicks } from '@marwinto/shared/money';
import { inOutStockFromScaledQuantities, type ScaledInOutStock } from '@marwinto/shared/stock';
import { ProductInventoryBalance, SkuInventoryBalance } from '../database/index.ts';
import { type DerivedValues, replaceDerivedRows } from './derived-rows.ts';
import {
  type LiveProduct,
  type LiveSku,
  readLiveProducts,
  readLiveSkus,
  readProductIdsOfSkus,
  type StockSums,
  sumStockOfSkus,
} from './inventory-queries.ts';

/** The balances of some products and their SKUs, in one shop or in all. */
interface Section {
  readonly tenantId: string;
  readonly productIds: readonly string[];
  readonly shopId?: string;
}

/** Brings a section in line with all movements of its SKUs. Answers how many balances had to change. */
export function recountStock(database: Database, section: Section): number {
  const { tenantId, productIds } = section;
  const skuIds = readLiveSkus(database, tenantId, productIds).map(({ id }) => id);
  return replaceStock(database, section, sumStockOfSkus(database, tenantId, skuIds));
}

/** Adds quantities that came in and went out to the balances of some SKUs in a shop. */
export function addStock(
  database: Database,
  tenantId: string,
  shopId: string,
  added: ReadonlyMap<string, ScaledInOutStock>,
): void {
  // A product's total needs all its SKUs, so the section is widened from the added SKUs to their
  // whole products. Say a product has SKUs a with 5 in and b with 3 in, and 2 more of a arrive:
  // the sums become 7 and 3, and the product gets 10. With a alone it would get 7.
  const productIds = readProductIdsOfSkus(database, tenantId, [...added.keys()]);
  const section = { tenantId, productIds, shopId };
  const stored = readSkuBalances(database, section);
  const sums = new Map(stored.map((balance) => [balance.sku_business_id, sumOf(balance)]));
  // A SKU without a stored balance starts from what is added.
  for (const [skuId, sum] of added) sums.set(skuId, add(sums.get(skuId), sum));
  // The rows already read go along, which saves replaceStock a second query for them.
  replaceStock(database, section, new Map([[shopId, sums]]), stored);
}

/** Makes the balances of a section follow from the sums, which cover all of it. Answers how many had to change. */
export function replaceStock(
  database: Database,
  section: Section,
  sums: StockSums,
  storedOfSkus = readSkuBalances(database, section),
): number {
  const { tenantId, productIds } = section;
  const products = readLiveProducts(database, tenantId, productIds);
  // SKUs are looked up through the products found here, so a product that is no longer live loses
  // the balances of its SKUs too. The stored rows are queried with all ids of the section and
  // therefore include those of such products.
  const liveIds = products.map(({ id }) => id);
  const { ofSkus, ofProducts } = balancesOf(
    tenantId,
    products,
    readLiveSkus(database, tenantId, liveIds),
    sums,
  );
  const skuBalances = database.collection(SkuInventoryBalance);
  const productBalances = database.collection(ProductInventoryBalance);
  const storedOfProducts = productBalances.query(...conditionsOf(section)).rows();
  // A section can span shops, where the same SKU or product has one row each, so the keys need the
  // shop as well.
  return (
    replaceDerivedRows(skuBalances, storedOfSkus, ofSkus, (row) => row.shop_id + row.sku_business_id) +
    replaceDerivedRows(
      productBalances,
      storedOfProducts,
      ofProducts,
      (row) => row.shop_id + row.product_business_id,
    )
  );
}

function readSkuBalances(database: Database, section: Section): RowOf<SkuInventoryBalance>[] {
  return database
    .collection(SkuInventoryBalance)
    .query(...conditionsOf(section))
    .rows();
}

function conditionsOf({ tenantId, productIds, shopId }: Section) {
  const conditions = [eq('tenant_id', tenantId), oneOf('product_business_id', productIds)];
  return shopId === undefined ? conditions : [...conditions, eq('shop_id', shopId)];
}

function balancesOf(
  tenantId: string,
  products: readonly LiveProduct[],
  skus: readonly LiveSku[],
  sums: StockSums,
) {
  const ofSkus: DerivedValues<SkuInventoryBalance>[] = [];
  const ofProducts: DerivedValues<ProductInventoryBalance>[] = [];
  // Totals start anew for each shop, as balances never mix shops.
  for (const [shopId, sumsOfShop] of sums) {
    const totals = new Map<string, ScaledInOutStock>();
    for (const { id, productId } of skus) {
      const sum = sumsOfShop.get(id);
      if (!hasMoved(sum)) continue;
      // Added up while still scaled, so that fractions such as 0.1 and 0.2 leave no rounding error
      // in the product's total.
      totals.set(productId, add(totals.get(productId), sum));
      const { totalIn, totalOut, current } = inOutStockFromScaledQuantities(sum);
      ofSkus.push({
        tenant_id: tenantId,
        shop_id: shopId,
        sku_business_id: id,
        product_business_id: productId,
        quantity: current,
        total_in_quantity: totalIn,
        total_out_quantity: totalOut,
      });
    }
    for (const { id, code, createdAt, categoryId, status } of products) {
      const total = totals.get(id);
      // A product none of whose SKUs has moved in this shop has no total and gets no row.
      if (!hasMoved(total)) continue;
      const { totalIn, totalOut, current } = inOutStockFromScaledQuantities(total);
      ofProducts.push({
        tenant_id: tenantId,
        shop_id: shopId,
        product_business_id: id,
        product_code: code,
        total_quantity: current,
        total_in_quantity: totalIn,
        total_out_quantity: totalOut,
        product_created_at: createdAt,
        category_id: categoryId,
        status,
      });
    }
  }
  return { ofSkus, ofProducts };
}

/** Goods that are sold out have a balance of 0; goods whose every movement was undone have none. */
function hasMoved(sum: ScaledInOutStock | undefined): sum is ScaledInOutStock {
  return sum !== undefined && (sum.inScaled !== 0 || sum.outScaled !== 0);
}

/**
 * Turns a stored balance back into the scaled form that the sums use. The current quantity isn't
 * needed, since it follows from the other two.
 */
function sumOf(balance: RowOf<SkuInventoryBalance>): ScaledInOutStock {
  return {
    inScaled: toQuantityTicks(balance.total_in_quantity),
    outScaled: toQuantityTicks(balance.total_out_quantity),
  };
}

function add(sum: ScaledInOutStock | undefined, more: ScaledInOutStock): ScaledInOutStock {
  if (!sum) return more;
  return { inScaled: sum.inScaled + more.inScaled, outScaled: sum.outScaled + more.outScaled };
}
