/*
 * Tests amounts, catalogue prices, merging and missing-price reports of a colour by size matrix.
 * States are built from short labels such as "红 M", whose cells are keyed "红__M", and go through
 * the public functions without mocks. Alongside fixed examples, a property test recomputes amounts
 * and average prices in BigInt, so the expected values carry no floating-point error. Several
 * cases check for identity or strict equality, because callers may depend on an unchanged state or
 * on a field being absent.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { toCents } from '../money/amount.ts';
import { createSingleSkuState } from '../sku/sku-state.ts';
import { asPiecePrice } from '../units/pack.ts';
import { resolveLineUnitPrice } from './cart-line-pricing.ts';
import {
  applyAllocationHistoryUnitPrice,
  applyAllocationUnitPrice,
  applyCatalogPricesToMatrixSkuState,
  areCartMatrixAllocationPricesMergeCompatible,
  buildCatalogUnitPriceByAllocationKey,
  buildMatrixAllocationPriceContextFromSkus,
  calculateCartItemLineAmount,
  findMatrixAllocationByNames,
  findMatrixAllocationsMissingPositiveUnitPrice,
  formatMatrixAllocationsMissingPriceLabel,
  mergeSkuMatrixAllocations,
  resolveMaterializedUnitPriceForEntry,
  resolveMatrixAllocationPiecePrice,
} from './sku-price-matrix.ts';
import { cellOf, pricedMatrix } from './testing/priced-matrix.ts';
import { priced, UNPRICED } from './unit-price.ts';

/**
 * The row quantity is 0 unless a test overrides it, so any amount must come from the cells.
 */
const amountOf = (cells: Parameters<typeof pricedMatrix>[0], item = {}) =>
  calculateCartItemLineAmount({ skuState: pricedMatrix(cells), quantity: 0, ...item });

describe('line amounts', () => {
  it('rounds each cell to cents on its own', () => {
    // Each cell of 10.005 becomes 10.01, giving 20.02; adding first would give 20.01.
    expect(
      amountOf({ '红 M': { quantity: 1, entered: 10.005 }, '红 L': { quantity: 1, entered: 10.005 } }),
    ).toBe(20.02);
    // A cell with a quantity but no price adds nothing and does not spoil the sum.
    expect(amountOf({ '红 M': { quantity: 1, entered: 10 }, '红 L': { quantity: 1 } })).toBe(10);
  });

  it('falls back to the row for a matrix without quantities', () => {
    const row = { quantity: 2, unitPrice: 3 };
    const cells = { '红 M': { entered: 10 } };
    expect(amountOf(cells, row)).toBe(6);
    // A history price of 0 is a price and wins over the row's unit price of 3.
    expect(amountOf(cells, { ...row, linePricing: { history: asPiecePrice(0) } })).toBe(0);
  });

  it('adds up to exact integers, whatever the prices and quantities', async () => {
    // Rounds halves up in whole numbers by doubling both sides, since BigInt division drops the
    // remainder. For 10.005 × 1, the quotient of 1000.5 cents becomes 1001.
    const roundedQuotient = (numerator: bigint, divisor: bigint) =>
      (numerator * 2n + divisor) / (divisor * 2n);
    // Prices are integers in units of 1e-8 and quantities in units of 1e-4, so both reach up to
    // 10,000. The second price source steps by 0.005 and the second quantity source by whole
    // pieces, which makes exact half cents frequent.
    const cells = fc.array(
      fc.record({
        // Whole, round and odd prices, and the halves of a cent where rounding errs first.
        price: fc.oneof(
          fc.integer({ min: 0, max: 1e12 }),
          fc.integer({ min: 0, max: 1e5 }).map((half) => half * 500_000),
        ),
        quantity: fc.oneof(
          fc.integer({ min: 1, max: 1e8 }),
          fc.integer({ min: 1, max: 999 }).map((n) => n * 10_000),
        ),
      }),
      { minLength: 1, maxLength: 12 },
    );
    await fc.assert(
      fc.property(cells, (generated) => {
        const skuState = pricedMatrix(
          Object.fromEntries(
            generated.map(({ price, quantity }, index) => [
              `c${index} s`,
              { entered: price / 1e8, quantity: quantity / 1e4 },
            ]),
          ),
        );
        let cents = 0n;
        let ticks = 0n;
        for (const { price, quantity } of generated) {
          // Price and quantity multiply to units of 1e-12, and 10^10 of those make one cent. The
          // quotient is rounded inside the loop because each cell is rounded before the sum.
          cents += roundedQuotient(BigInt(price) * BigInt(quantity), 10n ** 10n);
          ticks += BigInt(quantity);
        }
        expect(BigInt(toCents(calculateCartItemLineAmount({ skuState, quantity: 0 })))).toBe(cents);
        // The row's unit price is the rounded total divided by the total quantity. 1001 cents over
        // 10,000 ticks give 1,001,000,000 units of 1e-8, or 10.01. Building the number from text
        // avoids a further floating-point division, and quantities of at least 1 tick keep the
        // divisor above zero.
        expect(resolveLineUnitPrice({ skuState, specMode: 'multi' })).toEqual(
          priced(Number(`${roundedQuotient(cents * 10n ** 10n, ticks)}e-8`)),
        );
      }),
      { numRuns: 2000 },
    );
  });
});

