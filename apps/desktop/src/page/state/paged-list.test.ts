import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { noteOpening, type Page, PagedList, type PagePlace } from './paged-list.ts';

interface Row {
  readonly id: number;
  readonly text: string;
}

interface Query {
  readonly keyword: string;
}

const rows = (count: number, text = ''): readonly Row[] =>
  Array.from({ length: count }, (_, id) => ({ id, text }));

/** A list of what the test puts into it, fifty at a time, and every place that was asked for. */
function open(byCursor = false, firstItems?: number, keepsPlaces = false) {
  const source = { rows: rows(0), isDown: false, delayMs: 0 };
  const places: PagePlace[] = [];
  const list = new PagedList<Row, Query>({
    query: { keyword: '' },
    keyOf: ({ id }) => String(id),
    failure: '读取失败',
    ...(firstItems && { firstItems }),
    ...(keepsPlaces && {
      readMoved: async (moved) => source.rows.filter((row) => moved.some(({ id }) => id === row.id)),
    }),
    find: async (id) => ({ items: source.rows.filter((row) => String(row.id) === id) }),
    async read({ keyword }, place): Promise<Page<Row>> {
      places.push(place);
      if (source.delayMs) await new Promise((resolve) => setTimeout(resolve, source.delayMs));
      if (source.isDown) throw new Error('数据库忙');
      const found = source.rows.filter(({ text }) => text.includes(keyword));
      const start = byCursor ? Number(place.cursor ?? 0) : place.offset;
      const end = start + (byCursor ? 50 : (place.limit ?? 50));
      const items = found.slice(start, end);
      if (byCursor) return { items, nextCursor: end < found.length ? String(end) : null };
      return { items, hasMore: end < found.length, nextOffset: end };
    },
  });
  return { list, source, places, state: () => list.store.get() };
}

describe.each([false, true])('a list that goes on after a cursor: %s', (byCursor) => {
  it('is read page by page, and stays as long as it was when it is read again', async () => {
    const { list, source, state } = open(byCursor);
    source.rows = rows(620);
    await list.refresh();
    for (let page = 1; page < 6; page++) await list.loadMore();
    expect(state().items).toEqual(source.rows.slice(0, 300));
    source.rows = rows(620, '新');
    await list.refresh();
    expect(state().items).toEqual(source.rows.slice(0, 300));
    await list.loadMore();
    expect(state().items).toHaveLength(350);
    source.rows = rows(1);
    await list.refresh();
    expect(state()).toMatchObject({ items: source.rows, hasMore: false });
  });
});

it('reads a long list once, however often it is read again meanwhile', async () => {
  const { list, source, places, state } = open();
  source.rows = rows(1000);
  await list.refresh();
  while (state().hasMore) await list.loadMore();
  places.length = 0;
  await Promise.all(Array.from({ length: 4 }, () => list.refresh()));
  expect(state().items).toHaveLength(1000);
  // Each reading has asked for its first page before the next one replaced it.
  expect(places.map(({ offset }) => offset)).toEqual([0, 0, 0, 0, 200, 400, 600, 800]);
});

it('shows no item twice when others were written before it', async () => {
  const { list, source, state } = open();
  source.rows = rows(60);
  await list.refresh();
  source.rows = [{ id: 99, text: '' }, ...source.rows];
  await list.loadMore();
  expect(state().items.map(({ id }) => id)).toEqual(rows(60).map(({ id }) => id));
});

it('follows the item in hand while it shows others', async () => {
  const { list, source, state } = open();
  source.rows = [
    { id: 1, text: '围巾' },
    { id: 2, text: '' },
  ];
  await list.refresh();
  list.choose(state().items[1]);
  list.narrow({ keyword: '围巾' });
  const [scarf] = source.rows;
  source.rows = [scarf as Row, { id: 2, text: '已作废' }];
  await list.refresh();
  expect(state()).toMatchObject({ items: [scarf], chosen: { id: 2, text: '已作废' } });
});

