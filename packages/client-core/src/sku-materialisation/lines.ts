/*
 * Builds the finished lines of a document from analysed cart lines and the SKUs in the registry.
 * The type of each requirement chooses the path: a breakdown gives one item per entry, while the
 * other types give a single item for the whole line. Both paths share the same base fields and
 * take their prices from line-prices.ts. The registry is only read here, so the SKUs must be in it
 * before assembly starts.
 */
import type { LineCustomFields, SkuBreakdown } from '@marwinto/shared/sku';
import type { LinePackFields } from '@marwinto/shared/units';
import { createLogger } from '../diagnostics/index.ts';
import { type CartItem, displaySkuOf, type MaterializationScene } from './cart-item.ts';
import {
  requirePricedMaterializedUnitPrice,
  resolveCartItemSubmitUnitPrice,
  resolveMaterializedLineUnitPrice,
  type SpecNames,
} from './line-prices.ts';
import {
  type BreakdownEntry,
  deriveVisibleBreakdown,
  type SkuMaterializationRequirement,
} from './requirements.ts';
import {
  buildSkuMaterializationKey,
  DEFAULT_COLOR,
  DEFAULT_SIZE,
  DEFAULT_SPEC,
  requireSkuProductBusinessId,
  type SkuRegistry,
  type SkuRow,
} from './sku-registry.ts';

/** One finished line of a document: some pieces of one SKU. */
export interface MaterializedItem extends LinePackFields {
  /** The id of the line as it was entered, which several of these can share. */
  readonly id: string | undefined;
  readonly productCode: string | null | undefined;
  readonly customFields: LineCustomFields | undefined;
  readonly isNewProduct: boolean | undefined;
  /** All cells of the line as it was entered. */
  readonly skuBreakdown?: SkuBreakdown;
  readonly measureUnit: string | null | undefined;
  readonly productBusinessId: string;
  /** The id of the SKU's row. */
  readonly skuId: string;
  readonly skuBusinessId: string;
  /**
   * The code in the SKU's row, kept even where `sku` shows another name, such as 库存__默认 beside 尾货
   * A.
   */
  readonly skuCode: string;
  /** The SKU as the document shows it. */
  readonly sku: string;
  readonly costPrice: number | null;
  readonly colorName: string;
  readonly sizeName: string;
  /** The quantity in base units. */
  readonly quantity: number;
  /** The price per base unit. */
  readonly unitPrice: number;
  /**
   * For a cell of a breakdown this is the cell's own inventory, not the snapshot of the entered
   * line.
   */
  readonly bookQuantitySnapshot: number | undefined;
  readonly inventory: number | undefined;
  /**
   * Carried over only on the path that gives a single item; the items of a breakdown don't have
   * it.
   */
  readonly originalDetailId?: string | undefined;
}

/**
 * A cart line with the decision on the SKUs it needs. A breakdown takes its quantities from the
 * requirement's entries, the other types from the item.
 */
export interface AnalyzedLine {
  readonly item: CartItem;
  readonly requirement: SkuMaterializationRequirement;
}

const log = createLogger('SkuMaterializer');

/** Lines without a product are left out. */
export function assembleMaterializedItems(
  lines: readonly AnalyzedLine[],
  registry: SkuRegistry,
  scene: MaterializationScene,
): MaterializedItem[] {
  return lines.flatMap(({ item, requirement }) => {
    // The test looks at the item, not at the requirement, so a line entered with only a SKU must
    // have been given its product before this point or it is dropped.
    if (item.productBusinessId) return assembleLine(item, requirement, registry, scene);
    log.warn('Skipping item without productBusinessId in assembly');
    return [];
  });
}

