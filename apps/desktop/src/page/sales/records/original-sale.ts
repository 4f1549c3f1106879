import type { OriginalSale, OriginalSaleLine } from '@marwinto/shared/bridge';
import { addQuantities, lineAmount, safeAdd } from '@marwinto/shared/money';
import { hasRegisteredSkuAttributes } from '@marwinto/shared/sku';
import {
  displayUnitPrice,
  formatPackUnitSuffix,
  packQuantityFromBase,
  resolveContinuousLineUnit,
  resolveProductBaseUnit,
} from '@marwinto/shared/units';

/** One product of a recorded sale. */
export interface SoldProduct {
  readonly code: string;
  /** Its colours, or how its packs count. */
  readonly facts: string;
  readonly quantity: number;
  readonly unit: string;
  /** Undefined where its sizes cost different sums. */
  readonly price: number | undefined;
  readonly amount: number;
}

export function soldProductsOf({ lines }: Pick<OriginalSale, 'lines'>): readonly SoldProduct[] {
  return Array.from(
    Map.groupBy(lines, ({ code }) => code),
    ([code, group]) => soldProduct(code, group),
  );
}

function soldProduct(code: string, lines: readonly OriginalSaleLine[]): SoldProduct {
  const [first] = lines;
  const base = addQuantities(...lines.map(({ quantity }) => quantity));
  const ratio = first?.isPackPrice ? first.packRatio : null;
  const packs = lines.every((line) => line.isPackPrice) ? packQuantityFromBase(base, ratio) : undefined;
  const baseUnit =
    (first && resolveContinuousLineUnit(first)?.symbol) ??
    resolveProductBaseUnit(first?.baseUnitName).unitName;
  const packUnit = formatPackUnitSuffix(first?.packUnitName);
  const colours = Map.groupBy(lines.filter(hasRegisteredSkuAttributes), ({ colorName }) => colorName);
  const facts = Array.from(
    colours,
    ([name, cells]) => `${name} ${addQuantities(...cells.map(({ quantity }) => quantity))}`,
  );
  if (packs !== undefined) facts.push(`1${packUnit}=${ratio}${baseUnit}`, `共 ${base} ${baseUnit}`);
  const prices = new Set(lines.map(({ unitPrice }) => unitPrice));
  const [price = 0] = prices;
  return {
    code,
    facts: facts.join(' · '),
    quantity: packs ?? base,
    unit: packs === undefined ? baseUnit : packUnit,
    price: prices.size > 1 ? undefined : packs === undefined ? price : displayUnitPrice(price, ratio),
    amount: safeAdd(...lines.map((line) => lineAmount(line.unitPrice, line.quantity))),
  };
}
