/*
 * Collects the SKUs and spec names that analysed lines call for, and prices the SKUs that have to
 * be created. Needed cells are keyed by materialization key, so lines that want the same SKU share
 * one cell, and the caller can match the keys against prepared and stored SKUs. Collecting also
 * changes the registry, where a SKU named by a line can take the place of the product's default
 * one. For sales under the offline policy, a separate check accepts noted colours and sizes only
 * if they are stored already.
 */
import { type Database, eq } from '@marwinto/object-store';
import { type SceneMaterialization, sceneMaterialization } from '@marwinto/shared/documents';
import { type MaybePrice, unitPriceValue } from '@marwinto/shared/pricing';
import type { SkuSpecNames } from '@marwinto/shared/sku';
import { Color, fetchByTenantAndFieldChunks, Size, ValidationError } from '../database/index.ts';
import type { CartItem, MaterializationScene } from './cart-item.ts';
import {
  resolveCartItemSubmitUnitPrice,
  resolveMaterializedLineUnitPrice,
  type SpecNames,
} from './line-prices.ts';
import type { AnalyzedLine } from './lines.ts';
import {
  buildSkuMaterializationKey,
  DEFAULT_SPEC,
  type SkuRegistry,
  type SkuRow,
  storedSpecNames,
} from './sku-registry.ts';

/** A SKU that a line needs. */
export interface SkuCell extends SpecNames {
  /**
   * The first line that needed this SKU. The new SKU's prices are taken from it, even when later
   * lines need the same SKU at another price.
   */
  readonly item: CartItem;
  readonly productBusinessId: string;
}

/**
 * An undefined `costPrice` asks for the scene's cost rule. `retailPrice` has no such fallback and
 * stays undefined.
 */
export interface NewSkuPrices {
  readonly costPrice?: MaybePrice;
  readonly retailPrice?: MaybePrice;
}

/** Prices a new SKU by the line that needs it. The unit price is the cell's, or the line's. */
export type CreateSkuPriceResolver = (
  cell: SkuCell & { readonly unitPrice: number | undefined },
) => NewSkuPrices;

export const OFFLINE_NEW_SKU_ERROR = '离线模式下不可新建 SKU，请只销售已有规格';
const OFFLINE_NEW_ATTRIBUTE_ERROR = '离线模式下不可新建颜色/尺码，请只使用已有颜色尺码';

/** The SKUs that the lines need beyond those that they name themselves, each once. */
export function collectNeededSkus(
  lines: readonly AnalyzedLine[],
  registry: SkuRegistry,
): ReadonlyMap<string, SkuCell> {
  const cells = new Map<string, SkuCell>();
  const need = (item: CartItem, productBusinessId: string, { colorName, sizeName }: SpecNames) => {
    const key = buildSkuMaterializationKey(productBusinessId, { colorName, sizeName });
    // The first line wins: if two lines ask for the same colour and size at 10 and at 12, the cell
    // keeps the line at 10.
    if (!cells.has(key)) cells.set(key, { item, productBusinessId, colorName, sizeName });
  };
  for (const { item, requirement } of lines) {
    // A resolved line names its SKU already, and a line without a product id gives nothing to
    // build a key from.
    if (requirement.type === 'resolved' || !requirement.productBusinessId) continue;
    const { productBusinessId } = requirement;
    if (requirement.type === 'breakdown') {
      for (const entry of requirement.entries) need(item, productBusinessId, entry);
      continue;
    }
    // A line that only notes its cells may name the SKU it stands on. If that SKU was found, it
    // becomes the product's default; otherwise the default spec is needed like any other.
    const named = requirement.type === 'default-breakdown' && registry.get(item.skuBusinessId ?? '');
    if (named) registerDefaultSku(registry, productBusinessId, named);
    else need(item, productBusinessId, DEFAULT_SPEC);
  }
  return cells;
}

