/*
 * Turns the lines of a sale or purchase into the rows for products that the catalogue lacks,
 * together with their packs, SKUs and, on request, supplier links. Each public method first has
 * the lines analysed into a plan, then `materializePlan` looks up the planned codes, prepares what
 * is missing and requests the SKUs. A map from plan key to product row is filled with found
 * products first and new ones after, and the later steps read it. Nothing is written here: the
 * rows go back as `ops`, and any refusal throws before the caller receives them.
 */
import { type Database, eq, type Model, type RowOf } from '@marwinto/object-store';
import { canonicalizeProductCodeIdentity, productCodeEqualityProbeValues } from '@marwinto/shared/naming';
import { resolvePersistConversionInput } from '@marwinto/shared/pricing';
import {
  analyzeCatalogMaterializationRequirements,
  analyzeProductCreationRequirements,
  type CatalogMaterializationItem,
  type MaterializationRequirements,
  type ProductCreationItem,
  type ProductRequirement,
} from '@marwinto/shared/product-identity';
import { isSameProductQuantityUnit, type MeasureDimension } from '@marwinto/shared/units';
import { assertProductCreationInputsForPersistence } from '@marwinto/shared/validation';
import { assertCanWriteSyncTable, fetchByTenantAndFieldChunks, Product } from '../database/index.ts';
import { readDefaultBaseUnit } from '../reads/index.ts';
import {
  type SkuCreationPipeline,
  type SkuRequest,
  type SkuRow,
  suggestRetailPrice,
} from '../sku-materialisation/index.ts';
import { ensureSeedMasterDataReady } from './category-policy.ts';
import { ProductDraftUnitConflictError } from './code-conflicts.ts';
import { assertMeasureProductCreationEnabled, validateProductBaseUnitFields } from './invariants.ts';
import { prepareNewProduct } from './new-product.ts';
import { prepareSupplierLinkUpserts } from './supplier-links.ts';
import { prepareProductUnitConversionUpsertOps } from './unit-conversions.ts';

/**
 * The current version of a row that isn't deleted. Without both conditions, the code of a deleted
 * product or an outdated version could pass for a product in the catalogue.
 */
const LIVE = [eq('is_latest', true), eq('is_deleted', false)] as const;

export type MeasureDimensionsReader = (tenantId: string) => readonly MeasureDimension[];

export interface ProductCreationPipelineDependencies {
  readonly database: Database;
  readonly skuPipeline: SkuCreationPipeline;
  /**
   * A function and not a list, so the setting is looked up at the time of each creation.
   */
  readonly readEnabledMeasureDimensions: MeasureDimensionsReader;
}

/** The document that brings new products along, and its author. */
export interface CatalogCreationContext {
  readonly tenantId: string;
  readonly originBillNo: string;
  readonly permissions: readonly string[];
}

export interface PurchaseCreationContext {
  readonly tenantId: string;
  readonly billNo: string;
  readonly supplierId: string;
  readonly permissions: readonly string[];
}

export interface ProductCreationOptions {
  /** The tenant's category for everything else, when it is known already. */
  readonly defaultCategoryId?: string | undefined;
}

export interface PreparedProducts {
  readonly ops: readonly Model[];
  readonly entities: {
    /** The products, found or new, by business id. */
    readonly products: ReadonlyMap<string, RowOf<Product>>;
    /** The SKUs, found or new, each under its `buildSkuMaterializationKey`. */
    readonly skus: ReadonlyMap<string, SkuRow>;
  };
}

/** The state of the write so far: the planned products by the key of their plan, found or new. */
interface Materialization {
  readonly plan: MaterializationRequirements;
  /**
   * Keyed by plan, unlike the products in `prepared`, which are keyed by business id. Supplier
   * links and SKUs of the plan refer to the plan's key, so this map is what connects them to real
   * ids.
   */
  readonly products: ReadonlyMap<string, RowOf<Product>>;
  readonly prepared: PreparedProducts;
}

/**
 * Prepares the products that a document introduces, with their packs and SKUs. The caller adds them to the document's
 * write. Products that exist already are used as they are.
 */
export class ProductCreationPipeline {
  private readonly dependencies: ProductCreationPipelineDependencies;

  constructor(dependencies: ProductCreationPipelineDependencies) {
    this.dependencies = dependencies;
  }