it('leaves items in their places until it is opened again, and shows each of them once', async () => {
  const { list, source, state } = open(false, undefined, true);
  const ids = () => state().items.map(({ id }) => id);
  const all = rows(200).map(({ id }) => id);
  source.rows = rows(200);
  await list.refresh();
  // The largest debts are paid, and one of them was another's by mistake, whose record is gone.
  const paid = [0, 1, 2].map((id) => ({ id, text: '已付清' }));
  source.rows = [...rows(200).slice(4), ...paid];
  for (const _ of paid) await list.refresh();
  expect(ids()).toEqual(all.slice(0, 54).filter((id) => id !== 3));
  expect(state().items.slice(0, 3)).toEqual(paid);
  await list.loadMore();
  expect(ids()).toEqual(all.slice(0, 104).filter((id) => id !== 3));
  noteOpening();
  // News arrive before it is read.
  await Promise.all([list.refresh(), list.refresh()]);
  expect(ids()).toEqual(all.slice(4, 104));
});

it('keeps what it shows when it fails, and tells why until the next question', async () => {
  const { list, source, state } = open();
  source.rows = rows(2);
  await list.refresh();
  source.isDown = true;
  await expect(list.refresh()).rejects.toThrow('数据库忙');
  expect(state()).toMatchObject({ error: '', isBusy: false });
  await list.retry();
  expect(state()).toMatchObject({ error: '数据库忙', items: source.rows });
  list.type({ keyword: '新' });
  expect(state().error).toBe('');
  list.close();
});

describe('while somebody types', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('asks once, and shows what is found from its top', async () => {
    const { list, source, places, state } = open();
    source.rows = [...rows(3), { id: 7, text: '围巾' }];
    await list.refresh();
    for (const keyword of ['围', '围巾']) {
      list.type({ keyword });
      await vi.advanceTimersByTimeAsync(100);
    }
    expect(list.isSettled).toBe(false);
    expect(state().selection).toBe(0);
    await vi.advanceTimersByTimeAsync(100);
    expect(places).toHaveLength(2);
    expect(state()).toMatchObject({ items: [{ id: 7 }], selection: 1 });
    expect(list.isSettled).toBe(true);
  });

  it.each([
    ['the first that is found', undefined],
    ['nothing when something was chosen since', '帽子'],
  ])('a key that is pressed before the answer chooses %s', async (_, since) => {
    const { list, source, state } = open();
    source.rows = [...rows(3), { id: 7, text: '围巾' }, { id: 8, text: '帽子' }, { id: 9, text: '旧围巾' }];
    await list.refresh();
    list.choose(source.rows.at(-1));
    source.rows = source.rows.map((row) => ({ ...row }));
    list.type({ keyword: '围巾' });
    list.whenShown(() => list.choose(state().items[0]));
    if (since) list.choose(source.rows.at(-2));
    await vi.advanceTimersByTimeAsync(200);
    expect(state().chosen?.text).toBe(since ?? '围巾');
  });

  it('follows each key with what is in sight, one question at a time, and reads the others after it', async () => {
    const { list, source, places, state } = open(false, 3);
    source.rows = rows(60, '围巾');
    await list.refresh();
    for (const keyword of ['围', '围巾', '围']) list.type({ keyword });
    expect(await list.settle()).toBe(true);
    expect(places).toEqual(Array.from({ length: 3 }, () => ({ offset: 0, limit: 3 })));
    expect(state()).toMatchObject({ items: source.rows.slice(0, 3), selection: 2 });
    expect(list.isSettled).toBe(true);
    await vi.advanceTimersByTimeAsync(200);
    expect(state().items).toHaveLength(53);
  });

  it('answers Enter while half of the name is still looked for, also when news arrive before it', async () => {
    const { list, source, state } = open();
    Object.assign(source, { rows: rows(1, '围巾'), delayMs: 100 });
    list.type({ keyword: '围' });
    await vi.advanceTimersByTimeAsync(200);
    const news = list.refresh();
    list.type({ keyword: '围巾' });
    const entered = list.apply();
    await vi.advanceTimersByTimeAsync(300);
    expect(await entered).toBe(true);
    await news;
    expect(state().items).toEqual(source.rows);
  });
});

it('answers who asks, also when news arrive at that moment', async () => {
  const { list, source, state } = open();
  source.rows = rows(1);
  const answer = list.apply();
  const news = list.refresh();
  expect(await answer).toBe(true);
  await news;
  expect(state().items).toEqual(source.rows);
});