describe('catalogue prices of cells', () => {
  const skus = [
    { colorId: '红', sizeId: 'M', costPrice: 4, retailPrice: 9 },
    { colorId: '红', sizeId: 'M', costPrice: 5 },
    { colorId: '红', sizeId: null, costPrice: 6 },
  ];

  it('seed only cells without a price of their own', () => {
    const skuState = pricedMatrix({ '红 M': { quantity: 1 }, '红 L': { catalog: 3 } });
    const context = { catalogUnitPriceByKey: { 红__M: 8, 红__L: 8 } };
    expect(resolveMatrixAllocationPiecePrice(cellOf(skuState, '红 M'), context)).toBe(8);
    // The cell's own catalogue price of 3 beats the 8 from the context.
    expect(resolveMatrixAllocationPiecePrice(cellOf(skuState, '红 L'), context)).toBe(3);
  });

  it('come from the last SKU of a colour and size, or from a given map, even an empty one', () => {
    expect(buildCatalogUnitPriceByAllocationKey({ skus, kind: 'cost' })).toEqual({ 红__M: 5 });
    // The later SKU of the same cell has no retail price, so it leaves the earlier 9 in place. The
    // SKU without a size yields no key at all.
    expect(buildCatalogUnitPriceByAllocationKey({ skus, kind: 'retail' })).toEqual({ 红__M: 9 });
    const skuState = pricedMatrix({});
    const build = buildMatrixAllocationPriceContextFromSkus;
    // No kind is given, and the result of 5 shows that cost is the default.
    expect(build({ skuState, skus })).toEqual({ catalogUnitPriceByKey: { 红__M: 5 } });
    // An empty map counts as given, so the prices of the SKUs are not used in its place.
    expect(build({ skuState, skus, catalogUnitPriceByKey: {} })).toEqual({ catalogUnitPriceByKey: {} });
    expect(build({ skuState })).toEqual({});
    expect(build({ skuState: createSingleSkuState('A'), skus })).toBeUndefined();
  });

  it('record the retail price of the SKU, and of the product only where no SKU is known', () => {
    const skuState = pricedMatrix({ '红 M': {}, '红 L': {}, '蓝 M': {}, '蓝 L': { archiveRetailPrice: 1 } });
    const stamped = applyCatalogPricesToMatrixSkuState({
      skuState,
      kind: 'retail',
      skuBusinessIdByAllocationKey: new Map([
        ['红__M', 'A'],
        ['红__L', 'B'],
      ]),
      skuPricesByBusinessId: new Map([
        ['A', { skuBusinessId: 'A', retailPrice: 9 }],
        ['B', { skuBusinessId: 'B' }],
      ]),
      productRetailPrice: 20,
      stampRetailPrice: true,
    });
    // Narrows the type so that `allocations` can be read below.
    if (stamped.mode !== 'matrix') throw new Error('The state is no matrix any more.');
    const cells = Object.values(stamped.allocations);
    // 红/L has a known SKU without a retail price, so nothing is recorded, while 蓝/M has no SKU and
    // takes the product's 20. The 1 already recorded on 蓝/L is not overwritten.
    expect(cells.map((cell) => cell.archiveRetailPrice)).toEqual([9, undefined, 20, 1]);
    // The catalogue price follows a looser rule: the product's 20 also fills in for the known SKU
    // without a price.
    expect(cells.map((cell) => cell.catalog)).toEqual([9, 20, 20, 20]);
  });
});

