import { describe, expect, it } from 'vitest';
import {
  evaluateInventoryCheckSnapshots,
  evaluateSameBatchVoidedInventoryCheckPair,
  findDuplicateInventoryCheckSkuIds,
  findNonZeroStockEntriesForSkus,
  type InventorySnapshotCheck,
  isStockMutatingInventoryCheck,
} from './check-integrity.ts';

const line = (skuBusinessId: string, bookQuantity: number, actualQuantity: number) => ({
  shopId: 's1',
  skuBusinessId,
  bookQuantity,
  actualQuantity,
});
const move = (skuBusinessId: string, quantity: number | string | null) => ({
  shopId: 's1',
  skuBusinessId,
  quantity,
});
const movedAt = (timestampMs: number, quantity: number, id = `m${timestampMs}`) => ({
  ...move('a', quantity),
  id,
  timestampMs,
});
const check = (
  id: string,
  timestampMs: number,
  details: InventorySnapshotCheck['details'],
  rest: Partial<InventorySnapshotCheck> = {},
): InventorySnapshotCheck => ({ id, billNo: id, shopId: 's1', timestampMs, details, ...rest });

describe('evaluateInventoryCheckSnapshots', () => {
  const baseTicksByShopSku = new Map([['s1|a', 50_000]]);

  it('judges each check against the stock of its moment, without the checks it rejected', () => {
    const result = evaluateInventoryCheckSnapshots({
      baseTicksByShopSku,
      checks: [
        check('late', 30, [line('a', 4, 9)]),
        check('same-moment', 10, [line('a', 7, 4)]),
        check('drifted', 20, [line('a', 5, 1)]),
      ],
      nonCheckMovements: [movedAt(31, 1), movedAt(10, 2)],
    });
    expect(result).toEqual({
      acceptedCheckIds: ['same-moment', 'late'],
      rejectedCheckIds: ['drifted'],
      mismatches: [
        {
          kind: 'book_snapshot_drift',
          checkId: 'drifted',
          billNo: 'drifted',
          shopId: 's1',
          skuBusinessId: 'a',
          expectedBookQuantity: 4,
          claimedBookQuantity: 5,
        },
      ],
      finalTicksByShopSku: new Map([['s1|a', 100_000]]),
    });
    expect(baseTicksByShopSku.get('s1|a')).toBe(50_000);
  });

  it('orders simultaneous checks by bill number, then id', () => {
    const checks = [
      check('c', 1, [line('a', 3, 8)], { billNo: 'IC-2' }),
      check('b', 1, [line('a', 4, 3)], { billNo: 'IC-1' }),
      check('a', 1, [line('a', 5, 4)], { billNo: 'IC-1' }),
    ];
    expect(evaluateInventoryCheckSnapshots({ baseTicksByShopSku, checks }).acceptedCheckIds).toEqual([
      'a',
      'b',
      'c',
    ]);
  });

  it.each([
    [5.00004, true],
    [5.00005, false],
  ])('takes a book quantity of %d for the stock of 5: %s', (bookQuantity, accepted) => {
    const checks = [check('c', 1, [line('a', bookQuantity, 5)])];
    const { acceptedCheckIds } = evaluateInventoryCheckSnapshots({ baseTicksByShopSku, checks });
    expect(acceptedCheckIds).toEqual(accepted ? ['c'] : []);
  });

  it('reports a SKU counted three times once', () => {
    const checks = [check('c', 1, [line('a', 5, 4), line('a', 1, 1), line('a', 2, 2)])];
    const { mismatches, finalTicksByShopSku } = evaluateInventoryCheckSnapshots({
      baseTicksByShopSku,
      checks,
    });
    expect(mismatches.map(({ kind }) => kind)).toEqual(['duplicate_sku']);
    expect(finalTicksByShopSku.get('s1|a')).toBe(50_000);
  });

  it("compares a check's own movements with its lines on request", () => {
    const details = [line('a', 5, 3), line('b', 0, 0), line('c', 0, 2)];
    const checks = [check('c', 1, details, { movements: [move('a', '-2'), move('d', 1)] })];
    expect(evaluateInventoryCheckSnapshots({ baseTicksByShopSku, checks }).acceptedCheckIds).toEqual(['c']);
    const verified = evaluateInventoryCheckSnapshots({
      baseTicksByShopSku,
      checks,
      verifyMovementDelta: true,
    });
    expect(verified.mismatches).toMatchObject([
      { skuBusinessId: 'c', expectedDeltaQuantity: 2, actualDeltaQuantity: 0 },
      { skuBusinessId: 'd', expectedDeltaQuantity: 0, actualDeltaQuantity: 1 },
    ]);
  });
});

