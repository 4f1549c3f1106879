/*
 * Works out which SKUs a document's lines stand on, creates those that are lacking, and returns
 * the finished lines with their SKU rows. The lines are first judged, then share one registry that
 * the later steps fill: SKUs named by a line go in under their business id, SKUs found or created
 * by colour and size under their materialization key. Assembly reads that registry, so it has to
 * come last. New rows are prepared as operations on the transaction that the caller passes in or
 * that `materializeSkuLines` opens. `materializeSku` skips the lines altogether and looks up or
 * creates a single SKU by its key.
 */
import type { Database } from '@marwinto/object-store';
import { CatalogUnavailableError } from '@marwinto/shared/documents';
import type { SpecAxisLabelsInput } from '@marwinto/shared/sku';
import type { StockWriteCostPolicyService } from '../cost/index.ts';
import {
  authorizeRequiredUserSyncWrite,
  authorizeUserSyncWrite,
  type DbTransaction,
  dbWriteTransaction,
  type OfflineWritePermit,
  type OfflineWritePolicy,
  ValidationError,
} from '../database/index.ts';
import { fetchLatestSkuRecordsByBusinessIds } from '../documents/index.ts';
import { fetchProductsByBusinessIds } from '../reads/index.ts';
import type { CartItem, MaterializationScene } from './cart-item.ts';
import { identifyProducts } from './cart-item-products.ts';
import { bindInventoryQuantityUnits } from './inventory-units.ts';
import type { SpecNames } from './line-prices.ts';
import { type AnalyzedLine, assembleMaterializedItems, type MaterializedItem } from './lines.ts';
import {
  assertOfflineSalesAttributeInputsAllowed,
  type CreateSkuPriceResolver,
  collectNeededSkus,
  collectNotedSpecs,
  createSkuPricer,
  OFFLINE_NEW_SKU_ERROR,
  type SkuCell,
} from './missing-skus.ts';
import {
  analyzeSkuMaterializationRequirement,
  materializationDecisionToValidationMessage,
} from './requirements.ts';
import type { SkuCreationPipeline, SkuOwner } from './sku-creation.ts';
import { fetchSkusByMaterializationKey } from './sku-names.ts';
import { buildSkuMaterializationKey, requireSku, type SkuRegistry, type SkuRow } from './sku-registry.ts';

export interface SkuMaterializerDependencies {
  readonly database: Database;
  readonly skuPipeline: SkuCreationPipeline;
  /**
   * Asked for a cost only when neither the caller's rule nor the line price settles the cost of a
   * new SKU.
   */
  readonly costPolicy: Pick<StockWriteCostPolicyService, 'resolveMaterializationCostBaseline'>;
  readonly offlineWrites: OfflineWritePolicy;
}

/**
 * The two prepared maps take precedence over the database: a product or SKU found in them isn't
 * looked up there. A caller that creates products in the same write has to pass them here, or the
 * lookup by business id fails for them.
 */
export interface SkuMaterializationContext {
  readonly tenantId: string;
  readonly shopId: string;
  readonly scene: MaterializationScene;
  /** The write of the document, which also stores what is missing. */
  readonly tx: DbTransaction;
  /** Products that the same write creates, by business id. */
  readonly preparedProducts?: ReadonlyMap<string, SkuOwner> | undefined;
  /** The SKUs of these products, each under its `buildSkuMaterializationKey`. */
  readonly preparedSkus?: ReadonlyMap<string, SkuRow> | undefined;
  /**
   * May leave `costPrice` undefined, in which case the scene's own cost rule applies. Without a
   * resolver that rule prices each new SKU.
   */
  readonly resolveCreateSkuPrices?: CreateSkuPriceResolver | undefined;
  readonly specAxisLabels?: SpecAxisLabelsInput;
}

export interface MaterializedSkus {
  /** The finished lines in the order of the entered ones; an entered line can give several. */
  readonly items: readonly MaterializedItem[];
  /**
   * Holds the whole registry, so it covers SKUs that lines named as well as those found or created
   * for them.
   */
  readonly skusByBusinessId: ReadonlyMap<string, SkuRow>;
}

