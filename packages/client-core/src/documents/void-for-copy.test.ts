import { expect, it } from 'vitest';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { readOwnVoids } from './void-for-copy.ts';

it('knows what an earlier version has voided, and what the server was still to tell of it', () => {
  const database = openTestDatabase();
  const voids = [
    ['sales_orders SO-1', 'void-1'],
    ['sales_orders SO-2', 'void-2'],
    ['purchase_orders PO-1', 'void-3'],
  ];
  const doubts = [
    { table: 'sales_orders', from: 'SO-1' },
    { table: 'purchase_orders', from: 'PO-1', to: 'PO-2', isLost: true },
  ];
  database.storage.setLocal('own-voids', JSON.stringify(voids));
  database.storage.setLocal('voids-in-doubt', JSON.stringify(doubts));
  expect(readOwnVoids(database)).toEqual([
    { table: 'sales_orders', billNo: 'SO-1', by: 'void-1', successor: 'SO-1' },
    { table: 'sales_orders', billNo: 'SO-2', by: 'void-2' },
    { table: 'purchase_orders', billNo: 'PO-1', by: 'void-3', successor: 'PO-2', isLost: true },
  ]);
});
