/*
 * Runs the paging, the retries and the merging of pages against stubbed `pull` functions that
 * record what they are asked for. The first group checks how often a single failing page is
 * requested and which error comes out. The other tests follow the cursor through a whole pull,
 * including a restart, and then the merging of changes in the accumulator.
 */
import type { SyncPullRequest, SyncPullResponse } from '@marwinto/shared/sync';
import { describe, expect, it, vi } from 'vitest';
import { PullChangesAccumulator } from './accumulator.ts';
import { iteratePullPages, pullPageWithRetry } from './pages.ts';

const request = { lastPulledAt: 0, schemaVersion: 27 };
const failure = (message: string, fields: object = {}) => Object.assign(new Error(message), fields);

describe('a page that fails to come', () => {
  // The last column is the number of requests expected: 3 is the limit of attempts, 1 means that
  // the first error is thrown at once. An error without a status, such as a dead line, is repeated
  // unless its message is one of the final ones.
  it.each([
    ['a dead line', failure('fetch failed'), 3],
    ['an overloaded server', failure('', { status: 503 }), 3],
    ['too many requests', failure('', { status: 429 }), 3],
    ['a refusal', failure('', { status: 422 }), 1],
    ['a lost place', failure('', { status: 409, code: 'PULL_CURSOR_REJECTED' }), 1],
    ['an impatient user', failure('同步已取消'), 1],
    ['another login', failure('会话已切换，请重试'), 1],
    ['the end of the program', failure('目录进程正在关闭'), 1],
  ])('is asked for again after %s only if that may help', async (_, error, attempts) => {
    let asked = 0;
    const pull = () => {
      asked++;
      return Promise.reject(error);
    };
    // A delay of zero skips the usual waits of 500 and 1000 ms. `toBe` demands the very error that
    // the transport threw, not a wrapped one.
    await expect(pullPageWithRetry({ pull }, request, { retryDelayMs: () => 0 })).rejects.toBe(error);
    expect(asked).toBe(attempts);
  });

  it('is reported by its code when the server has forgotten too much', async () => {
    // The code replaces the server's own text as the message. This error is thrown before any
    // retry, so the default delays cost no time here.
    const pull = () => Promise.reject(failure('请重新同步', { status: 410, code: 'CATALOG_CURSOR_EXPIRED' }));
    await expect(pullPageWithRetry({ pull }, request)).rejects.toMatchObject({
      message: 'CATALOG_CURSOR_EXPIRED',
      status: 410,
    });
  });
});

it('pages come one after the other, from where an earlier pull stood', async () => {
  const asked: SyncPullRequest[] = [];
  // Page 0 answers cursor a and leads to b, page 1 leads to c, and the empty cursor of page 2 is
  // falsy and so ends the pull.
  const pages = ['b', 'c', ''].map((nextCursor, index): SyncPullResponse => {
    const created = [{ id: String(index) }];
    return { changes: { colors: { created, updated: [], deleted: [] } }, timestamp: 1, page: { nextCursor } };
  });
  const pull = async (page: SyncPullRequest) => {
    asked.push(page);
    return pages.shift() ?? Promise.reject(new Error('There is no such page'));
  };
  const got: SyncPullResponse[] = [];
  for await (const page of iteratePullPages({ pull }, request, { resumeCursor: 'a' })) got.push(page);
  expect(got).toHaveLength(3);
  // The stored cursor goes out with the first request, and the limit is the default page size.
  expect(asked.map(({ page }) => page)).toEqual(['a', 'b', 'c'].map((cursor) => ({ cursor, limit: 5000 })));
});

it('a pull whose place is refused begins at page one, which may lead to the same place', async () => {
  const lost = failure('', { status: 409, code: 'PULL_CURSOR_REJECTED' });
  const pull = vi
    .fn<(request: SyncPullRequest) => Promise<SyncPullResponse>>()
    .mockRejectedValueOnce(lost)
    .mockResolvedValueOnce({ changes: {}, timestamp: 1, page: { nextCursor: 'a' } })
    .mockResolvedValueOnce({ changes: {}, timestamp: 2 });
  const onCursorRejected = vi.fn();
  const options = { resumeCursor: 'a', onCursorRejected };
  const timestamps: number[] = [];
  for await (const { timestamp } of iteratePullPages({ pull }, request, options)) timestamps.push(timestamp);
  expect(timestamps).toEqual([1, 2]);
  expect(onCursorRejected).toHaveBeenCalledTimes(1);
  // The restart also forgets the refused cursor. Otherwise page one, which leads to a again, would
  // look like a server that repeats itself, and the pull would throw.
  expect(pull.mock.calls.map(([{ page }]) => page?.cursor)).toEqual(['a', undefined, 'a']);

  // Now page one is refused as well. The restart is tried only once, so this second refusal
  // reaches the caller.
  pull.mockRejectedValue(lost);
  await expect(iteratePullPages({ pull }, request, options).next()).rejects.toBe(lost);
});

it('the last word on a row counts, across pages and within one', () => {
  const pages = new PullChangesAccumulator();
  pages.add({
    colors: { created: [{ id: 'a', name: '1' }, { id: 'b' }, {}], updated: [{ id: 'c' }], deleted: ['c'] },
    sizes: { created: [], updated: [], deleted: [] },
  });
  // Row a moves from created to updated, and b from created to deleted. Row c was already updated
  // and deleted within the first page, and the record without an id is dropped, which leaves three
  // rows.
  pages.add({ colors: { created: [], updated: [{ id: 'a', name: '2' }], deleted: ['b'] } });
  expect(pages.size).toBe(3);
  // c stands before b because its last change came first. A table whose lists are all empty still
  // appears in the result.
  expect(pages.toChanges()).toEqual({
    colors: { created: [], updated: [{ id: 'a', name: '2' }], deleted: ['c', 'b'] },
    sizes: { created: [], updated: [], deleted: [] },
  });
});