/**
 * Has no transaction and no prepared products: the write is opened from these values, so products
 * have to be stored already. An omitted `permit` is obtained first.
 */
export interface MaterializeSkuLinesParams {
  readonly items: readonly CartItem[];
  readonly tenantId: string;
  readonly shopId: string;
  readonly scene: MaterializationScene;
  readonly operatedBy: string;
  readonly permissions: readonly string[];
  readonly permit?: OfflineWritePermit | undefined;
}

/**
 * One object serves three purposes: its spec names build the key, its ids authorise the write, and
 * the whole of it is the creation request. It carries no prices, so a SKU created this way is
 * requested without any.
 */
export interface MaterializeSkuParams extends SpecNames {
  readonly tenantId: string;
  readonly productBusinessId: string;
  readonly userId: string;
  readonly permissions: readonly string[];
}

/**
 * Turns the lines of a document into lines that each stand on one SKU. Colours, sizes and SKUs that the catalogue lacks
 * are stored together with the document, or not at all.
 */
export class SkuMaterializer {
  private readonly dependencies: SkuMaterializerDependencies;

  constructor(dependencies: SkuMaterializerDependencies) {
    this.dependencies = dependencies;
  }

  /** Runs while the document's write reads. */
  async ensureSkuEntities(
    items: readonly CartItem[],
    context: SkuMaterializationContext,
  ): Promise<MaterializedSkus> {
    const { database } = this.dependencies;
    const { tenantId, scene } = context;
    // Throws for the first line that can't be submitted, before any SKU is looked up or an
    // operation is added.
    const analyzed = analyzeRequirements(identifyProducts(database, tenantId, items), context);
    // From here on the registry is shared and changed in place. The steps below depend on their
    // order, since each reads what the earlier ones registered.
    const registry = registerNamedSkus(database, tenantId, analyzed);
    // Only counts and transfers pass through the binding of units. It reads the named SKUs, so it
    // follows their registration, and the later steps must use the lines it returns instead of
    // `analyzed`.
    const lines =
      scene === 'inventoryCheck' || scene === 'inventoryTransfer'
        ? bindInventoryQuantityUnits(database, tenantId, analyzed, registry, scene)
        : analyzed;
    // Comes before the check for live SKUs, because that check also accepts a product's default
    // SKU, which may be registered only here.
    await this.ensureEntities(lines, registry, context);
    assertNamedSkusAreLive(database, tenantId, lines, registry);
    return {
      items: assembleMaterializedItems(lines, registry, scene),
      skusByBusinessId: new Map(Array.from(registry.values(), (sku) => [sku.business_id, sku])),
    };
  }

  /** Like `ensureSkuEntities`, but in a write of its own. */
  async materializeSkuLines(params: MaterializeSkuLinesParams): Promise<MaterializedSkus> {
    const { database, offlineWrites } = this.dependencies;
    // What remains after the destructuring, such as tenant, shop and scene, serves both the
    // authorisation and the context of `ensureSkuEntities`.
    const { items, operatedBy, permissions, ...context } = params;
    // Settled before the transaction opens. A permit handed in by the caller spares a second
    // check.
    const permit = params.permit ?? (await offlineWrites.assertOfflineWriteAllowed('product.update'));
    return dbWriteTransaction(database, {
      authority: authorizeRequiredUserSyncWrite(permit, { ...context, userId: operatedBy, permissions }),
      read: (tx) => this.ensureSkuEntities(items, { ...context, tx }),
      // Nothing is left to write at this point: the operations were added to `tx` during the read,
      // so the result is just passed through.
      writeSync: (materialized) => materialized,
    });
  }

