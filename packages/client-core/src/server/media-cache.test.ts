/*
 * Checks how the cache splits, deduplicates and orders its requests, and when an entry runs out.
 */
import type { MediaAssetDto } from '@marwinto/shared/server-api';
import { mediaAsset } from '@marwinto/shared/server-api/testing';
import { afterEach, expect, it, vi } from 'vitest';
import { MediaAccessCache } from './media-cache.ts';

/**
 * Plays the server: it leaves out the id 'unknown' and signs the others.
 */
const assetsOf = (ids: readonly string[]): MediaAssetDto[] =>
  ids.filter((id) => id !== 'unknown').map((id) => ({ ...mediaAsset, id }));

afterEach(() => {
  vi.useRealTimers();
});

it('signs fifty addresses at a time, and each once', async () => {
  const fetch = vi.fn(async (ids: readonly string[]) => assetsOf(ids));
  const cache = new MediaAccessCache();
  const ids = Array.from({ length: 120 }, (_, index) => `a${index}`);
  expect(await cache.batch(ids, fetch)).toHaveLength(120);
  expect(fetch.mock.calls.map(([slice]) => slice.length)).toEqual([50, 50, 20]);

  // Of these, a1 is still cached, and the repeated 'new' is fetched once but answered twice, in
  // its old places.
  const answer = await cache.batch(['a1', 'new', 'unknown', 'new'], fetch);
  expect(answer.map(({ id }) => id)).toEqual(['a1', 'new', 'new']);
  expect(fetch).toHaveBeenLastCalledWith(['new', 'unknown']);
  expect(await cache.batch([], fetch)).toEqual([]);
  // Three calls for the 120 ids and one for the mixed list; the empty list needs none.
  expect(fetch).toHaveBeenCalledTimes(4);
});

it('has an address signed again after five minutes', () => {
  vi.useFakeTimers();
  const cache = new MediaAccessCache();
  cache.set({ ...mediaAsset, id: 'a' });
  // One millisecond short of the lifetime the entry still holds.
  vi.advanceTimersByTime(299_999);
  expect(cache.get('a')).not.toBeNull();
  vi.advanceTimersByTime(1);
  expect(cache.get('a')).toBeNull();
});
