/*
 * Checks the values that the inventory models derive from stored columns, and their lists by user.
 * Each test puts raw rows with snake_case column names into a fresh memory database, then reads
 * the models through their camelCase getters and static lists.
 */
import type { Database } from '@marwinto/object-store';
import { beforeEach, expect, it } from 'vitest';
import { InventoryCheck, InventoryCheckDetail, InventoryTransfer } from './inventory-documents.ts';
import { openMemoryDatabase, storeRows } from './testing/memory-database.ts';

let database: Database;

beforeEach(() => {
  database = openMemoryDatabase();
});

// The figures are compared with toBe, so float residue shows: 0.1 - 0.3 must give exactly -0.2.
// Amounts round half away from zero, as 1.5 * 0.35 = 0.525 becomes 0.53 and its negative -0.53. A
// product of zero must be 0, since toBe tells it from -0.
it.each([
  { book: 5, actual: 3, cost: 2.5, quantity: -2, amount: -5 },
  { book: 5, actual: 5, cost: 2.5, quantity: 0, amount: 0 },
  { book: 0.3, actual: 0.1, cost: 0, quantity: -0.2, amount: 0 },
  { book: -1, actual: 0.5, cost: 0.35, quantity: 1.5, amount: 0.53 },
  { book: 1.5, actual: 0, cost: 0.35, quantity: -1.5, amount: -0.53 },
])(
  'counting $actual for $book at $cost makes a difference of $quantity worth $amount',
  async ({ book, actual, cost, quantity, amount }) => {
    const [line] = await storeRows(database, InventoryCheckDetail, [
      { book_quantity: book, actual_quantity: actual, cost_price: cost },
    ]);
    expect(line?.diffQuantity).toBe(quantity);
    expect(line?.diffAmount).toBe(amount);
  },
);

// Either a status or a time is enough: completed_at 5 completes a check that is still 'confirmed',
// and cancelled_at 0 cancels one 'in_progress', because 0 is a time and only null means none.
it.each([
  { status: 'confirmed', completed_at: 5, isCompleted: true, canBeCompleted: false, canBeCancelled: true },
  { status: 'in_progress', isCompleted: false, canBeCompleted: true, canBeCancelled: true },
  { status: 'completed', isCompleted: true, canBeCompleted: false, canBeCancelled: true },
  { status: 'cancelled', isCompleted: false, canBeCompleted: false, canBeCancelled: false },
  {
    status: 'in_progress',
    cancelled_at: 0,
    isCompleted: false,
    canBeCompleted: false,
    canBeCancelled: false,
  },
])(
  'a check that is $status, completed at $completed_at and cancelled at $cancelled_at',
  async ({ isCompleted, canBeCompleted, canBeCancelled, ...row }) => {
    const [check] = await storeRows(database, InventoryCheck, [row]);
    expect(check).toMatchObject({ isCompleted, canBeCompleted, canBeCancelled });
  },
);

it('lists the checks and transfers that a user made, cancelled ones included', async () => {
  const document = { tenant_id: 't', bill_no: '1', operated_by: 'ann', event_type: 'created' } as const;
  // The cancellation shares bill '1' and operator 'ann' with 'earlier'. It must neither hide that
  // row from the lists by operator nor appear in them itself.
  const rows = [
    { ...document, id: 'earlier', created_at: 1 },
    { ...document, id: 'later', bill_no: '2', created_at: 2 },
    { ...document, id: 'of another user', operated_by: 'ben' },
    { ...document, id: 'cancellation', event_type: 'cancelled', cancelled_by: 'ann' },
  ] as const;
  await storeRows(database, InventoryCheck, rows);
  await storeRows(database, InventoryTransfer, rows);

  const idsOf = (found: readonly { readonly id: string }[]) => found.map(({ id }) => id);
  expect(idsOf(InventoryCheck.getChecksByOperator(database, 't', 'ann'))).toEqual(['later', 'earlier']);
  expect(idsOf(InventoryTransfer.getTransfersByOperator(database, 't', 'ann'))).toEqual(['later', 'earlier']);
  expect(idsOf(InventoryCheck.getCancelledChecksByUser(database, 't', 'ann'))).toEqual(['cancellation']);
});