  /** The SKU of a colour and a size, created when the product has none. */
  async materializeSku(params: MaterializeSkuParams): Promise<SkuRow> {
    const { database, skuPipeline, offlineWrites } = this.dependencies;
    const { tenantId, productBusinessId, userId, permissions } = params;
    const key = buildSkuMaterializationKey(productBusinessId, params);
    // A SKU that exists is returned without asking for a permit, so a plain lookup works even
    // where writing isn't allowed.
    const existing = fetchSkusByMaterializationKey(database, tenantId, [productBusinessId]).get(key);
    if (existing) return existing;

    const permit = await offlineWrites.assertOfflineWriteAllowed('product.update');
    return dbWriteTransaction(database, {
      authority: authorizeUserSyncWrite(permit, { tenantId, userId, permissions }),
      writeSync: (_, tx) => {
        // `prepare` returns the rows under the same materialization keys, which is why the key
        // built above finds the new SKU.
        const { ops, skus } = skuPipeline.prepare(tenantId, [params]);
        tx.add(ops);
        return requireSku(skus, key);
      },
    });
  }

  /** Fills the registry with every SKU that the lines need. */
  private async ensureEntities(
    lines: readonly AnalyzedLine[],
    registry: SkuRegistry,
    context: SkuMaterializationContext,
  ): Promise<void> {
    const { database, skuPipeline, offlineWrites } = this.dependencies;
    const { tenantId, scene, tx } = context;
    // Must run even if nothing turns out to be missing, as it also registers the SKUs that exist.
    const missing = this.registerKnownSkus(collectNeededSkus(lines, registry), registry, context);
    const notedSpecs = collectNotedSpecs(lines);
    // Leaves early so that a document with nothing new neither asks for the offline policy nor
    // adds operations.
    if (missing.length === 0 && notedSpecs.length === 0) return;

    // Under the offline policy a sale may use what is stored but add nothing. A missing SKU is
    // refused outright, while noted colours and sizes pass if they exist, and the method then
    // returns without touching `tx`.
    if (scene === 'sales' && (await offlineWrites.isOfflineSalesOnlyPolicyActive())) {
      if (missing.length > 0) throw new ValidationError(OFFLINE_NEW_SKU_ERROR);
      assertOfflineSalesAttributeInputsAllowed(database, tenantId, notedSpecs);
      return;
    }
    const created = skuPipeline.prepare(tenantId, this.toRequests(missing, context));
    // Noted specs get their colours and sizes stored but no SKU, because their lines stand on the
    // default SKU.
    tx.add(created.ops, skuPipeline.prepareAttributesOnly(tenantId, notedSpecs));
    // Assembly runs in the same write and takes the new SKUs from the registry, so they have to be
    // entered under their keys here.
    for (const [key, sku] of created.skus) registry.set(key, sku);
  }

  /** Registers the SKUs that exist, and returns those that are left to create. */
  private registerKnownSkus(
    needed: ReadonlyMap<string, SkuCell>,
    registry: SkuRegistry,
    { tenantId, preparedSkus }: SkuMaterializationContext,
  ): SkuCell[] {
    const unprepared = [...needed].filter(([key]) => !preparedSkus?.has(key));
    // Can repeat an id: two missing sizes of one product give it twice.
    const productIds = unprepared.map(([, cell]) => cell.productBusinessId);
    const stored = fetchSkusByMaterializationKey(this.dependencies.database, tenantId, productIds);
    // Does two things in one pass: a cell with a SKU is registered and drops out, a cell without
    // one stays in the result.
    return [...needed].flatMap(([key, cell]) => {
      // A prepared SKU wins over a stored one with the same key.
      const sku = preparedSkus?.get(key) ?? stored.get(key);
      if (sku) registry.set(key, sku);
      return sku ? [] : [cell];
    });
  }

  private toRequests(cells: readonly SkuCell[], context: SkuMaterializationContext) {
    const { database, costPolicy } = this.dependencies;
    const { tenantId, shopId, scene, resolveCreateSkuPrices } = context;
    // Throws if a product can't be found, so no request is built for an unknown one.
    const products = findProducts(database, cells, context);
    // One pricer serves the whole batch, since it remembers cost baselines: three new sizes of one
    // product cost at most one lookup.
    const priceOf = createSkuPricer(
      scene,
      (productBusinessId) =>
        costPolicy.resolveMaterializationCostBaseline({ tenantId, shopId, productBusinessId }),
      resolveCreateSkuPrices,
    );
    return cells.map((cell) => ({
      productBusinessId: cell.productBusinessId,
      colorName: cell.colorName,
      sizeName: cell.sizeName,
      ...priceOf(cell),
      product: products.get(cell.productBusinessId),
    }));
  }
}

