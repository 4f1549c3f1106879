import { addQuantities, safeAdd, subtractQuantities } from '@marwinto/shared/money';
import { type MatrixTotals, summarizeMatrixTotals } from '@marwinto/shared/sku';
import { formatQuantityBreakdown, toBaseQty } from '@marwinto/shared/units';
import { quantityText } from '../../controls/index.ts';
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
  /** The counted quantity in base units. */
  readonly totalActual: number;
  /** Null for a blind count. */
  readonly netDiff: number | null;
  /** The surplus and the shortage, which the difference hides where they cancel out. */
  readonly gain: number;
  readonly loss: number;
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

/** The total quantity by unit, such as 236 件 · 12 手. */
export function formatCartQuantityTotal(lines: CartLines): string {
  const total = formatQuantityBreakdown(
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
  return quantityText(total);
}

/** The quantity of one SKU in base units. */
export function resolveLineBaseQuantity(line: CartLine, skuBusinessId: string): number {
  return toBaseQty(line.qtyBySku[skuBusinessId] ?? 0, packRatioInUse(line));
}

/** Null as soon as the book quantity of one row isn't known. */
export function formatCheckQuantityDiff(lines: CartLines): string | null {
  const differences = lines.map((line) => ({ line, diff: summarizeCheckLine(line).diff }));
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
  const counts = lines.map(summarizeCheckLine);
  const differences = counts.map(({ diff }) => diff);
  return {
    skuCount: lines.reduce((count, { skus }) => count + skus.length, 0),
    totalActual: addQuantities(...counts.map(({ actual }) => actual)),
    netDiff: differences.includes(null) ? null : addQuantities(...differences.map((diff) => diff ?? 0)),
    gain: addQuantities(...counts.map(({ gain }) => gain)),
    loss: addQuantities(...counts.map(({ loss }) => loss)),
  };
}

/** A line of a count in base units. */
export interface CheckLineSummary {
  readonly actual: number;
  /** Null as soon as the book quantity of one SKU isn't known. */
  readonly book: number | null;
  readonly diff: number | null;
  readonly gain: number;
  readonly loss: number;
}

const counts = new WeakMap<CartLine, CheckLineSummary>();

export function summarizeCheckLine(line: CartLine): CheckLineSummary {
  const known = counts.get(line);
  if (known) return known;
  const stocks = line.skus.map(({ stock }) => stock);
  const quantities = line.skus.map(({ skuBusinessId }) => resolveLineBaseQuantity(line, skuBusinessId));
  const actual = addQuantities(...quantities);
  const book = stocks.includes(null) ? null : addQuantities(...stocks.map((stock) => stock ?? 0));
  const gains = quantities.map((quantity, index) => subtractQuantities(quantity, stocks[index] ?? 0));
  const summary = {
    actual,
    book,
    diff: book === null ? null : subtractQuantities(actual, book),
    gain: addQuantities(...gains.filter((gain) => gain > 0)),
    loss: addQuantities(...gains.filter((gain) => gain < 0).map(Math.abs)),
  };
  counts.set(line, summary);
  return summary;
}
