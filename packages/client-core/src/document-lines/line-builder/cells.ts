/*
 * Turns the allocations of a product line into cells, one for each colour and size, and cells into
 * the state of a SKU matrix. Each allocation is first matched to the product's own SKUs, then its
 * colour and size names are resolved to ids, and both ids form the cell's key. Colours, sizes and
 * SKUs that are not stored yet are allowed through with placeholders; nothing is written here.
 */
import { type Database, eq } from '@marwinto/object-store';
import type { SpecRegistration } from '@marwinto/shared/bridge';
import {
  buildSkuAllocationKey,
  createMatrixSkuState,
  createSkuAllocation,
  type MatrixSkuState,
} from '@marwinto/shared/sku';
import type { PiecePrice } from '@marwinto/shared/units';
import { Color, fetchByTenantAndFieldChunks, Size, ValidationError } from '../../database/index.ts';
import { DEFAULT_COLOR, DEFAULT_SIZE, type NamedSku } from '../../sku-materialisation/index.ts';

/** An allocation in base units. */
export interface CountedAllocation {
  /**
   * May be a temporary id from the caller, such as temp_1, when the colour and size have no SKU
   * yet.
   */
  readonly skuBusinessId: string;
  readonly registration?: SpecRegistration | undefined;
  readonly quantity: number;
  readonly unitPrice: PiecePrice;
}

/** One colour in one size of a line. */
export interface LineCell extends CountedAllocation {
  /**
   * Built from the colour id and size id, and unique within a line.
   */
  readonly key: string;
  readonly colorId: string;
  readonly colorName: string;
  readonly sizeId: string;
  readonly sizeName: string;
  readonly sku: string;
  /** The catalogue has no SKU for it yet. */
  readonly isNew: boolean;
}

interface CellGoods {
  readonly productCode: string;
  /** All cells stand on the product's one SKU. */
  readonly isSingle: boolean;
  readonly skus: readonly NamedSku[];
}

interface NamedSpec {
  readonly colorName: string;
  readonly sizeName: string;
}

export function buildCells(
  database: Database,
  tenantId: string,
  goods: CellGoods,
  allocations: readonly CountedAllocation[],
): LineCell[] {
  // Stays parallel to the allocations, which lets the loop below pair them by index.
  const specs = allocations.map((allocation) => findSpec(goods, allocation));
  const colorIds = attributeIds(
    database,
    tenantId,
    Color,
    specs.map(({ colorName }) => colorName),
  );
  const sizeIds = attributeIds(
    database,
    tenantId,
    Size,
    specs.map(({ sizeName }) => sizeName),
  );
  const cells = new Map<string, LineCell>();
  for (const [index, allocation] of allocations.entries()) {
    const spec = specs[index];
    if (!spec) continue;
    const { colorName, sizeName, named } = spec;
    const colorId = colorIds.get(colorName) ?? '';
    const sizeId = sizeIds.get(sizeName) ?? '';
    const key = buildSkuAllocationKey(colorId, sizeId);
    // Two allocations for the same colour and size are refused rather than added up, since their
    // prices may differ.
    if (cells.has(key)) {
      throw new ValidationError(
        `「${goods.productCode}」的规格 ${colorName}/${sizeName} 重复，请合并后再提交`,
      );
    }
    // The allocation is spread first so that the matched SKU's id replaces the one sent. A new
    // cell keeps the id it came with.
    cells.set(key, {
      ...allocation,
      skuBusinessId: named?.sku.business_id ?? allocation.skuBusinessId,
      key,
      colorId,
      colorName,
      sizeId,
      sizeName,
      sku: named?.sku.sku ?? '',
      isNew: !named,
    });
  }
  return [...cells.values()];
}

/** Searches only the product's own SKUs, whatever the page sends. */
function findSpec(
  { productCode, isSingle, skus }: CellGoods,
  { skuBusinessId, registration }: CountedAllocation,
): NamedSpec & { readonly named?: NamedSku | undefined } {
  const stored = skus.find(({ sku }) => sku.business_id === skuBusinessId);
  const changed = () => new ValidationError(`「${productCode}」的规格已变更，请重新选择商品`);
  // One SKU carries every cell here, and a registration only overrides the default names. 红/M and
  // 蓝/M become two cells with the same SKU id.
  if (isSingle) {
    if (!stored) throw changed();
    return { colorName: DEFAULT_COLOR, sizeName: DEFAULT_SIZE, ...registration, named: stored };
  }
  if (!registration) {
    if (!stored) throw changed();
    return { ...specOf(stored), named: stored };
  }
  const { colorName, sizeName } = registration;
  // With a registration, the names decide and the id sent is not consulted. A temporary id for a
  // colour and size that already exist thus lands on the existing SKU; no match means a new one.
  const named = skus.find((sku) => {
    const spec = specOf(sku);
    return spec.colorName === colorName && spec.sizeName === sizeName;
  });
  return { colorName, sizeName, named };
}

/**
 * SKUs without a colour or size name take the defaults, so they compare equal to a registration
 * that spells those out.
 */
function specOf({ colorName, sizeName }: NamedSku): NamedSpec {
  return { colorName: colorName || DEFAULT_COLOR, sizeName: sizeName || DEFAULT_SIZE };
}

/** The id of a colour or size, or its name while it isn't stored yet. */
function attributeIds(
  database: Database,
  tenantId: string,
  model: typeof Color | typeof Size,
  names: readonly string[],
): Map<string, string> {
  const stored = fetchByTenantAndFieldChunks(database, model, tenantId, 'name', names, [
    eq('is_deleted', false),
  ]);
  // Stored rows come last and overwrite the placeholders. An unknown 蓝 keeps new_蓝, which still
  // gives its cell a distinct key.
  return new Map([
    ...names.map((name) => [name, `new_${name}`] as const),
    ...stored.map((row) => [row.name, row.id] as const),
  ]);
}

export function matrixOf(cells: readonly LineCell[], omitPrice: boolean): MatrixSkuState {
  // The maps drop repeats: cells 红/M and 红/L give one colour and two sizes.
  const colors = new Map(cells.map(({ colorId: id, colorName: name }) => [id, { id, name }]));
  const sizes = new Map(cells.map(({ sizeId: id, sizeName: name }) => [id, { id, name }]));
  const allocations = cells.map(({ key, colorId, colorName, sizeId, sizeName, quantity, unitPrice }) => {
    const cell = createSkuAllocation(
      { id: colorId, name: colorName },
      { id: sizeId, name: sizeName },
      quantity,
    );
    // The unit price is attached as the entered price, and left off entirely when prices are
    // omitted.
    return [key, omitPrice ? cell : { ...cell, entered: unitPrice }] as const;
  });
  return createMatrixSkuState({
    catalog: { colors: [...colors.values()], sizes: [...sizes.values()] },
    allocations: Object.fromEntries(allocations),
  });
}