it('lists the SKUs that a check counts twice in one shop', () => {
  const lines = [
    { shopId: 's1', skuBusinessId: 'b' },
    { shopId: 's1', skuBusinessId: ' b ' },
    { shopId: 's2', skuBusinessId: 'b' },
    { shopId: 's2', skuBusinessId: 'b' },
    { skuBusinessId: 'a' },
    { skuBusinessId: 'a' },
    { shopId: 's1', skuBusinessId: 'c' },
    { shopId: 's2', skuBusinessId: 'c' },
    { skuBusinessId: ' ' },
    { skuBusinessId: ' ' },
  ];
  expect(findDuplicateInventoryCheckSkuIds(lines)).toEqual(['a', 'b']);
});

describe('evaluateSameBatchVoidedInventoryCheckPair', () => {
  const pair = {
    originalMovements: [move('a', 3), move('b', -2)],
    cancellationMovements: [move('b', 2), move('a', -3)],
  };

  it.each([
    ['without lines', undefined],
    ['with an empty list of lines', []],
    ['with lines of the same differences', [line('a', 10, 13), line('b', 5, 3)]],
  ])('passes a pair in balance %s', (_, details) => {
    expect(evaluateSameBatchVoidedInventoryCheckPair({ ...pair, details })).toEqual({ ok: true });
  });

  it('names where the movements are not what the lines counted', () => {
    const details = [line('a', 10, 13), line('b', 5, 4)];
    expect(evaluateSameBatchVoidedInventoryCheckPair({ ...pair, details })).toEqual({
      ok: false,
      mismatches: [
        {
          shopId: 's1',
          skuBusinessId: 'b',
          originalDeltaQuantity: -2,
          cancellationDeltaQuantity: 2,
          expectedDetailDeltaQuantity: -1,
        },
      ],
    });
  });

  it('refuses a repeated line and a cancellation that leaves a rest', () => {
    const repeated = [line('a', 10, 13), line('a', 10, 13), line('b', 5, 3)];
    expect(evaluateSameBatchVoidedInventoryCheckPair({ ...pair, details: repeated }).ok).toBe(false);
    const unbalanced = { ...pair, cancellationMovements: [move('a', -3), move('b', 1)] };
    expect(evaluateSameBatchVoidedInventoryCheckPair(unbalanced)).toEqual({
      ok: false,
      mismatches: [
        { shopId: 's1', skuBusinessId: 'b', originalDeltaQuantity: -2, cancellationDeltaQuantity: 1 },
      ],
    });
  });
});

it('finds where given SKUs still hold stock', () => {
  const movements = [
    { ...move('b', 0.1), shopId: 's2' },
    { ...move('b', 0.2), shopId: 's2' },
    move('b', 4),
    move('b', -4),
    move('a', -1),
    { ...move('a', 9), isDeleted: true },
    { ...move('a', 9), shopId: '' },
    move('other', 9),
  ];
  expect(findNonZeroStockEntriesForSkus({ skuBusinessIds: ['b', '', 'a'], movements })).toEqual([
    { shopId: 's1', skuBusinessId: 'a', quantity: -1 },
    { shopId: 's2', skuBusinessId: 'b', quantity: 0.3 },
  ]);
  expect(findNonZeroStockEntriesForSkus({ skuBusinessIds: [''], movements })).toEqual([]);
});

it.each([
  ['confirmed', false, true],
  ['draft', true, true],
  ['draft', false, false],
])('takes a %s check with movements %s to change stock: %s', (status, hasMovements, expected) => {
  expect(isStockMutatingInventoryCheck({ status, hasMovements })).toBe(expected);
});
