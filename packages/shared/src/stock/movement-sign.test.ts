/*
 * Checks the sign of stock movements, their validation and the sums of stock in and out, which are
 * calculated both in TypeScript and in SQL. Worked examples fix the sums for typical histories
 * such as a voided sale or an exchange. A property test then feeds random movements to both
 * calculations and demands equal results. That comparison only shows that the two agree, so the
 * examples are what ties them to the right figures.
 */
import { DatabaseSync } from 'node:sqlite';
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { INBOUND_TYPES, OUTBOUND_TYPES } from '../vocabulary/codes.ts';
import {
  buildInOutStockQuantitySqlExpressions,
  calculateBatchInOutStock,
  inOutStockFromScaledQuantities,
  resolveStockQuantity,
  reverseStockMovementType,
  type ScaledInOutStock,
  type StockMovement,
  validateStockMovement,
} from './movement-sign.ts';

const MOVEMENT_TYPES = [...INBOUND_TYPES, ...OUTBOUND_TYPES];

describe('the sign of a movement', () => {
  // The sign given is ignored: a sale of 3 and one of -3 both give -3. The last case needs a plain
  // 0, since toBe tells it from the -0 that negating zero would produce.
  it.each([
    ['sale', 3, -3],
    ['sale', -3, -3],
    ['purchase', -2, 2],
    ['init', 1.5, 1.5],
    ['sale', 0, 0],
  ])('of a %s of %s gives %s', (type, quantity, signed) => {
    expect(resolveStockQuantity(type, quantity)).toBe(signed);
  });

  it('turns round when the movement is reversed', () => {
    // An initial stock has no opposite type, so it is left out here and must throw below.
    for (const type of MOVEMENT_TYPES.filter((each) => each !== 'init')) {
      const reverse = reverseStockMovementType(type);
      expect(resolveStockQuantity(reverse, 1)).toBe(-resolveStockQuantity(type, 1));
      // Reversing twice has to lead back to the start, so the pairs must be entered in both
      // directions.
      expect(reverseStockMovementType(reverse)).toBe(type);
    }
    expect(() => reverseStockMovementType('init')).toThrow(
      'Unsupported stock movement type for reversal: init',
    );
  });

  it('is refused for an unknown type', () => {
    expect(() => resolveStockQuantity('gift', 1)).toThrow('Unknown stock movement type: gift');
  });
});

// The first movement has all three faults and the second two, which fixes the order of the checks:
// SKU, quantity, type. The last shows that a sign at odds with the type is accepted.
it.each([
  [{ skuBusinessId: '', quantity: 0, type: 'gift' }, '缺少 skuBusinessId'],
  [{ skuBusinessId: 'a', quantity: 0, type: 'gift' }, '库存变动数量不能为 0'],
  [{ skuBusinessId: 'a', quantity: 1, type: 'gift' }, '无效的变动类型: gift'],
  [{ skuBusinessId: 'a', quantity: -1, type: 'init' }, undefined],
])('checks the movement %o: %s', (movement, error) => {
  // The strict comparison would also fail on a valid verdict that carried an error key set to
  // undefined.
  expect(validateStockMovement(movement)).toStrictEqual(error ? { valid: false, error } : { valid: true });
});

