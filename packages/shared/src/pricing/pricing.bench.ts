/*
 * Measures the calculation of line amounts for plain cart lines and for a large matrix, each
 * beside a floating-point version of the same sum. The inputs are built once before measuring, so
 * their construction stays out of the timings.
 */
import { measure, report } from '@marwinto/tools/bench';
import { buildSkuAllocationKey, createMatrixSkuState, type SkuMatrixAllocation } from '../sku/sku-state.ts';
import { asPiecePrice } from '../units/pack.ts';
import { calculateCartItemLineAmount, type PricedCartItem } from './sku-price-matrix.ts';

/**
 * Index 0 gives 19.99 and index 1 gives 20.36, so neighbouring items differ in price.
 */
const priceAt = (index: number) => asPiecePrice((1999 + index * 37) / 100);
const quantityAt = (index: number) => 1 + (index % 12);

/**
 * Odd lines carry an entered price over a catalogue price and even lines a catalogue price only,
 * which exercises both ends of the price order.
 */
const lines = Array.from({ length: 64 }, (_, index): PricedCartItem => {
  const linePricing =
    index % 2 ? { entered: priceAt(index), catalog: priceAt(0) } : { catalog: priceAt(index) };
  return { quantity: quantityAt(index), linePricing };
});

function inTurn<T, R>(items: readonly T[], work: (item: T) => R): () => R | undefined {
  let next = 0;
  // Wraps round at the end of the list, so repeated calls do not keep working on one item.
  return () => {
    const item = items[next++ % items.length];
    return item && work(item);
  };
}

const floatLine = measure(
  inTurn(lines, ({ linePricing, quantity }) => {
    const price = linePricing?.entered ?? linePricing?.history ?? linePricing?.catalog ?? 0;
    return Math.round(price * quantity * 100) / 100;
  }),
);
report('cart line', measure(inTurn(lines, calculateCartItemLineAmount)), {
  beside: { name: 'floating point', measured: floatLine },
});

const cells: SkuMatrixAllocation[] = [];
for (let color = 0; color < 30; color++) {
  for (let size = 0; size < 20; size++) {
    const names = { colorId: `c${color}`, colorName: `c${color}`, sizeId: `s${size}`, sizeName: `s${size}` };
    const key = buildSkuAllocationKey(names.colorId, names.sizeId);
    const index = cells.length;
    cells.push({ key, ...names, quantity: quantityAt(index), inventory: 0, catalog: priceAt(index) });
  }
}
const skuState = createMatrixSkuState({
  allocations: Object.fromEntries(cells.map((cell) => [cell.key, cell])),
});

/**
 * Rounds per cell before adding, as the measured function does; rounding only the total would be
 * less work.
 */
const floatMatrix = measure(() => {
  let total = 0;
  for (const cell of Object.values(skuState.allocations)) {
    total += Math.round((cell.entered ?? cell.history ?? cell.catalog ?? 0) * cell.quantity * 100) / 100;
  }
  return total;
});
report(
  'matrix of 30 colours by 20 sizes',
  measure(() => calculateCartItemLineAmount({ skuState, quantity: 0 })),
  { beside: { name: 'floating point', measured: floatMatrix }, maxMs: 1 },
);
