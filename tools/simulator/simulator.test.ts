import { expect, it } from 'vitest';
import { liveThroughDays } from './many-days.ts';
import { PLANTED_FAULTS, sourcesWithFault } from './planted-faults.ts';
import type { DayReport } from './share-of-days.ts';

async function reportsOf(from: number, count: number): Promise<readonly DayReport[]> {
  const reports: DayReport[] = [];
  await liveThroughDays({ from, count, processes: 4 }, (report) => reports.push(report));
  return reports.toSorted((left, right) => left.seed - right.seed);
}

it('tills and server agree at the end of each day, and a seed always makes the same day', async () => {
  const [days, again] = await Promise.all([reportsOf(1, 24), reportsOf(24, 1)]);
  expect(days).toHaveLength(24);
  // `npm run simulate -- --seed` with the number tells the whole day.
  expect(days.filter(({ failures }) => failures.length > 0)).toEqual([]);
  expect(new Set(days.flatMap(({ conflicts }) => Object.keys(conflicts))).size).toBeGreaterThan(2);
  expect(again).toEqual(days.slice(-1));
});

it.each(Object.keys(PLANTED_FAULTS))('the fault %s can still be planted', (name) => {
  expect(sourcesWithFault(name).size).toBeGreaterThan(0);
});
