import { type Database, eq, type Model, type RowOf, sortBy } from '@marwinto/object-store';
import { type MaybePrice, resolveCreateCostPrice } from '@marwinto/shared/pricing';
import type { SkuSpecNames } from '@marwinto/shared/sku';
import type { StockWriteCostPolicyService } from '../cost/index.ts';
import {
  fetchInFieldChunks,
  findLatestByBusinessId,
  latestByTenant,
  type OfflineWritePolicy,
  Product,
  ProductSku,
  ProductSupplier,
  Supplier,
} from '../database/index.ts';
import type { OperationLogParams, OperationLogService } from '../master-data/index.ts';
import {
  fetchSkusByProductBusinessIds,
  getDefaultSkuStatusMap,
  queryMutationAuthoritativeSkuBalancesGroupedByShop,
} from '../reads/index.ts';
import {
  buildSkuMaterializationKey,
  type CartItem,
  type MaterializedSkus,
  type MaterializeSkuLinesParams,
  type MaterializeSkuParams,
  requireSku,
  type SkuCreationPipeline,
  type SkuMaterializationContext,
  SkuMaterializer,
  type SkuRefinementBreakdown,
  type SkuRefinementService,
  type SkuRow,
} from '../sku-materialisation/index.ts';
import type { ProductCategoryPolicyService } from './category-policy.ts';
import {
  assertStorableProduct,
  mergeSpuFields,
  prepareNextProductVersion,
  prepareNextSkuVersion,
  type SpuPatch,
  spuStateOf,
} from './heads.ts';
import { type NewProduct, prepareNewProduct } from './new-product.ts';

export interface ProductAggregateDependencies {
  readonly database: Database;
  readonly log: OperationLogService;
  readonly skuPipeline: SkuCreationPipeline;
  readonly categoryPolicy: ProductCategoryPolicyService;
  readonly skuRefinement: SkuRefinementService;
  readonly costPolicy: StockWriteCostPolicyService;
  readonly offlineWrites: OfflineWritePolicy;
}

export interface NewSku extends SkuSpecNames {
  readonly costPrice?: MaybePrice;
}

export interface SpuDeleteState {
  readonly product: RowOf<Product>;
  readonly skus: readonly SkuRow[];
}

export interface SupplierOfProduct {
  readonly supplierId: string;
  readonly supplierName: string;
  readonly isDefault: boolean;
}

/**
 * The changes of products and SKUs that documents need. They are only prepared here: the caller adds them to a write,
 * in which the heads given here were read.
 */
export class ProductAggregate {
  private readonly dependencies: ProductAggregateDependencies;
  private readonly materializer: SkuMaterializer;

  constructor(dependencies: ProductAggregateDependencies) {
    this.dependencies = dependencies;
    this.materializer = new SkuMaterializer(dependencies);
  }

  /** A product with colours and sizes gets the SKUs given, any other its one SKU. */
  createSpu(
    tenantId: string,
    data: NewProduct,
    skus: readonly NewSku[] = [],
    staffId?: string,
  ): { readonly ops: readonly Model[]; readonly productBusinessId: string } {
    const { database, categoryPolicy, skuPipeline } = this.dependencies;
    const categoryId = categoryPolicy.resolveProductCategoryId(tenantId, data.categoryId);
    const costPrice = resolveCreateCostPrice(data.costPrice);
    const product = prepareNewProduct(database, tenantId, { ...data, categoryId, costPrice });
    const { businessId: productBusinessId, raw } = product;
    const wanted = data.specMode === 'single' ? [{}] : skus;
    const requests = wanted.map((sku) => ({ ...sku, productBusinessId, product: raw }));
    const { ops } = skuPipeline.prepare(tenantId, requests);
    return { ops: [product, ...ops, ...this.prepareLog('create', raw, staffId)], productBusinessId };
  }

  readSpuForUpdate(tenantId: string, productBusinessId: string): RowOf<Product> {
    const product = findLatestByBusinessId(this.dependencies.database, Product, tenantId, productBusinessId);
    if (!product) throw new Error(`SPU not found: ${productBusinessId}`);
    return product;
  }

  /** A price can be changed here, but not cleared. */
  prepareSpuUpdate(current: RowOf<Product>, updates: SpuPatch, staffId?: string): Model[] {
    const { database } = this.dependencies;
    if (updates.code !== undefined && updates.code !== current.code) {
      throw new Error('商品款号修改必须通过重命名命令完成，以同步更新全部 SKU');
    }
    const { costPrice, retailPrice, ...others } = updates;
    const patch = { ...others, costPrice: costPrice ?? undefined, retailPrice: retailPrice ?? undefined };
    const product = database.collection(Product).modelOf(current);
    assertStorableProduct(mergeSpuFields(spuStateOf(product), patch));
    const version = prepareNextProductVersion(database, current, { eventType: 'updated', updates: patch });
    return [version, ...this.prepareLog('update', current, staffId)];
  }

  updateSpu(tenantId: string, productBusinessId: string, updates: SpuPatch, staffId?: string): Model[] {
    return this.prepareSpuUpdate(this.readSpuForUpdate(tenantId, productBusinessId), updates, staffId);
  }