function analyzeRequirements(
  items: readonly CartItem[],
  { scene, specAxisLabels }: SkuMaterializationContext,
): AnalyzedLine[] {
  return items.map((item) => {
    const decision = analyzeSkuMaterializationRequirement(item, scene);
    if (decision.kind === 'valid') return { item, requirement: decision.requirement };
    throw new ValidationError(materializationDecisionToValidationMessage(decision, specAxisLabels));
  });
}

/**
 * Looks up the ids that lines carry themselves: that of a resolved line, and the item's own for a
 * line that only notes its cells. An id without a record gets no entry, and
 * `assertNamedSkusAreLive` relies on that gap.
 */
function registerNamedSkus(
  database: Database,
  tenantId: string,
  lines: readonly AnalyzedLine[],
): SkuRegistry {
  const ids = lines.map(({ item, requirement }) => {
    if (requirement.type === 'resolved') return requirement.skuBusinessId;
    return requirement.type === 'default-breakdown' ? (item.skuBusinessId ?? '') : '';
  });
  return new Map(
    fetchLatestSkuRecordsByBusinessIds(database, tenantId, ids).map((sku) => [sku.business_id, sku]),
  );
}

/** Throws for a deleted SKU: goods can be deleted at another till while they stand on a bill here. */
function assertNamedSkusAreLive(
  database: Database,
  tenantId: string,
  lines: readonly AnalyzedLine[],
  registry: SkuRegistry,
): void {
  // A line passes if its own SKU is registered, or if the default SKU of its product is, for
  // example because another line needed it. Only the first line that fails both is reported.
  const gone = lines.find(
    ({ item: { productBusinessId }, requirement }) =>
      requirement.type === 'resolved' &&
      !registry.has(requirement.skuBusinessId) &&
      !registry.has(buildSkuMaterializationKey(productBusinessId ?? '')),
  );
  if (!gone) return;
  // This second lookup runs only on failure, to tell a deleted SKU from a deleted product in the
  // error.
  const isProductLive =
    fetchProductsByBusinessIds(database, tenantId, [gone.item.productBusinessId]).length > 0;
  throw new CatalogUnavailableError({ ...gone.item, kind: isProductLive ? 'sku' : 'product' });
}

function findProducts(
  database: Database,
  cells: readonly SkuCell[],
  { tenantId, preparedProducts }: SkuMaterializationContext,
): Map<string, SkuOwner> {
  // A copy, so that the caller's map stays unchanged when stored products are added.
  const products = new Map(preparedProducts);
  // Shrinks as products are found; what is left after the loop has no product at all.
  const others = new Set(cells.map((cell) => cell.productBusinessId).filter((id) => !products.has(id)));
  for (const product of fetchProductsByBusinessIds(database, tenantId, [...others])) {
    products.set(product.business_id, product);
    others.delete(product.business_id);
  }
  if (others.size === 0) return products;
  // Two failures are told apart. If a line that isn't for a new product lacks its product, the
  // user gets a catalogue error naming that line. If only new products are left, they weren't
  // prepared before this step, which is a mistake in the calling code and throws a plain error.
  const gone = cells.find(
    ({ item, productBusinessId }) => others.has(productBusinessId) && !item.isNewProduct,
  );
  if (gone) throw new CatalogUnavailableError({ ...gone.item, kind: 'product' });
  throw new Error(
    `SkuMaterializer: SPU not found for productBusinessId=[${[...others].join(', ')}]；请确保在 ensureSkuEntities 之前由 ProductCreationPipeline 建档草稿新品，或传入现有商品的 productBusinessId`,
  );
}