  /** Prepares the new products of a sale. */
  prepareCatalogWithoutSupplierLinks(
    items: readonly CatalogMaterializationItem[],
    context: CatalogCreationContext,
    options: ProductCreationOptions = {},
  ): PreparedProducts {
    const plan = analyzeCatalogMaterializationRequirements(items, context);
    return this.materializePlan(plan, context, options).prepared;
  }

  /** Prepares the new products of a purchase, which records its supplier's prices itself. */
  prepareWithoutSupplierLinks(
    items: readonly ProductCreationItem[],
    context: PurchaseCreationContext,
    options: ProductCreationOptions = {},
  ): PreparedProducts {
    return this.materializePurchase(items, context, options).prepared;
  }

  /** Prepares new products, and records what the supplier asks for them. */
  prepare(
    items: readonly ProductCreationItem[],
    context: PurchaseCreationContext,
    options: ProductCreationOptions = {},
  ): PreparedProducts {
    const { plan, products, prepared } = this.materializePurchase(items, context, options);
    // The plan knows a product by its key, while a link needs its business id. That id is certain
    // once the products have been found or prepared, so the links come last.
    const quotes = Array.from(plan.supplierLinks.values()).flatMap((planned) => {
      const product = products.get(planned.productKey);
      return product ? [{ ...planned, productBusinessId: product.business_id }] : [];
    });
    const links = prepareSupplierLinkUpserts(this.dependencies.database, context.tenantId, quotes);
    // The entities stay the same, as supplier links aren't among them.
    return { ...prepared, ops: [...prepared.ops, ...links] };
  }

  private materializePurchase(
    items: readonly ProductCreationItem[],
    context: PurchaseCreationContext,
    options: ProductCreationOptions,
  ): Materialization {
    // The lines are checked before they are analysed, so the plan is built from what the check
    // returns.
    const plan = analyzeProductCreationRequirements(
      assertProductCreationInputsForPersistence(items),
      context,
    );
    return this.materializePlan(plan, context, options);
  }

  private materializePlan(
    plan: MaterializationRequirements,
    context: Pick<CatalogCreationContext, 'tenantId' | 'permissions'>,
    options: ProductCreationOptions,
  ): Materialization {
    const { database, skuPipeline } = this.dependencies;
    const { tenantId } = context;
    // This comes first because it throws while the tenant's basic data haven't arrived, and
    // because it supplies the category for products that have none.
    const { uncategorizedCategoryId } = ensureSeedMasterDataReady(database, tenantId);
    const defaultCategoryId = options.defaultCategoryId ?? uncategorizedCategoryId;

    const products = this.findProducts(plan, tenantId);
    // What the catalogue has is left alone: no new version is prepared for a found product, even
    // if the line carries other prices.
    const missing = [...plan.products.values()].filter((planned) => !products.has(planned.key));
    // Checked for the missing products alone. A measured product that exists can still be used
    // after its dimension has been switched off.
    this.assertMeasuresEnabled(missing, tenantId);
    const ops = missing.flatMap((planned) => {
      // An empty category id counts as none, hence `||` and not `??`.
      const created = this.prepareProduct(
        { ...planned, categoryId: planned.categoryId || defaultCategoryId },
        context,
      );
      // From here on, a new product looks like a found one to the steps below.
      products.set(planned.key, created.product.raw);
      return created.ops;
    });
    // This has to follow the loop, since a SKU request needs the product's row and is dropped if
    // the map lacks it.
    const { ops: skuOps, skus } = skuPipeline.prepare(tenantId, skuRequestsOf(plan, products));
    const byBusinessId = new Map(Array.from(products.values(), (product) => [product.business_id, product]));
    return {
      plan,
      products,
      prepared: { ops: [...ops, ...skuOps], entities: { products: byBusinessId, skus } },
    };
  }

  /** The planned products that are in the catalogue, each under the key of its plan. */
  private findProducts(plan: MaterializationRequirements, tenantId: string): Map<string, RowOf<Product>> {
    const planned = [...plan.products.values()];
    // A code may be stored in another spelling than the planned one, as `a1` is for `A1`, so the
    // query asks for each form that counts as equal.
    const codes = planned.flatMap(({ productCode }) => productCodeEqualityProbeValues(productCode));
    // The rows are keyed by the canonical code, which makes the stored `a1` and the planned `A1`
    // meet in the lookup below.
    const stored = new Map(
      fetchByTenantAndFieldChunks(this.dependencies.database, Product, tenantId, 'code', codes, LIVE).map(
        (product) => [canonicalizeProductCodeIdentity(product.code), product],
      ),
    );
    return new Map(
      planned.flatMap((requirement) => {
        const product = stored.get(requirement.productCode);
        if (!product) return [];
        // A product with the same code may still be a different one. Throwing here stops the whole
        // document before any row is prepared.
        assertSameProduct(requirement, product);
        return [[requirement.key, product] as const];
      }),
    );
  }