function registerDefaultSku(registry: SkuRegistry, productBusinessId: string, sku: SkuRow): void {
  // Without this check a line could put another product's SKU under this product's key, and other
  // lines of the product would then stand on it.
  if (sku.product_business_id !== productBusinessId) throw new ValidationError('默认规格不属于当前商品');
  // The row now has two entries, one by business id and one by key, so a search by product finds
  // it too.
  registry.set(buildSkuMaterializationKey(productBusinessId), sku);
}

/** The colours and sizes that lines on a default SKU only note. */
export function collectNotedSpecs(lines: readonly AnalyzedLine[]): readonly SpecNames[] {
  return lines.flatMap(({ requirement }) =>
    requirement.type === 'default-breakdown' ? requirement.entries : [],
  );
}

export function assertOfflineSalesAttributeInputsAllowed(
  database: Database,
  tenantId: string,
  specs: readonly SkuSpecNames[],
): void {
  // Names are compared in the form in which they are stored, so they are converted before the
  // default ones are filtered out.
  const names = specs.map(storedSpecNames);
  // Default names aren't looked up. A spec with a new colour and the default size is thus judged
  // by its colour alone.
  const colors = names.map(({ colorName }) => colorName).filter((name) => name !== DEFAULT_SPEC.colorName);
  const sizes = names.map(({ sizeName }) => sizeName).filter((name) => name !== DEFAULT_SPEC.sizeName);
  if (holdsAll(database, Color, tenantId, colors) && holdsAll(database, Size, tenantId, sizes)) return;
  throw new ValidationError(OFFLINE_NEW_ATTRIBUTE_ERROR);
}

function holdsAll(
  database: Database,
  model: typeof Color | typeof Size,
  tenantId: string,
  names: readonly string[],
): boolean {
  // Deleted rows are left out, so a name that exists only as a deleted colour or size counts as
  // new.
  const rows = fetchByTenantAndFieldChunks(database, model, tenantId, 'name', names, [
    eq('is_deleted', false),
  ]);
  const stored = new Set(rows.map(({ name }) => name));
  // True for an empty list, so specs made up of default names pass.
  return names.every((name) => stored.has(name));
}

/** Prices new SKUs: by the caller's rule, by their line, or by what the product costs in the shop. */
export function createSkuPricer(
  scene: MaterializationScene,
  readCostBaseline: (productBusinessId: string) => MaybePrice,
  resolvePrices: CreateSkuPriceResolver = () => ({}),
): (cell: SkuCell) => NewSkuPrices {
  const { newSkuCostSource }: SceneMaterialization = sceneMaterialization[scene];
  const baselines = new Map<string, MaybePrice>();

  const costBaselineOf = (productBusinessId: string) => {
    // Tests with `has` because a product without a baseline is remembered too; testing the value
    // would look it up again for each cell.
    if (!baselines.has(productBusinessId)) {
      baselines.set(productBusinessId, readCostBaseline(productBusinessId));
    }
    return baselines.get(productBusinessId);
  };
  const costOf = ({ item, productBusinessId }: SkuCell) => {
    // Asks for the line's price under the default spec, not under the cell's own colour and size.
    const linePrice = unitPriceValue(resolveCartItemSubmitUnitPrice(item, DEFAULT_SPEC, scene));
    if (newSkuCostSource === 'lineUnitPrice') return linePrice;
    // With `lineUnitPriceIfPositive`, a line price of 12 becomes the cost, while 0 or no price
    // falls back to the baseline. With `lineUnitPrice` above, a price of 0 is kept as the cost.
    const isCost = newSkuCostSource === 'lineUnitPriceIfPositive' && linePrice !== undefined && linePrice > 0;
    return isCost ? linePrice : costBaselineOf(productBusinessId);
  };
  return (cell) => {
    const unitPrice = unitPriceValue(resolveMaterializedLineUnitPrice(cell.item, cell, scene));
    const { costPrice, retailPrice } = resolvePrices({ ...cell, unitPrice });
    // Compares with undefined and not by truthiness, so a cost of 0 from the caller's rule stands.
    return { costPrice: costPrice === undefined ? costOf(cell) : costPrice, retailPrice };
  };
}
