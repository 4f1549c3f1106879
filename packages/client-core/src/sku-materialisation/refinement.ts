/*
 * Builds the matrix in which a product's quantity is split over its colours and sizes.
 * `getBreakdown` reads the product's spec mode and its SKUs, sets the default SKU apart, and turns
 * the others into colours, sizes and cells that start at a quantity of 0 and show the shop's
 * stock. Products in single mode, or with no SKU besides the default, get a single state and empty
 * lists instead. Nothing is written.
 */
import { type Database, eq } from '@marwinto/object-store';
import {
  buildSkuAllocationKey,
  buildVisibleSkuBreakdown,
  createMatrixSkuState,
  createSingleSkuState,
  createSkuAllocation,
  isDefaultSkuByFields,
  type SkuAllocations,
  type SkuBreakdown,
  type SkuCatalogColor,
  type SkuState,
  type SpecMode,
} from '@marwinto/shared/sku';
import { latestByTenant, Product } from '../database/index.ts';
import { queryInventoryBySkuBusinessIds } from '../reads/index.ts';
import { fetchNamedSkus, type NamedSku } from './sku-names.ts';

/** The colours, sizes and stock from which a product's quantities are entered. */
export interface SkuRefinementBreakdown {
  readonly skuState: SkuState;
  /** The product's SKUs with their stock, none of them taken yet. */
  readonly skuBreakdown: SkuBreakdown;
  /**
   * Ids of colours that existing SKUs use, without the placeholder for a missing colour.
   */
  readonly lockedColorIds: readonly string[];
  readonly lockedSizeIds: readonly string[];
  /**
   * Also false for a product in single mode that has SKUs with colours or sizes.
   */
  readonly hasRefinedSkus: boolean;
  readonly defaultSkuBusinessId: string | undefined;
}

/**
 * Takes the place of the colour or size that a SKU lacks, so that a SKU with only one of them
 * still gets a full cell key.
 */
const WITHOUT_ATTRIBUTE: SkuCatalogColor = { id: 'default', name: '' };

export class SkuRefinementService {
  private readonly database: Database;

  constructor(database: Database) {
    this.database = database;
  }

  getBreakdown(tenantId: string, shopId: string, productBusinessId: string): SkuRefinementBreakdown {
    // Comes first because it throws for an unknown product; otherwise such a product would look
    // like one without SKUs.
    const specMode = this.resolveSpecMode(tenantId, productBusinessId);
    const skus = fetchNamedSkus(this.database, tenantId, [productBusinessId]);
    const defaultSkuBusinessId = skus.find(isDefaultSkuByFields)?.sku.business_id;
    const refined = skus.filter((sku) => !isDefaultSkuByFields(sku));
    // Either condition is enough: single mode hides refined SKUs, and several specs without
    // refined SKUs leave no matrix to show.
    if (specMode === 'single' || refined.length === 0) {
      return {
        skuState: createSingleSkuState(defaultSkuBusinessId),
        skuBreakdown: [],
        lockedColorIds: [],
        lockedSizeIds: [],
        hasRefinedSkus: false,
        defaultSkuBusinessId,
      };
    }

    const colors = distinctAttributes(refined, colorOf);
    const sizes = distinctAttributes(refined, sizeOf);
    const lockedColorIds = colors.map(({ id }) => id).filter((id) => id !== WITHOUT_ATTRIBUTE.id);
    const lockedSizeIds = sizes.map(({ id }) => id);
    // The visible breakdown below is derived from this state, so both show the same cells.
    const skuState = createMatrixSkuState({
      policy: 'optional',
      catalog: {
        colors,
        sizes: sizes.map((size) => ({ ...size, sortOrder: 0 })),
        lockedColorIds,
        lockedSizeIds,
      },
      allocations: this.readAllocations(refined, tenantId, shopId),
    });
    return {
      skuState,
      skuBreakdown: buildVisibleSkuBreakdown(skuState),
      lockedColorIds,
      lockedSizeIds,
      hasRefinedSkus: true,
      defaultSkuBusinessId,
    };
  }

  resolveSpecMode(tenantId: string, productBusinessId: string): SpecMode {
    const product = latestByTenant(
      this.database,
      Product,
      tenantId,
      eq('business_id', productBusinessId),
    ).first();
    if (product) return product.specMode;
    throw new Error(
      `[SkuRefinementService.resolveSpecMode] product not found: businessId=${productBusinessId}`,
    );
  }

  /** Only colours and sizes that exist together as a SKU become a cell. */
  private readAllocations(skus: readonly NamedSku[], tenantId: string, shopId: string): SkuAllocations {
    const ids = skus.map(({ sku }) => sku.business_id);
    // One query covers the stock of the whole list, limited to this shop.
    const stock = queryInventoryBySkuBusinessIds(this.database, tenantId, shopId, ids);
    // Cells are keyed by colour and size. If two SKUs shared both, the later one would replace the
    // earlier.
    return Object.fromEntries(
      skus.map((sku) => {
        const color = colorOf(sku);
        const size = sizeOf(sku);
        // A SKU without a stock entry counts as 0.
        const inventory = stock.get(sku.sku.business_id) ?? 0;
        return [
          buildSkuAllocationKey(color.id, size.id),
          { ...createSkuAllocation(color, size, 0), inventory },
        ];
      }),
    );
  }
}

function colorOf({ sku, colorName }: NamedSku): SkuCatalogColor {
  // Decided by the id, not by the name: without a `color_id` the name is ignored.
  return sku.color_id ? { id: sku.color_id, name: colorName } : WITHOUT_ATTRIBUTE;
}

function sizeOf({ sku, sizeName }: NamedSku): SkuCatalogColor {
  return sku.size_id ? { id: sku.size_id, name: sizeName } : WITHOUT_ATTRIBUTE;
}

function distinctAttributes(
  skus: readonly NamedSku[],
  attributeOf: (sku: NamedSku) => SkuCatalogColor,
): SkuCatalogColor[] {
  // Keeps one entry per id, in the order of first appearance: 红/L, 红/S and 蓝/S give the colours 红
  // and 蓝.
  return [...new Map(skus.map(attributeOf).map((attribute) => [attribute.id, attribute])).values()];
}