describe('cells', () => {
  it('are found by cleaned names', () => {
    const skuState = pricedMatrix({ '红__蓝 M': { entered: 5 } });
    // Two underscores separate colour and size in a key, so the colour "红__蓝" has to match in a
    // form with one.
    expect(findMatrixAllocationByNames(skuState, ' 红_蓝 ', 'M')?.entered).toBe(5);
    const entry = { skuState, colorName: '红_蓝', sizeName: 'M' };
    expect(resolveMaterializedUnitPriceForEntry(entry)).toEqual(priced(5));
    expect(resolveMaterializedUnitPriceForEntry({ ...entry, sizeName: 'L' })).toBe(UNPRICED);
  });

  it('merge by adding quantities and filling missing prices', () => {
    const skuState = pricedMatrix({
      '红 M': { quantity: 0.1, entered: 0 },
      '红 L': { quantity: 0.2, entered: 9, history: 8, archiveRetailPrice: 20 },
    });
    // The first cell keeps its identity and its entered price of 0, which is not treated as
    // missing. The quantity has to be exactly 0.3, where plain addition of 0.1 and 0.2 gives
    // 0.30000000000000004.
    expect(mergeSkuMatrixAllocations(cellOf(skuState, '红 M'), cellOf(skuState, '红 L'))).toStrictEqual({
      ...cellOf(skuState, '红 M'),
      quantity: 0.3,
      history: 8,
      archiveRetailPrice: 20,
    });
  });

  it('take a price by key or by ids and leave the state alone when there is no such cell', () => {
    const skuState = pricedMatrix({ '红 M': { history: 8 }, '红 L': {} });
    const byIds = applyAllocationUnitPrice({ skuState, colorId: '红', sizeId: 'M', unitPrice: 7 });
    expect(byIds).toMatchObject({ allocations: { 红__M: { entered: 7, history: 8 } } });
    // `toBe` requires the same object back, so a price for an unknown cell causes no apparent
    // change of state.
    expect(applyAllocationUnitPrice({ skuState, allocationKey: '绿__M', unitPrice: 7 })).toBe(skuState);
    // A colour without a size does not identify a cell.
    expect(applyAllocationUnitPrice({ skuState, colorId: '红', unitPrice: 7 })).toBe(skuState);
    const cleared = applyAllocationHistoryUnitPrice({ skuState, allocationKey: '红__M', unitPrice: null });
    // Clearing with null must leave the cell as if it never had a history price, which the strict
    // comparison checks down to undefined fields.
    expect(cleared).toStrictEqual(pricedMatrix({ '红 M': {}, '红 L': {} }));
  });

  it('without a price are listed and named', () => {
    const skuState = pricedMatrix({
      '红 M': { quantity: 1 },
      '红 L': { quantity: 1, entered: 0 },
      '蓝 M': {},
    });
    const red = (sizeName: string) => ({ colorName: '红', sizeName });
    const missing = findMatrixAllocationsMissingPositiveUnitPrice({ skuState });
    // 蓝/M has no price either but also no quantity, so it is not reported. 红/L is listed because
    // its price of 0 is not positive, and drops out once zero is allowed.
    expect(missing).toEqual([red('M'), red('L')]);
    expect(findMatrixAllocationsMissingPositiveUnitPrice({ skuState, allowZeroPrice: true })).toEqual([
      red('M'),
    ]);
    expect(formatMatrixAllocationsMissingPriceLabel(missing)).toBe('红/M、红/L');
    // Only the first five names are spelled out; the 7 is the count of all missing cells, not of
    // those left over.
    expect(formatMatrixAllocationsMissingPriceLabel(Array.from('ABCDEFG', red))).toBe(
      '红/A、红/B、红/C、红/D、红/E等 7 个规格',
    );
  });
});

// Only cells that both lines share can conflict, so 红/M and 红/L merge despite their prices. An
// entered 10 agrees with a catalogue 10, as the resulting price counts and not its source. A gap
// of 0.000000001 is enough to refuse, while an incoming cell without a quantity does not conflict
// at all.
it.each([
  [{ '红 M': { quantity: 1, entered: 10 } }, { '红 L': { quantity: 1, entered: 12 } }, true],
  [{ '红 M': { quantity: 1, entered: 10 } }, { '红 M': { quantity: 2, catalog: 10 } }, true],
  [{ '红 M': { quantity: 1, entered: 10 } }, { '红 M': { quantity: 1, entered: 10.000000001 } }, false],
  [{ '红 M': { quantity: 1, entered: 10 } }, { '红 M': { entered: 12 } }, true],
])('merges %o with %o: %s', (existing, incoming, compatible) => {
  const lines = [{ skuState: pricedMatrix(existing) }, { skuState: pricedMatrix(incoming) }] as const;
  expect(areCartMatrixAllocationPricesMergeCompatible(...lines)).toBe(compatible);
});
