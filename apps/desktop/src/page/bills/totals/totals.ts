import { addQuantities, safeAdd } from '@marwinto/shared/money';
import { resolveCheckSkuBaseDiff } from '@marwinto/shared/pricing';
import { type MatrixTotals, summarizeMatrixTotals } from '@marwinto/shared/sku';
import { formatQuantityBreakdown, toBaseQty } from '@marwinto/shared/units';
import { type CartLine, type CartLines, packRatioInUse } from '../lines/index.ts';

export interface CartLineTotals {
  readonly totalQty: number;
  /** Yuan. */
  readonly grossAmount: number;
  /** Lines with a quantity. */
  readonly activeCount: number;
  readonly quantityText: string;
}

export interface CheckLinesSummary {
  readonly skuCount: number;
  /** In base units. */
  readonly totalActual: number;
  /** Null for a blind count. */
  readonly netDiff: number | null;
}

/** A line never changes, so each is summed once: a keystroke costs as much on a long bill as on a short one. */
const summaries = new WeakMap<CartLine, MatrixTotals>();

export function summarizeCartLine(line: CartLine): MatrixTotals {
  const known = summaries.get(line);
  if (known) return known;
  const allowNegative = line.scene === 'check';
  const summary = summarizeMatrixTotals(line.skus, line.qtyBySku, line.priceBySku, 0, { allowNegative });
  summaries.set(line, summary);
  return summary;
}

export function sumCartLineTotals(lines: CartLines): CartLineTotals {
  const totals = lines.map(summarizeCartLine);
  return {
    totalQty: addQuantities(...totals.map(({ totalQty }) => totalQty)),
    grossAmount: safeAdd(...totals.map(({ subtotal }) => subtotal)),
    activeCount: totals.filter(({ totalQty }) => totalQty > 0).length,
    quantityText: formatCartQuantityTotal(lines),
  };
}

/** One figure for each unit, such as 236 件 · 12 手. */
export function formatCartQuantityTotal(lines: CartLines): string {
  return formatQuantityBreakdown(
    lines.map((line) => ({
      measureUnit: line.measureUnit,
      baseUnitName: line.baseUnitName,
      isPackPrice: line.sellByPack,
      packRatio: packRatioInUse(line),
      packUnitName: line.sellByPack ? line.pack?.unitName : null,
      quantity: summarizeCartLine(line).totalQty,
    })),
    { view: 'screen' },
  );
}

/** One row's quantity in base units. */
export function resolveLineBaseQuantity(line: CartLine, skuBusinessId: string): number {
  return toBaseQty(line.qtyBySku[skuBusinessId] ?? 0, packRatioInUse(line));
}

/** Null as soon as the book quantity of one row isn't known. */
export function formatCheckQuantityDiff(lines: CartLines): string | null {
  const differences = lines.map((line) => ({ line, diff: differenceOf(line) }));
  if (differences.some(({ diff }) => diff === null)) return null;
  return formatQuantityBreakdown(
    differences.map(({ line, diff }) => ({
      measureUnit: line.measureUnit,
      baseUnitName: line.baseUnitName,
      quantity: diff ?? 0,
    })),
    { signed: true },
  );
}

export function summarizeCheckLines(lines: CartLines): CheckLinesSummary {
  const differences = lines.map(differenceOf);
  const counted = lines.flatMap((line) =>
    line.skus.map((sku) => resolveLineBaseQuantity(line, sku.skuBusinessId)),
  );
  return {
    skuCount: counted.length,
    totalActual: addQuantities(...counted),
    netDiff: differences.includes(null) ? null : addQuantities(...differences.map((diff) => diff ?? 0)),
  };
}

function differenceOf(line: CartLine): number | null {
  let total = 0;
  for (const { skuBusinessId, stock } of line.skus) {
    const { diffBaseQty } = resolveCheckSkuBaseDiff({
      actualDisplayQty: line.qtyBySku[skuBusinessId] ?? 0,
      bookBaseQty: stock,
      sellByPack: line.sellByPack,
      packRatio: line.pack?.ratio,
    });
    if (diffBaseQty === null) return null;
    total = addQuantities(total, diffBaseQty);
  }
  return total;
}
