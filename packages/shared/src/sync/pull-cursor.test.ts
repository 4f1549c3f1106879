/*
 * Sends cursors through the encoder and decoder, where bad input must end as null and not as an
 * exception, and checks how page sizes and reasons are normalised.
 */
import { expect, it } from 'vitest';
import {
  decodeSyncPullCursor,
  encodeSyncPullCursor,
  isSyncPullReason,
  normalizeSyncPullPageSize,
  normalizeSyncPullReason,
  type SyncPullCursor,
} from './pull-cursor.ts';

const cursor: SyncPullCursor = {
  v: 3,
  tenantId: 't1',
  until: 5,
  schemaVersion: 27,
  planKey: 'e40c292c',
  table: 'shops',
  afterLastModifiedMs: null,
};

const encode = (value: unknown) => encodeSyncPullCursor(value as SyncPullCursor);

it('comes back with its own fields alone', () => {
  expect(decodeSyncPullCursor(encode({ ...cursor, admin: true }))).toEqual(cursor);
});

// A field changed to undefined is dropped by JSON.stringify, so the decoder sees it as missing,
// which differs from the permitted null.
it.each([
  { v: 2 },
  { table: '' },
  { until: 0 },
  { schemaVersion: 1.5 },
  { afterLastModifiedMs: -1 },
  { afterLastModifiedMs: undefined },
])('is refused with %j', (change) => {
  expect(decodeSyncPullCursor(encode({ ...cursor, ...change }))).toBeNull();
});

it('is refused in any other form', () => {
  // 'AAAAA' has permitted characters but a length that atob rejects; 'abcd' gives the bytes 69 b7
  // 1d, which aren't UTF-8, so decodeURIComponent throws.
  const texts = [`${encode(cursor)}=`, encode(null), encode([cursor]), encode('x'), 'AAAAA', 'abcd', ''];
  expect(texts.map(decodeSyncPullCursor)).toEqual(texts.map(() => null));
});

it('bounds the size of a page', () => {
  const sizes = [undefined, Number.NaN, -3, 0, 2.9, 7000];
  expect(sizes.map(normalizeSyncPullPageSize)).toEqual([2000, 2000, 1, 1, 2, 5000]);
});

it('reads reasons', () => {
  // Normalising trims, isSyncPullReason doesn't.
  const reasons = [' post_write ', 'a'.repeat(64), 'a'.repeat(65), 'Post', '1st', 'post-write', '', 5];
  expect(reasons.map(normalizeSyncPullReason)).toEqual([
    'post_write',
    'a'.repeat(64),
    ...Array.from({ length: 6 }),
  ]);
  expect([isSyncPullReason('post_write'), isSyncPullReason(' post_write')]).toEqual([true, false]);
});
