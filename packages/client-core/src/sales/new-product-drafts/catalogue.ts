import type { Database, RowOf } from '@marwinto/object-store';
import { isDeferredProductSalesOrderItem } from '@marwinto/shared/documents';
import { firstExplicitCatalogPrice, resolvePersistConversionInput } from '@marwinto/shared/pricing';
import type { CatalogMaterializationItem } from '@marwinto/shared/product-identity';
import { canCreateSalesProductDraft } from '@marwinto/shared/sku';
import {
  assertCanWriteSyncTable,
  type DbTransaction,
  findLatestByBusinessId,
  type OfflineWritePolicy,
  Product,
  ValidationError,
} from '../../database/index.ts';
import {
  buildInitStockMovementOps,
  type OpeningStockInput,
  type PreparedProducts,
  type ProductCreationPipeline,
} from '../../products/index.ts';
import type { SkuMaterializationContext } from '../../sku-materialisation/index.ts';
import {
  buildSalesDraftCreationInputs,
  buildSalesDraftOpeningStockInputs,
  type DraftLineItem,
  type SalesNewProductDraft,
} from './draft.ts';

interface NewProduct {
  readonly draft: SalesNewProductDraft;
  readonly openingStock: readonly OpeningStockInput[];
}

/** The new products of a sale, checked and ready to be created in its write. */
export interface SalesDraftCatalogPlan {
  readonly products: readonly NewProduct[];
  readonly inputs: readonly CatalogMaterializationItem[];
  readonly productCreation?: Pick<ProductCreationPipeline, 'prepareCatalogWithoutSupplierLinks'> | undefined;
}

const NOTHING: SalesDraftCatalogPlan = { products: [], inputs: [] };

/** The first line of each new product. Further lines may sell it too, if their draft is exactly the same. */
export function collectSalesDraftCatalogLines<Item extends DraftLineItem>(items: readonly Item[]): Item[] {
  const lines = new Map<string | undefined, Item>();
  for (const item of items) {
    if (!isDeferredProductSalesOrderItem(item)) continue;
    const { salesNewProductDraft: draft } = item;
    const first = lines.get(draft?.productBusinessId);
    if (!first) {
      lines.set(draft?.productBusinessId, item);
      continue;
    }
    const isSingle = first.specMode === 'single' && item.specMode === 'single';
    if (isSingle && JSON.stringify(first.salesNewProductDraft) === JSON.stringify(draft)) continue;
    throw new ValidationError(`同款新品「${item.productCode}」的档案设置不一致，请核对后再结账`);
  }
  return [...lines.values()];
}

/** Runs before the sale's write: whether products may be created can depend on the server. */
export async function prepareSalesDraftCatalogPlan({
  items,
  permissions = [],
  offlineWrites,
  productCreation,
}: {
  readonly items: readonly DraftLineItem[];
  readonly permissions?: readonly string[] | undefined;
  readonly offlineWrites: Pick<OfflineWritePolicy, 'assertOfflineWriteAllowed'>;
  readonly productCreation: SalesDraftCatalogPlan['productCreation'];
}): Promise<SalesDraftCatalogPlan> {
  const lines = collectSalesDraftCatalogLines(items);
  if (lines.length === 0) return NOTHING;
  if (!canCreateSalesProductDraft(permissions)) {
    throw new ValidationError('销售单内新建商品需要商品新增权限和进货价查看权限');
  }
  await offlineWrites.assertOfflineWriteAllowed('product.create');
  if (!productCreation) {
    throw new Error('SalesOrderService missing ProductCreationPipeline for sales draft checkout');
  }
  assertCanWriteSyncTable(permissions, {
    table: 'products',
    operation: 'create',
    record: { eventType: 'created' },
    label: '销售单内新建商品',
  });
  const products = lines.flatMap((line) => {
    const { salesNewProductDraft: draft } = line;
    return draft ? [{ draft, openingStock: buildSalesDraftOpeningStockInputs(line) }] : [];
  });
  if (products.some(({ openingStock }) => openingStock.length > 0)) {
    assertCanWriteSyncTable(permissions, {
      table: 'stock_movements',
      operation: 'create',
      record: { referenceType: 'product_init', type: 'init' },
      label: '登记商品期初库存',
    });
  }
  return { products, inputs: lines.flatMap(buildSalesDraftCreationInputs), productCreation };
}

