import { safeAdd } from '../money/amount.ts';
import { addQuantities } from '../money/quantity.ts';
import { CODE_SEPARATOR, cleanAttributeName } from './sku-code.ts';
import type { SkuSpecNames } from './spec-axis-labels.ts';

export interface VirtualSkuKeyParams extends SkuSpecNames {
  readonly skuBusinessId: string;
  readonly specMode?: string | null;
}

export interface VirtualSkuInput extends VirtualSkuKeyParams {
  readonly productBusinessId: string;
  readonly productCode?: string | null;
  readonly sku?: string | null;
  readonly quantity?: number | null;
  readonly salesAmount?: number | null;
  readonly costAmount?: number | null;
}

/** Totals of one virtual SKU, added to in place. */
export interface VirtualSkuAggregate {
  skuBusinessId: string;
  virtualSkuKey: string;
  productBusinessId: string;
  productCode: string;
  sku: string;
  colorName: string | null;
  sizeName: string | null;
  quantity: number;
  salesAmount: number;
  costAmount: number;
}

export interface VirtualSkuDocumentLine extends SkuSpecNames {
  readonly id: string;
  readonly skuBusinessId: string;
  readonly productBusinessId?: string | null;
  readonly productCode?: string | null;
  readonly sku?: string | null;
  readonly quantity?: number | null;
  readonly unitPrice?: number | null;
  readonly isPackPrice?: boolean | null;
  readonly packRatio?: number | null;
  readonly packUnitName?: string | null;
  readonly baseUnitName?: string | null;
}

/** The lines of a document that show as one row. */
export interface VirtualSkuLine {
  readonly virtualSkuKey: string;
  readonly ids: readonly string[];
  readonly id: string;
  readonly skuBusinessId: string;
  readonly productBusinessId?: string;
  readonly productCode: string;
  readonly sku: string;
  readonly colorName: string | null;
  readonly sizeName: string | null;
  readonly quantity: number;
  readonly amount: number;
  readonly unitPrice: number;
  readonly isPackPrice: boolean;
  readonly packRatio: number | null;
  readonly packUnitName: string | null;
  readonly baseUnitName?: string;
}

export interface VirtualSkuConflict {
  readonly skuBusinessId: string;
  readonly productBusinessId?: string;
  readonly firstKey: string;
  readonly conflictKey: string;
  readonly lineId: string;
}

export interface VirtualSkuLineOptions<Line> {
  readonly specModeOf?: (line: Line) => string | null | undefined;
  /** Given in development only: hears of a multi-spec SKU whose lines disagree on its colour and size. */
  readonly warn?: (message: string, conflict: VirtualSkuConflict) => void;
}

const CONFLICTING_KEYS_WARNING =
  '[virtual-sku] aggregateDocumentLinesByVirtualSku: 多规格商品同一 skuBusinessId 出现多个 virtualSkuKey，违反 (color,size) 一致性前提，详情/库存口径可能错位。';

/**
 * The one real SKU of a single-spec product is told apart by the colour and size registered on the line; a SKU
 * of a multi-spec product already is one colour and one size.
 */
export function buildVirtualSkuKey(params: VirtualSkuKeyParams): string {
  if (params.specMode !== 'single') return params.skuBusinessId;
  const color = cleanAttributeName(params.colorName ?? '');
  const size = cleanAttributeName(params.sizeName ?? '');
  return [params.skuBusinessId, color, size].join(CODE_SEPARATOR);
}

function completeAggregate(aggregate: VirtualSkuAggregate, input: VirtualSkuInput): void {
  aggregate.productBusinessId ||= input.productBusinessId;
  aggregate.productCode ||= input.productCode ?? '';
  aggregate.sku ||= input.sku ?? '';
  aggregate.colorName ??= input.colorName ?? null;
  aggregate.sizeName ??= input.sizeName ?? null;
}

export function upsertVirtualSkuAggregate<Aggregate extends VirtualSkuAggregate>(
  store: Map<string, Aggregate>,
  input: VirtualSkuInput,
  createEmpty: (seed: VirtualSkuAggregate) => Aggregate,
): Aggregate {
  const virtualSkuKey = buildVirtualSkuKey(input);
  let aggregate = store.get(virtualSkuKey);
  if (aggregate) {
    completeAggregate(aggregate, input);
  } else {
    aggregate = createEmpty({
      skuBusinessId: input.skuBusinessId,
      virtualSkuKey,
      productBusinessId: input.productBusinessId,
      productCode: input.productCode ?? '',
      sku: input.sku ?? '',
      colorName: input.colorName ?? null,
      sizeName: input.sizeName ?? null,
      quantity: 0,
      salesAmount: 0,
      costAmount: 0,
    });
    store.set(virtualSkuKey, aggregate);
  }
  if (input.quantity) aggregate.quantity = addQuantities(aggregate.quantity, input.quantity);
  if (input.salesAmount) aggregate.salesAmount = safeAdd(aggregate.salesAmount, input.salesAmount);
  if (input.costAmount) aggregate.costAmount = safeAdd(aggregate.costAmount, input.costAmount);
  return aggregate;
}

