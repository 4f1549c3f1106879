import { describe, expect, it } from 'vitest';
import {
  buildShopSkuKey,
  type CostMovement,
  calculateMovingAverageCost,
  calculateMovingAverageCostWithTrace,
  type MovingAverageCostInput,
} from './moving-average.ts';

type Move = [type: string, quantity: number, costs?: Partial<CostMovement>];

/** One movement a millisecond, from 1 on. */
const movementsOf = (...moves: Move[]): CostMovement[] =>
  moves.map(([type, quantity, costs], index) => ({
    shopId: 'S1',
    skuBusinessId: 'K',
    type,
    quantity,
    at: index + 1,
    ...costs,
  }));

/** Type, quantity on hand, average, value and cost of goods sold after each step. */
function stepsOf(movements: readonly CostMovement[], options: Partial<MovingAverageCostInput> = {}) {
  const { trace } = calculateMovingAverageCostWithTrace({ movements, ...options });
  return trace.map(({ type, after, cogs }) => [type, after.qty, after.avgCost, after.value, cogs]);
}

const KEY = buildShopSkuKey('S1', 'K');

describe('moving average', () => {
  const story = movementsOf(
    ['purchase', 3, { totalCost: 10 }],
    ['purchase', 3, { totalCost: 11 }],
    ['sale', -2],
    ['sale', -1, { totalCost: -4.2 }],
    ['purchase_return', -3, { totalCost: -9 }],
    ['sale', -2],
    ['purchase', 5, { unitCost: 4 }],
    ['purchase', 2],
  );

  it('follows stock through purchases, sales, an oversale and its recovery', () => {
    expect(stepsOf(story)).toEqual([
      ['purchase', 3, 3.33, 10, 0],
      ['purchase', 6, 3.5, 21, 0],
      ['sale', 4, 3.5, 14, 7],
      ['sale', 3, 3.5, 9.8, 4.2],
      ['purchase_return', 0, 3.5, 0.8, 0],
      ['sale', -2, 3.5, -6.2, 7],
      ['purchase', 3, 4, 12, 0],
      ['purchase', 5, 4, 20, 0],
    ]);
    const result = calculateMovingAverageCost({ movements: story.toReversed() });
    expect(result).toEqual({
      onHandQtyByShopSku: new Map([[KEY, 5]]),
      avgCostByShopSku: new Map([[KEY, 4]]),
      valueByShopSku: new Map([[KEY, 20]]),
      hasCostBasisByShopSku: new Map([[KEY, true]]),
      cogsBySku: new Map([['K', 18.2]]),
    });
  });

  it('restarts from the first cost after stock fell below zero', () => {
    const movements = movementsOf(['sale', -5], ['purchase', 2, { totalCost: 8 }]);
    expect(stepsOf(movements)).toEqual([
      ['sale', -5, 0, 0, 0],
      ['purchase', -3, 4, -12, 0],
    ]);
    expect(calculateMovingAverageCost({ movements }).cogsBySku.size).toBe(0);
  });

  it('restarts when the stock ran out, whatever value was left over', () => {
    const movements = movementsOf(
      ['purchase', 1, { totalCost: 10 }],
      ['purchase_return', -1, { totalCost: -9 }],
      ['purchase', 2, { unitCost: 4 }],
      ['purchase', 2, { unitCost: 6 }],
    );
    expect(stepsOf(movements).slice(1)).toEqual([
      ['purchase_return', 0, 10, 1, 0],
      ['purchase', 2, 4, 8, 0],
      ['purchase', 4, 5, 20, 0],
    ]);
  });

  it('has no cost basis without a cost', () => {
    const result = calculateMovingAverageCost({
      movements: movementsOf(['purchase', 2], ['sale_return', 1]),
    });
    expect(result.hasCostBasisByShopSku.get(KEY)).toBe(false);
    expect(result.valueByShopSku.get(KEY)).toBe(0);
  });

  it('keeps shops apart but adds up what was sold of a SKU', () => {
    const inShop = (shopId: string) =>
      movementsOf(['init', 2, { unitCost: 5, shopId }], ['sale', -1, { shopId }]);
    const result = calculateMovingAverageCost({ movements: [...inShop('S1'), ...inShop('S2')] });
    expect([...result.valueByShopSku]).toEqual([
      ['S1__K', 5],
      ['S2__K', 5],
    ]);
    expect([...result.cogsBySku]).toEqual([['K', 10]]);
  });
});

describe('order', () => {
  it('at the same time lets stock in before it goes out', () => {
    const at = new Date('2026-03-01T10:00:00Z');
    const movements = movementsOf(
      ['other', -1, { at }],
      ['sale', -1, { at: at.toISOString() }],
      ['purchase', 2, { at: at.getTime(), totalCost: 8 }],
      ['init', 1, { at, unitCost: 5 }],
    );
    expect(stepsOf(movements)).toEqual([
      ['init', 1, 5, 5, 0],
      ['purchase', 3, 4.33, 13, 0],
      ['sale', 2, 4.33, 8.67, 4.33],
      ['other', 1, 4.33, 4.34, 0],
    ]);
  });

  it('is then decided by creation time, id and place', () => {
    const sale = (quantity: number, fields: Partial<CostMovement>): Move => [
      'sale',
      quantity,
      { at: 1, ...fields },
    ];
    const { trace } = calculateMovingAverageCostWithTrace({
      movements: movementsOf(
        sale(-6, { at: 'unreadable' }),
        sale(-3, { id: 'b' }),
        sale(-4, { id: 'b' }),
        sale(-2, { id: 'a' }),
        sale(-5, { id: 'c' }),
        sale(-1, { id: 'z', createdAt: 5 }),
        sale(0, { id: 'aa' }),
      ),
    });
    expect(trace.map((step) => [step.index, step.quantity])).toEqual([
      [0, -1],
      [1, -2],
      [3, -3],
      [4, -4],
      [5, -5],
      [6, -6],
    ]);
  });
});

describe('cost of goods sold', () => {
  const movements = movementsOf(
    ['purchase', 4, { totalCost: 10 }],
    ['sale', -1, { totalCost: -3 }],
    ['sale', -1],
  );

  it('counts only inside the period, bounds included', () => {
    expect(stepsOf(movements, { startDate: 3, endDate: new Date(3) })).toEqual([
      ['purchase', 4, 2.5, 10, 0],
      ['sale', 3, 2.33, 7, 0],
      ['sale', 2, 2.33, 4.67, 2.33],
    ]);
  });

  it('counts only the given types', () => {
    const sold = (cogsTypes: string[]) =>
      calculateMovingAverageCost({ movements, options: { cogsTypes } }).cogsBySku.get('K');
    expect([sold(['sale']), sold([]), sold(['purchase'])]).toEqual([5.5, undefined, undefined]);
  });
});
