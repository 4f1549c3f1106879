import { afterEach, expect, it, vi } from 'vitest';
import { storeWaiting, TENANT } from '../conflicts/testing/rows.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { generateFreeBillNo } from './free-bill-no.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('gives no two documents of one second the same number', async () => {
  vi.useFakeTimers({ now: 0, toFake: ['Date'] });
  const draws = [0, 0, 0.5, 0, 0.5, 0.9];
  vi.spyOn(Math, 'random').mockImplementation(() => draws.shift() ?? 1);
  const database = openTestDatabase();
  const documents = { table: 'inventory_checks', tenantId: TENANT, prefix: 'IC' };
  const next = (taken: ReadonlySet<string> = new Set()) => generateFreeBillNo(database, documents, { taken });
  const stored = next();
  await storeWaiting(database, { inventory_checks: [{ id: 'a', bill_no: stored }] });
  const prepared = next();
  const numbers = [stored, prepared, next(new Set([prepared]))];
  expect(new Set(numbers).size).toBe(3);
  expect(draws).toEqual([]);
});
