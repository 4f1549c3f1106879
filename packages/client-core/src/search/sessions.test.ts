import { describe, expect, it } from 'vitest';
import {
  buildNextCursor,
  buildSearchSessionKey,
  createSearchRankingSnapshot,
  deduplicateEvents,
  MAX_SESSIONS,
  ProductSearchSessionStore,
  parseSearchCursor,
} from './sessions.ts';

const sessionOf = (sessionKey: string) => ({
  sessionKey,
  mode: 'rank_keyword' as const,
  orderedBusinessIds: [],
  createdAtMs: 0,
});

describe('the kept lists', () => {
  it('are those of the runs that began last, and only the newest few', () => {
    const store = new ProductSearchSessionStore();
    const [earlier, later] = [store.begin('a'), store.begin('a')];
    expect(store.commit(sessionOf('a'), later)).toBe(true);
    expect(store.commit(sessionOf('a'), earlier)).toBe(false);
    for (let i = 1; i < MAX_SESSIONS; i++) store.commit(sessionOf(`${i}`), store.begin(`${i}`));
    const overtaken = store.begin('a');
    store.commit(sessionOf('a'), overtaken);
    store.commit(sessionOf('one more'), store.begin('one more'));
    expect(store.get('a')).toBeUndefined();
    expect(store.commit(sessionOf('a'), overtaken)).toBe(false);
    expect(store.get('1')).toBeDefined();
  });

  it('are told apart by what is searched, not by its order or page', () => {
    const key = (options: object, filters = {}) =>
      buildSearchSessionKey('rank_keyword', { keyword: 'a', ...options }, filters);
    expect(key({ limit: 3 }, { categoryIds: ['b', 'a'] })).toBe(
      key({ keyword: ' a ' }, { categoryIds: ['a', 'b'] }),
    );
    expect(key({ sortBy: 'createdDesc' })).not.toBe(key({}));
  });
});

describe('a cursor', () => {
  it('leads on from its page', () => {
    const snapshot = createSearchRankingSnapshot('selection', 'keyboard');
    expect(parseSearchCursor(buildNextCursor(4, 'key', snapshot, ['a']), 'key')).toEqual({
      offset: 4,
      snapshot,
      emittedKeys: ['a'],
    });
    expect(parseSearchCursor(buildNextCursor(4, 'key'), 'key')).toMatchObject({ offset: 4, emittedKeys: [] });
  });

  it.each([
    null,
    '',
    'no JSON',
    buildNextCursor(4, 'another key'),
    '{"v":3,"key":"key","offset":4}',
    '{"v":1,"key":"key","offset":-4}',
  ])('%j starts at the beginning', (cursor) => {
    expect(parseSearchCursor(cursor, 'key')).toMatchObject({ offset: 0 });
  });
});

it('the last version of each thing counts', () => {
  const records = [
    { id: 'a', sequence: 1 },
    { id: 'b', sequence: 1 },
    { id: 'a', sequence: 2 },
    { id: 'b', sequence: null },
  ];
  expect(deduplicateEvents(records, 'id')).toEqual([records[2], records[1]]);
});
