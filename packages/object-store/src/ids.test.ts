import { expect, it, onTestFinished, vi } from 'vitest';
import { generateId } from './ids.ts';

it('ids are version 4 UUIDs in the order of their making', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 1_700_000_000_000 });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  const ids = Array.from({ length: 1000 }, () => {
    vi.setSystemTime(Date.now() + 1);
    return [generateId(), generateId()].sort();
  }).flat();
  expect(ids).toEqual([...new Set(ids)].sort());
  for (const id of ids) {
    expect(id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  }
});