describe('stock in and out', () => {
  // Each expected triple is in, out and current. For the voided exchange, the 2 returned make out
  // -2, the 3 handed over make it 1, cancelling the return makes it 3 and cancelling the sale
  // brings it to 0, while in stays 0. A purchase return lowers in instead: 10 - 4 = 6. Three times
  // 0.3333 is added as 3 × 3333 = 9999 ticks, which gives 0.9999 exactly.
  it.each([
    [
      'a voided sale',
      [
        ['sale', -5, 'sale'],
        ['sale_return', 5, 'sales_cancellation'],
      ],
      [0, 0, 0],
    ],
    [
      'an exchange',
      [
        ['sale_return', 2, 'sales_exchange_in'],
        ['sale', -3, 'sales_exchange_out'],
      ],
      [0, 1, -1],
    ],
    [
      'a voided exchange',
      [
        ['sale_return', 2, 'sales_exchange_in'],
        ['sale', -3, 'sales_exchange_out'],
        ['sale', -2, 'sales_exchange_in_cancel'],
        ['sale_return', 3, 'sales_exchange_out_cancel'],
      ],
      [0, 0, 0],
    ],
    [
      'a purchase and a return of part of it',
      [
        ['purchase', 10, 'purchase'],
        ['purchase_return', -4, 'purchase_return'],
      ],
      [6, 0, 6],
    ],
    [
      'a voided purchase return',
      [
        ['purchase_return', -4, 'purchase_return'],
        ['purchase', 4, 'purchase_return_cancellation'],
      ],
      [0, 0, 0],
    ],
    [
      'a voided loss',
      [
        ['check_loss', -1.5, 'inventory_check'],
        ['check_gain', 1.5, 'inventory_check_cancellation'],
      ],
      [0, 0, 0],
    ],
    [
      'a voided transfer',
      [
        ['transfer_in', 4, 'inventory_transfer'],
        ['transfer_out', -4, 'inventory_transfer_cancellation'],
      ],
      [0, 0, 0],
    ],
    ['an old refund', [['sale_return', 2, 'sales_return']], [2, 0, 2]],
    ['quantities of four decimals', Array(3).fill(['init', 0.3333, 'product_init']), [0.9999, 0, 0.9999]],
  ] as [string, [string, number, string][], number[]][])('count %s', (_, rows, expected) => {
    const movements = rows.map(([type, quantity, referenceType]) => ({
      skuBusinessId: 'a',
      type,
      quantity,
      referenceType,
    }));
    const [totalIn, totalOut, current] = expected;
    expect(calculateBatchInOutStock(movements, ['a']).get('a')).toStrictEqual({ totalIn, totalOut, current });
  });

  it('leave out deleted movements and other SKUs', () => {
    const movements = [
      { skuBusinessId: 'a', quantity: 1, type: 'purchase', isDeleted: true },
      { skuBusinessId: 'b', quantity: 1, type: 'purchase' },
    ];
    const nothing = { totalIn: 0, totalOut: 0, current: 0 };
    // The result has one entry for each SKU asked for, in that order, with the repeated 'a'
    // appearing once. 'c' has no movements and still gets zeros, while 'b' was not asked for.
    expect([...calculateBatchInOutStock(movements, ['c', 'a', 'a'])]).toStrictEqual([
      ['c', nothing],
      ['a', nothing],
    ]);
  });

  it('are the same in the database', async () => {
    // Besides real types, the list has near misses for the two text rules: a suffix that is not at
    // the end, a capital letter, a missing underscore. Empty and null are there because
    // comparisons with NULL in SQL are neither true nor false.
    const referenceTypes = [
      'sale',
      'sales_cancellation',
      'sales_return',
      'purchase',
      'purchase_cancellation',
      'purchase_return',
      'purchase_return_cancellation',
      'sales_exchange_in',
      'sales_exchange_in_cancel',
      'sales_exchange_out',
      'sales_exchange_out_cancel',
      'inventory_check',
      'inventory_check_cancellation',
      'x_cancel',
      '_cancel_x',
      'Cancellation',
      'cancel',
      '',
      null,
    ];
    // Quantities are whole ticks divided by 10,000, so they never have more than four decimals and
    // rounding cannot set the two sides apart. They run from -1,000,000 to 1,000,000, and signs
    // are drawn independently of the type.
    const movement = fc.record({
      skuBusinessId: fc.constantFrom('a', 'b', 'c'),
      quantity: fc.integer({ min: -1e10, max: 1e10 }).map((ticks) => ticks / 10_000),
      type: fc.constantFrom(...MOVEMENT_TYPES, null),
      referenceType: fc.constantFrom(...referenceTypes),
    });
    const database = new DatabaseSync(':memory:');
    database.exec('CREATE TABLE movements (sku TEXT, quantity REAL, type TEXT, reference_type TEXT)');
    const insert = database.prepare('INSERT INTO movements VALUES (?, ?, ?, ?)');
    const { inScaled, outScaled } = buildInOutStockQuantitySqlExpressions({
      quantity: 'm.quantity',
      type: 'm.type',
      referenceType: 'm.reference_type',
    });
    // The alias m is required, because the expressions above refer to their columns through it.
    const select = database.prepare(
      `SELECT sku, SUM(${inScaled}) AS inScaled, SUM(${outScaled}) AS outScaled FROM movements m GROUP BY sku`,
    );

    await fc.assert(
      fc.property(fc.array(movement, { minLength: 1, maxLength: 60 }), (movements: StockMovement[]) => {
        // One database serves all runs, so rows left from the run before would be added to this
        // one's sums.
        database.exec('DELETE FROM movements');
        // The defaults turn undefined, which the type allows, into null, since node:sqlite cannot
        // bind undefined.
        for (const { skuBusinessId, quantity, type = null, referenceType = null } of movements) {
          insert.run(skuBusinessId, quantity, type, referenceType);
        }
        const stored = select.all() as unknown as (ScaledInOutStock & { sku: string })[];
        // Grouping returns only SKUs that have rows. Asking for just these keeps entries of zeros,
        // which SQL would not produce, out of the comparison.
        const skus = stored.map(({ sku }) => sku);
        expect(new Map(stored.map((row) => [row.sku, inOutStockFromScaledQuantities(row)]))).toStrictEqual(
          calculateBatchInOutStock(movements, skus),
        );
      }),
      { numRuns: 300 },
    );
  });
});