type OpenGroup = { -readonly [Field in keyof VirtualSkuLine]: VirtualSkuLine[Field] } & { ids: string[] };

function openGroup(virtualSkuKey: string, line: VirtualSkuDocumentLine, amount: number): OpenGroup {
  return {
    virtualSkuKey,
    ids: [line.id],
    id: line.id,
    skuBusinessId: line.skuBusinessId,
    ...(line.productBusinessId && { productBusinessId: line.productBusinessId }),
    productCode: line.productCode ?? '',
    sku: line.sku ?? '',
    colorName: line.colorName ?? null,
    sizeName: line.sizeName ?? null,
    quantity: line.quantity || 0,
    amount,
    unitPrice: line.unitPrice ?? 0,
    isPackPrice: line.isPackPrice ?? false,
    packRatio: line.packRatio ?? null,
    packUnitName: line.packUnitName ?? null,
    ...(line.baseUnitName && { baseUnitName: line.baseUnitName }),
  };
}

function addToGroup(group: OpenGroup, line: VirtualSkuDocumentLine, amount: number): void {
  group.ids.push(line.id);
  group.quantity = addQuantities(group.quantity, line.quantity || 0);
  group.amount = safeAdd(group.amount, amount);
  group.productCode ||= line.productCode ?? '';
  group.sku ||= line.sku ?? '';
  if (!group.baseUnitName && line.baseUnitName) group.baseUnitName = line.baseUnitName;
  // The price per pack is shown from the stored piece price; an average would no longer multiply back to it.
  if (!group.isPackPrice && group.quantity > 0) group.unitPrice = group.amount / group.quantity;
}

function warnOfConflictingKeys<Line extends VirtualSkuDocumentLine>(
  lines: readonly Line[],
  { specModeOf, warn }: VirtualSkuLineOptions<Line>,
): void {
  if (!specModeOf || !warn) return;
  const firstKeys = new Map<string, string>();
  for (const line of lines) {
    if (!line.skuBusinessId || specModeOf(line) !== 'multi') continue;
    const key = buildVirtualSkuKey({ ...line, specMode: 'single' });
    const firstKey = firstKeys.get(line.skuBusinessId);
    if (firstKey === undefined) {
      firstKeys.set(line.skuBusinessId, key);
    } else if (firstKey !== key) {
      warn(CONFLICTING_KEYS_WARNING, {
        skuBusinessId: line.skuBusinessId,
        ...(line.productBusinessId && { productBusinessId: line.productBusinessId }),
        firstKey,
        conflictKey: key,
        lineId: line.id,
      });
    }
  }
}

export function aggregateDocumentLinesByVirtualSku<Line extends VirtualSkuDocumentLine>(
  lines: readonly Line[],
  getAmount: (line: Line) => number | null | undefined,
  options: VirtualSkuLineOptions<Line> = {},
): VirtualSkuLine[] {
  const groups = new Map<string, OpenGroup>();
  for (const line of lines) {
    const key = buildVirtualSkuKey({ ...line, specMode: 'single' });
    const amount = getAmount(line) || 0;
    const group = groups.get(key);
    if (group) addToGroup(group, line, amount);
    else groups.set(key, openGroup(key, line, amount));
  }
  warnOfConflictingKeys(lines, options);
  return [...groups.values()];
}

export function mergeVirtualSkusByRealSku(
  items: Iterable<{ readonly skuBusinessId?: string | null; readonly quantity: number }>,
): Map<string, number> {
  const totals = new Map<string, number>();
  for (const { skuBusinessId, quantity } of items) {
    if (skuBusinessId) totals.set(skuBusinessId, addQuantities(totals.get(skuBusinessId) ?? 0, quantity));
  }
  return totals;
}

export function countDistinctRealSkus(items: Iterable<{ readonly skuBusinessId?: string | null }>): number {
  const ids = new Set<string>();
  for (const { skuBusinessId } of items) if (skuBusinessId) ids.add(skuBusinessId);
  return ids.size;
}
