import { expect, it } from 'vitest';
import { buildPickupOrderList, createPreorderPageGeneration, mergePreorderPage } from './pickup-list.ts';

it('lists the newest preorder first', () => {
  const preorder = (requestId: string, submittedAt: string, status = 'submitted') => ({
    requestId,
    submittedAt,
    status,
    source: 'manual' as const,
    customerName: '张三',
    itemCount: 2,
    totalAmount: 10,
  });
  const older = preorder('o', '2026-03-01T10:00:00+08:00', 'finish');
  const list = buildPickupOrderList([
    older,
    preorder('b', '2026-03-01T03:00:00Z', 'odd'),
    preorder('a', '2026-03-01T11:00:00+08:00'),
  ]);
  expect(list.map(({ key, status }) => [key, status])).toEqual([
    ['preorder:a', 'submitted'],
    ['preorder:b', 'submitted'],
    ['preorder:o', 'finish'],
  ]);
  expect(list[2]).toMatchObject({ id: 'o', timestamp: Date.UTC(2026, 2, 1, 2), preorder: older });
});

it('drops the answers to a list that was loaded anew since', () => {
  const generation = createPreorderPageGeneration();
  const first = generation.begin(false);
  const more = [generation.begin(true), generation.begin(true)];
  expect([first, ...more].map(generation.isCurrent)).toEqual([true, true, true]);
  generation.begin(false);
  expect([first, ...more].map(generation.isCurrent)).toEqual([false, false, false]);
  expect(generation.current).toBe(2);
});

it('appends a page without the rows that are listed already', () => {
  const page = (nextCursor: string | null, ...rows: readonly [string, number][]) => ({
    nextCursor,
    list: rows.map(([requestId, total]) => ({ requestId, total })),
  });
  const previous = page('x', ['a', 1], ['b', 1]);
  const next = page(null, ['b', 2], ['c', 2], ['c', 3]);
  expect(mergePreorderPage(previous, next, true)).toEqual(page(null, ['a', 1], ['b', 1], ['c', 2]));
  expect(mergePreorderPage(undefined, next, true)).toEqual(page(null, ['b', 2], ['c', 2]));
  expect(mergePreorderPage(previous, next, false)).toEqual(page(null, ['b', 2], ['c', 2]));
});