  private assertMeasuresEnabled(planned: readonly ProductRequirement[], tenantId: string): void {
    // `flatMap` drops the empty array that stands for a missing unit, so `units` holds real units
    // and nothing else.
    const units = planned.flatMap(({ measureUnit }) => measureUnit || []);
    // A document without new measured products doesn't need the tenant's setting at all.
    if (units.length === 0) return;
    const enabled = this.dependencies.readEnabledMeasureDimensions(tenantId);
    for (const unit of units) assertMeasureProductCreationEnabled(enabled, unit);
  }

  private prepareProduct(
    planned: ProductRequirement,
    { tenantId, permissions }: Pick<CatalogCreationContext, 'tenantId' | 'permissions'>,
  ): { readonly product: Product; readonly ops: readonly Model[] } {
    const { database } = this.dependencies;
    // Empty when the product has no pack. The checks and the conversion rows below all depend on
    // it.
    const input = resolvePersistConversionInput(planned);
    const problem = validateProductBaseUnitFields(
      planned,
      input?.packUnitName,
      readDefaultBaseUnit(tenantId),
    );
    // The validator doesn't know which product it is looking at, so the code is added for
    // documents with many lines.
    if (problem) throw new Error(`商品「${planned.productCode}」：${problem}`);
    // The right to create conversions is asked for when one will be written, so products without a
    // pack don't require it.
    if (input) {
      const label = '商品包装换算';
      assertCanWriteSyncTable(permissions, { table: 'product_unit_conversions', operation: 'create', label });
    }

    // The plan is spread first so that the named fields win. A retail price that is missing or
    // null is replaced by one suggested from the cost, 14.99 for a cost of 9.99, whereas a price
    // of 0 is kept.
    const product = prepareNewProduct(database, tenantId, {
      ...planned,
      code: planned.productCode,
      businessId: planned.productBusinessId,
      retailPrice: planned.retailPrice ?? suggestRetailPrice(planned.costPrice),
    });
    const { businessId: productBusinessId } = product;
    // The product is new and can't have a conversion yet, hence `existing: null`. Its id is taken
    // from the prepared row, because the plan may have none and `prepareNewProduct` then generates
    // one.
    const conversion = input
      ? prepareProductUnitConversionUpsertOps(database, {
          tenantId,
          productBusinessId,
          existing: null,
          input,
        })
      : [];
    return { product, ops: [product, ...conversion] };
  }
}

/** Goods of one code are one product, so they must agree in what can't be changed. */
function assertSameProduct(planned: ProductRequirement, product: RowOf<Product>): void {
  const { productCode, productBusinessId } = planned;
  const stored = { measureUnit: product.measure_unit };
  // The stored quantities are counted in the product's unit, so a line in kilograms can't be
  // booked on a product counted in pieces.
  if (!isSameProductQuantityUnit(stored, planned)) {
    throw new ProductDraftUnitConflictError(productCode, stored, planned);
  }
  // A line without an id accepts whatever product has the code. A line with an id means one
  // particular product, and a different one under that code is refused.
  if (productBusinessId && productBusinessId !== product.business_id) {
    throw new Error(`已有款号 ${productCode}，请改款号或使用已有商品`);
  }
}

/** The SKUs of the lines, and for a product without colours and sizes its one SKU in any case. */
function skuRequestsOf(
  plan: MaterializationRequirements,
  products: ReadonlyMap<string, RowOf<Product>>,
): SkuRequest[] {
  const requested = [...plan.skus.values()].flatMap(
    ({ productKey, colorName, sizeName, costPrice, retailPrice }) => {
      const product = products.get(productKey);
      if (!product) return [];
      const productBusinessId = product.business_id;
      return [{ productBusinessId, colorName, sizeName, costPrice, retailPrice, product }];
    },
  );
  // A single product needs its SKU even if the plan lists none. These requests carry no prices and
  // come after those of the lines, so a product may be named twice.
  const singles = [...products.values()].filter((product) => product.spec_mode === 'single');
  return [...requested, ...singles.map((product) => ({ productBusinessId: product.business_id, product }))];
}