function assembleLine(
  item: CartItem,
  requirement: SkuMaterializationRequirement,
  registry: SkuRegistry,
  scene: MaterializationScene,
): MaterializedItem[] {
  switch (requirement.type) {
    case 'breakdown': {
      const skuOf = (entry: BreakdownEntry) => {
        // The key joins product, colour and size, so an entry 蓝/M is found under the product id
        // followed by __蓝__M.
        const sku = registry.get(buildSkuMaterializationKey(requirement.productBusinessId, entry));
        // Failing here stops the whole document; skipping the cell would lose its quantity without
        // notice.
        if (!sku) throw new Error(`实体化失败：找不到 SKU ${entry.colorName}/${entry.sizeName}`);
        return { sku, shownSku: sku.sku };
      };
      return assembleBreakdown(item, requirement.entries, skuOf, scene);
    }
    case 'default-breakdown': {
      // All entries share this one SKU and differ only in the names they note: 红/M with 1 and 蓝/均码
      // with 2 become two items with the same skuId.
      const sku = lookupDefaultSku(registry, requirement.productBusinessId, item.productCode);
      const shownSku = displaySkuOf(item) ?? sku.sku;
      return assembleBreakdown(item, requirement.entries, () => ({ sku, shownSku }), scene);
    }
    case 'resolved': {
      const sku = registry.get(requirement.skuBusinessId);
      if (sku) return [assembleSingle(item, sku, namesOf(item), scene)];
      log.warn('Resolved SKU not found in registry; falling back to default SKU');
      // The fallback also replaces the line's own colour and size with the default names. The
      // caller has already checked productBusinessId, so the empty string only satisfies the type.
      return [assembleDefault(item, item.productBusinessId ?? '', registry, scene)];
    }
    case 'default':
      return [assembleDefault(item, requirement.productBusinessId, registry, scene)];
  }
}

function lookupDefaultSku(
  registry: SkuRegistry,
  productBusinessId: string,
  productCode: string | null | undefined,
): SkuRow {
  const sku = registry.get(buildSkuMaterializationKey(productBusinessId));
  if (!sku) throw new Error(`实体化失败：找不到默认 SKU (product=${productCode || productBusinessId})`);
  return sku;
}

function assembleBreakdown(
  item: CartItem,
  entries: readonly BreakdownEntry[],
  skuOf: (entry: BreakdownEntry) => { readonly sku: SkuRow; readonly shownSku: string },
  scene: MaterializationScene,
): MaterializedItem[] {
  // Computed once from the entered line, so that each of its items carries the full set of cells
  // and not just its own.
  const skuBreakdown = deriveVisibleBreakdown(item);
  return entries.map((entry) => {
    const { colorName, sizeName, quantity, inventory } = entry;
    const { sku, shownSku } = skuOf(entry);
    const price = resolveMaterializedLineUnitPrice(item, entry, scene);
    return {
      ...buildMaterializedLineBase(item, sku),
      skuBreakdown,
      sku: shownSku,
      colorName,
      sizeName,
      quantity,
      unitPrice: requirePricedMaterializedUnitPrice(item, price, entry, scene),
      bookQuantitySnapshot: inventory,
      inventory,
    };
  });
}

function assembleDefault(
  item: CartItem,
  productBusinessId: string,
  registry: SkuRegistry,
  scene: MaterializationScene,
): MaterializedItem {
  return assembleSingle(
    item,
    lookupDefaultSku(registry, productBusinessId, item.productCode),
    DEFAULT_SPEC,
    scene,
  );
}

function assembleSingle(
  item: CartItem,
  sku: SkuRow,
  spec: SpecNames,
  scene: MaterializationScene,
): MaterializedItem {
  const price = resolveCartItemSubmitUnitPrice(item, spec, scene);
  // For inventory the counted snapshot goes before the item's own figure. The key originalDetailId
  // is left out altogether when the line has none.
  return {
    ...buildMaterializedLineBase(item, sku),
    sku: displaySkuOf(item) ?? sku.sku,
    ...spec,
    quantity: item.quantity,
    unitPrice: requirePricedMaterializedUnitPrice(item, price, spec, scene),
    bookQuantitySnapshot: item.bookQuantitySnapshot,
    inventory: item.bookQuantitySnapshot ?? item.inventory,
    ...(item.originalDetailId && { originalDetailId: item.originalDetailId }),
  };
}

function namesOf({ colorName, sizeName }: CartItem): SpecNames {
  // Using || after trim makes blank names count as missing: '红 ' without a size gives 红/均码.
  return { colorName: colorName?.trim() || DEFAULT_COLOR, sizeName: sizeName?.trim() || DEFAULT_SIZE };
}

function buildMaterializedLineBase(item: CartItem, sku: SkuRow) {
  // The product id is taken from the SKU's row, so that the finished line can't pair a SKU with a
  // different product.
  return {
    id: item.id,
    productCode: item.productCode,
    customFields: item.customFields,
    isNewProduct: item.isNewProduct,
    isPackPrice: item.isPackPrice,
    packRatio: item.packRatio,
    packUnitName: item.packUnitName,
    measureUnit: item.measureUnit,
    productBusinessId: requireSkuProductBusinessId(sku),
    skuId: sku.id,
    skuBusinessId: sku.business_id,
    skuCode: sku.sku,
    costPrice: sku.cost_price,
  };
}