  readSpuDeleteState(tenantId: string, productBusinessId: string): SpuDeleteState {
    const product = this.readSpuForUpdate(tenantId, productBusinessId);
    const { database } = this.dependencies;
    return { product, skus: fetchSkusByProductBusinessIds(database, tenantId, [productBusinessId]) };
  }

  /** Prepares the deletion without a look at the stock, which the commands check. */
  prepareSpuDelete({ product, skus }: SpuDeleteState, staffId?: string): Model[] {
    const { database } = this.dependencies;
    return [
      prepareNextProductVersion(database, product, { eventType: 'deleted' }),
      ...this.prepareLog('delete', product, staffId),
      ...skus.map((sku) => this.prepareSkuDelete(sku)),
    ];
  }

  deleteSpu(tenantId: string, productBusinessId: string, staffId?: string): Model[] {
    return this.prepareSpuDelete(this.readSpuDeleteState(tenantId, productBusinessId), staffId);
  }

  /** Creates a SKU, or returns the one that the product has already. */
  createSku(
    tenantId: string,
    productBusinessId: string,
    sku: NewSku,
  ): { readonly ops: readonly Model[]; readonly sku: SkuRow } {
    const { ops, skus } = this.dependencies.skuPipeline.prepare(tenantId, [{ ...sku, productBusinessId }]);
    return { ops, sku: requireSku(skus, buildSkuMaterializationKey(productBusinessId, sku)) };
  }

  readSkuDeleteState(tenantId: string, skuBusinessId: string): SkuRow {
    const sku = findLatestByBusinessId(this.dependencies.database, ProductSku, tenantId, skuBusinessId);
    if (!sku) throw new Error(`SKU not found: ${skuBusinessId}`);
    return sku;
  }

  prepareSkuDelete(sku: SkuRow): ProductSku {
    return prepareNextSkuVersion(this.dependencies.database, sku, { eventType: 'deleted' });
  }

  assertSkuHasZeroInventory(tenantId: string, skuBusinessId: string): void {
    const { database } = this.dependencies;
    const shops = queryMutationAuthoritativeSkuBalancesGroupedByShop(database, tenantId, [skuBusinessId]);
    for (const [shopId, balances] of shops) {
      const balance = balances.get(skuBusinessId) ?? 0;
      if (balance !== 0) throw new Error(`SKU still has non-zero inventory in shop ${shopId}: ${balance}`);
    }
  }

  deleteSku(tenantId: string, skuBusinessId: string): ProductSku {
    const sku = this.readSkuDeleteState(tenantId, skuBusinessId);
    this.assertSkuHasZeroInventory(tenantId, skuBusinessId);
    return this.prepareSkuDelete(sku);
  }

  /** The suppliers of a product, the usual one first. */
  getProductSuppliers(tenantId: string, productBusinessId: string): SupplierOfProduct[] {
    const { database } = this.dependencies;
    const ofProduct = eq('product_business_id', productBusinessId);
    const links = latestByTenant(
      database,
      ProductSupplier,
      tenantId,
      ofProduct,
      sortBy('is_default', 'desc'),
    ).rows();
    const ids = links.map((link) => link.supplier_id);
    const names = new Map(
      fetchInFieldChunks(database, Supplier, 'id', ids).map(({ id, name }) => [id, name]),
    );
    return links.flatMap((link) => {
      const supplierName = names.get(link.supplier_id);
      return supplierName ? [{ supplierId: link.supplier_id, supplierName, isDefault: link.is_default }] : [];
    });
  }

  ensureSkuEntities(
    items: readonly CartItem[],
    context: SkuMaterializationContext,
  ): Promise<MaterializedSkus> {
    return this.materializer.ensureSkuEntities(items, context);
  }

  materializeSkuLines(params: MaterializeSkuLinesParams): Promise<MaterializedSkus> {
    return this.materializer.materializeSkuLines(params);
  }

  materializeSku(params: MaterializeSkuParams): Promise<SkuRow> {
    return this.materializer.materializeSku(params);
  }

  getSkuBreakdown(tenantId: string, shopId: string, productBusinessId: string): SkuRefinementBreakdown {
    return this.dependencies.skuRefinement.getBreakdown(tenantId, shopId, productBusinessId);
  }

  getDefaultSkuStatusMap(tenantId: string, skuBusinessIds: readonly string[]): Map<string, boolean> {
    return getDefaultSkuStatusMap(this.dependencies.database, tenantId, skuBusinessIds);
  }

  isDefaultSku(tenantId: string, skuBusinessId: string): boolean {
    return this.getDefaultSkuStatusMap(tenantId, [skuBusinessId]).get(skuBusinessId) ?? false;
  }

  private prepareLog(
    operationType: OperationLogParams['operationType'],
    product: RowOf<Product>,
    staffId: string | undefined,
  ): Model[] {
    if (!staffId) return [];
    return [
      this.dependencies.log.prepareLogOp({
        tenantId: product.tenant_id,
        userId: staffId,
        operationType,
        module: 'product',
        action: `${operationType}_spu`,
        resourceType: 'product',
        resourceId: product.business_id,
      }),
    ];
  }
}