/** Creates the new products with their opening stock. Answers them for the lines that sell them. */
export function executeSalesDraftCatalogOps(
  database: Database,
  { products, inputs, productCreation }: SalesDraftCatalogPlan,
  sale: {
    readonly tenantId: string;
    readonly shopId: string;
    readonly operatedBy: string;
    readonly originBillNo: string;
    readonly permissions?: readonly string[] | undefined;
  },
  transaction: DbTransaction,
): Pick<SkuMaterializationContext, 'preparedProducts' | 'preparedSkus'> {
  if (!productCreation || inputs.length === 0) return {};
  const { tenantId, originBillNo, permissions = [] } = sale;
  // A repeated trade finds its products created already, and must not book their opening stock again.
  const created = products.filter(
    ({ draft }) => !findLatestByBusinessId(database, Product, tenantId, draft.productBusinessId),
  );
  const { ops, entities } = productCreation.prepareCatalogWithoutSupplierLinks(inputs, {
    tenantId,
    originBillNo,
    permissions,
  });
  transaction.add(ops);
  for (const product of created) transaction.add(prepareOpeningStock(database, product, sale, entities));
  return { preparedProducts: entities.products, preparedSkus: entities.skus };
}

function prepareOpeningStock(
  database: Database,
  { draft, openingStock }: NewProduct,
  {
    tenantId,
    shopId,
    operatedBy,
  }: { readonly tenantId: string; readonly shopId: string; readonly operatedBy: string },
  { products, skus }: PreparedProducts['entities'],
) {
  const { productBusinessId, productCode, catalogDraft } = draft;
  const [first] = openingStock;
  if (!first) return [];
  const product = products.get(productBusinessId);
  if (!product) throw new Error(`销售新品 ${productCode} 物化后未找到商品档案`);
  const movements = buildInitStockMovementOps(database, {
    tenantId,
    shopId,
    userId: operatedBy,
    productBusinessId,
    skus: openingStock,
    skuMap: skus,
    spu: {
      ...draft,
      ...openingPrices(productCode, [catalogPrices(catalogDraft), rowPrices(product), first]),
    },
    packConversion: resolvePersistConversionInput(draft),
  });
  if (movements.length < openingStock.length) {
    throw new Error(`销售新品 ${productCode} 的期初库存 SKU 未完整物化`);
  }
  return movements;
}

type Prices = Pick<OpeningStockInput, 'costPrice' | 'retailPrice'>;

function catalogPrices(draft: SalesNewProductDraft['catalogDraft']): Prices {
  return { costPrice: draft?.spuCostPrice, retailPrice: draft?.spuRetailPrice };
}

function rowPrices(product: RowOf<Product>): Prices {
  return { costPrice: product.cost_price, retailPrice: product.retail_price };
}

function openingPrices(productCode: string, sources: readonly Prices[]) {
  const costPrice = firstExplicitCatalogPrice(...sources.map((source) => source.costPrice));
  const retailPrice = firstExplicitCatalogPrice(...sources.map((source) => source.retailPrice));
  return {
    costPrice: requireDraftCatalogPrice(costPrice, '进货价', productCode),
    retailPrice: requireDraftCatalogPrice(retailPrice, '售价', productCode),
  };
}

function requireDraftCatalogPrice(price: number | null, label: string, productCode: string): number {
  if (price !== null && price >= 0) return price;
  throw new ValidationError(`销售新品 ${productCode} 缺少${label}`);
}
