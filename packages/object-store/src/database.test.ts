/*
 * Exercises the turns, drafts, batches, stepped batches and resets of the database through a small
 * library of books. A test usually adds rows through a write, prepares changes on models, hands
 * them to a batch inside another write, and then compares the models with the plain rows. Much
 * depends on the async context in which a promise is made: work started inside a turn belongs to
 * it, so rivals of a write or draft are set up outside it. The tests share one variable, which is
 * filled anew before each of them.
 */
import { setImmediate, setTimeout } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { openStorages, RowNotFoundError, sqliteErrorName } from './index.ts';
import { addBooks, Book, type Library, openLibrary } from './testing/library.ts';

let library: Library;
beforeEach(() => {
  library = openLibrary();
});
// The test of a closed database has closed the storage by then, so closing has to bear repetition.
afterEach(() => library.storage.close());

const setPages = (pages: number) => (book: Book) => {
  book.pages = pages;
};

describe('write', () => {
  it('runs one after the other, whatever became of those before', async () => {
    const { database } = library;
    const steps: string[] = [];
    // The delays shrink from turn to turn, so turns that overlapped would end out of order and
    // break up the letter pairs expected below.
    const step = (name: string, ms: number) => async () => {
      steps.push(`${name} starts`);
      await setTimeout(ms);
      steps.push(`${name} ends`);
      if (name === 'b') throw new Error('b failed');
      return name;
    };
    // All four are queued before the first one runs. The failure of b reaches its own caller,
    // while the queue waits just for its end, so c and d still run.
    const results = await Promise.allSettled([
      database.write(step('a', 10)),
      database.write(step('b', 5)),
      database.read(step('c', 2)),
      database.write(step('d', 0)),
    ]);
    expect(steps.map((it) => it[0]).join('')).toBe('aabbccdd');
    expect(results.map((it) => (it.status === 'fulfilled' ? it.value : it.reason.message))).toEqual([
      'a',
      'b failed',
      'c',
      'd',
    ]);
  });

  it('refuses a write inside, which could never start, and lets a read join', async () => {
    const { database, books } = library;
    const count = await database.write(async () => {
      // The outer turn awaits this call, so a queued inner write would wait for a turn that can't
      // end. The read below avoids the same deadlock by running its work at once within the outer
      // turn.
      await expect(database.write(() => 0, 'inner')).rejects.toThrow('inner cannot be queued inside outer');
      return database.read(() => books.query().count());
    }, 'outer');
    expect(count).toBe(0);
  });

  it('is the only place for changes, and only while it lasts', async () => {
    const { database, books } = library;
    const book = books.prepareCreate(setPages(1));
    expect(() => database.batch([book])).toThrow('only be changed inside write()');
    await expect(database.read(() => database.batch([book]))).rejects.toThrow(
      'only be changed inside write()',
    );

    let late: Promise<void> = Promise.resolve();
    await database.write(() => {
      // The timer's callback inherits the async context of the write, but by then the turn is
      // marked as over and no longer counts as the current one.
      late = setTimeout(1).then(() => database.batch([book]));
      // Handles the rejection early, so that it is not reported as unhandled if it comes before
      // the expectation below is attached.
      late.catch(() => undefined);
    });
    await expect(late).rejects.toThrow('only be changed inside write()');
    expect(books.query().count()).toBe(0);
  });
});

describe('a draft', () => {
  it('keeps its new rows to itself while others write, and hands them to a write', async () => {
    const { database, books } = library;
    const begun = Promise.withResolvers<void>();
    // Chained outside the draft on purpose: begun inside it, the write would carry the draft's
    // turn and be refused. Since the draft awaits this write, the test would hang if drafts kept
    // writes waiting.
    const others = begun.promise.then(() => addBooks(library, { id: 'other' }));
    const { result: book } = await database.draft(async () => {
      const drafted = books.prepareCreate(setPages(1));
      begun.resolve();
      await others;
      expect([...database.uncommitted]).toEqual([drafted]);
      return drafted;
    });
    // Outside the draft this is the database's own set, which a new row from a draft doesn't
    // enter. The row waits with whoever holds it until a batch takes it.
    expect(database.uncommitted.size).toBe(0);
    await database.write(() => database.batch([book]));
    expect(books.query().count()).toBe(2);
  });

  it('tells whether what it has read still holds', async () => {
    const { database } = library;
    // The first draft counts the changes of all tables, the second leaves out those of the books.
    // The write below thus raises the sum of the first and makes it outdated, while the sum of the
    // second stays the same.
    const [draft, careless] = [await database.draft(() => 0), await database.draft(() => 0, [Book])];
    expect([draft.isCurrent(), careless.isCurrent()]).toEqual([true, true]);
    await addBooks(library, { id: 'news' });
    expect([draft.isCurrent(), careless.isCurrent()]).toEqual([false, true]);
  });

  it('changes copies of the rows that it has read, and none of a table whose changes pass it by', async () => {
    const { database, books } = library;
    const [book] = await addBooks(library, { id: 'old', pages: 1 });
    const { result: copy } = await database.draft(() => books.find('old').prepareUpdate(setPages(2)));
    expect([copy.pages, book?.pages, database.uncommitted.size]).toEqual([2, 1, 0]);
    await database.write(() => database.batch([copy]));
    // Storing the copy brings the new value into the model that was already known, and that model,
    // not the copy, remains the one that the collection finds.
    expect([book?.pages, books.find('old')]).toEqual([2, book]);

    const refusal = 'books/old was not read by the draft that changes it';
    // This model was found outside the draft, so it isn't one of the draft's copies. In the next
    // case the row is looked up inside, but its table is declared as never read and has no copies
    // at all.
    const ofOthers = database.draft(() => book?.prepareUpdate(setPages(3)));
    await expect(ofOthers).rejects.toThrow(refusal);
    const unwatched = database.draft(() => books.find('old').prepareUpdate(setPages(3)), [Book]);
    await expect(unwatched).rejects.toThrow(refusal);
    expect(book?.preparedState).toBeNull();
  });
});

describe('batch', () => {
  it('stores everything or nothing, and after a failure the same models can be stored again', async () => {
    const { database, books } = library;
    const [kept, doomed] = await addBooks(library, { id: 'kept', pages: 1 }, { id: 'doomed' });
    if (!kept || !doomed) throw new Error('The books are missing');
    const models = [
      books.prepareCreateFromRaw({ id: 'new', title: 'new' }),
      kept.prepareUpdate(setPages(2)),
      doomed.prepareDestroyPermanently(),
    ];
    // Has the same title as the first new book, so its insert breaks a constraint after the three
    // other changes have gone through, and the transaction has to undo them.
    const twin = books.prepareCreateFromRaw({ id: 'twin', title: 'new' });

    const failure = await database.write(() => database.batch([...models, twin])).catch((error) => error);
    expect(sqliteErrorName(failure)).toBe('SQLITE_CONSTRAINT');
    expect(books.query().rows()).toMatchObject([{ id: 'kept', pages: 1 }, { id: 'doomed' }]);
    // Models are settled after the transaction has succeeded. A failure skips that step, so they
    // keep their prepared changes, and kept shows 2 pages while its row still has 1.
    expect(models.map((it) => it.preparedState)).toEqual(['create', 'update', 'delete']);
    expect(kept.pages).toBe(2);

    expect(twin.revert()).toBe(false);
    await database.write(() => database.batch(models));
    expect(books.query().rows()).toMatchObject([
      { id: 'kept', pages: 2 },
      { id: 'new', _status: 'created' },
    ]);
    expect(database.uncommitted.size).toBe(0);
  });

  it('refuses to change a row that is gone, with all that goes with it', async () => {
    const { database, books, storage } = library;
    const [book] = await addBooks(library, { id: 'gone' });
    // Deletes the rows behind the models' backs, so the prepared update finds nothing to change.
    storage.run('delete from books');
    const update = book?.prepareUpdate(setPages(2));
    const other = books.prepareCreate(setPages(1));
    // The new book goes first, so that it is already inserted when the update fails. The count of
    // 0 shows that it was rolled back.
    await expect(database.write(() => database.batch(update ? [other, update] : []))).rejects.toThrow(
      new RowNotFoundError('books', 'gone'),
    );
    expect(books.query().count()).toBe(0);
  });

  it('may put a row in the place of one that it destroys', async () => {
    const { database, books } = library;
    const [old] = await addBooks(library, { id: 'head', pages: 1 });
    const next = books.prepareCreateFromRaw({
      id: 'head',
      title: 'head',
      pages: 2,
      _status: 'synced',
      other: 1,
    });
    // The order matters: changes are stored as listed, and the old row must be gone before another
    // with the same id goes in.
    await database.write(() => database.batch(old ? [old.prepareDestroyPermanently(), next] : []));
    expect(books.find('head')).toBe(next);
    expect(books.query().rows()).toMatchObject([{ id: 'head', pages: 2, _status: 'synced' }]);
  });
});

describe('a batch in steps', () => {
  const prepare = ({ books }: Library) =>
    Array.from({ length: 600 }, (_, index) => books.prepareCreateFromRaw({ title: `${index}` }));

  /** Stores the books and one more, while another reader or writer takes its turn in between. */
  async function store({ database, books }: Library, models: readonly Book[], other: () => unknown) {
    // Started before the write and outside its turn, so that the other work arrives between two
    // steps and may queue a write of its own.
    const others = setImmediate().then(other);
    const stored = await database.write(() =>
      database.batchInSteps(models, () => {
        const last = books.prepareCreateFromRaw({ title: 'last' });
        // The batch names all 601 models, though 600 are already stored in the open transaction.
        // It inserts just the last one, but settles them all.
        database.batch([...models, last]);
        return last;
      }),
    );
    await others;
    return stored;
  }

  it.each<[string, (library: Library) => unknown]>([
    ['reads', ({ books }) => expect(books.query().count()).toBe(2)],
    ['keeps a text', ({ storage }) => storage.setLocal('key', 'value')],
    ['waits for his turn', (library) => addBooks(library, { id: 'other' })],
  ])('is undone for whoever %s meanwhile, and can be stored again', async (_, use) => {
    await addBooks(library, { id: 'a' }, { id: 'b' });
    expect(library.books.query().count()).toBe(2);
    const models = prepare(library);
    expect(await store(library, models, () => use(library))).toBeNull();
    const rest = library.books.query().count();
    // The two books remain, and in the third case also the one that was waiting, so this is 2 or
    // 3. The repeated run then adds 600 and the last one, 601 in all.
    expect(rest).toBeLessThan(4);
    expect(await store(library, models, () => undefined)).toMatchObject({ title: 'last' });
    expect(library.books.query().count()).toBe(rest + 601);
    expect(library.books.find(models[0]?.id ?? '')).toBe(models[0]);
  });

  it('is not seen by whoever goes on to read row by row', async () => {
    await addBooks(library, { id: 'a' }, { id: 'b' });
    const rows = library.books.query().iterate();
    rows.next();
    expect(await store(library, prepare(library), () => rows.next())).toBeNull();
    // The two calls of next have taken both books, so anything left over would be a row from the
    // steps that were undone.
    expect([...rows]).toEqual([]);
  });

  it('stores nothing if a step or the end fails, or the end has no batch', async () => {
    const { database, books } = library;
    const models = prepare(library);
    const batch = (all: readonly Book[], finish: () => unknown) =>
      database.write(() => database.batchInSteps(all, finish));
    const fail = () => {
      throw new Error('No');
    };
    // Shares its title with the first of the models. It fails once as the 601st row of the steps
    // and once in the closing batch, where it is the one model not yet stored.
    const twin = books.prepareCreateFromRaw({ title: '0' });
    await expect(batch([...models, twin], () => 0)).rejects.toThrow('UNIQUE');
    await expect(batch(models, fail)).rejects.toThrow('No');
    await expect(batch(models, () => database.batch([...models, twin]))).rejects.toThrow('UNIQUE');
    // The answer of the end is passed on although it stored no batch, but the rows of the steps
    // are dropped. The count of 1 below is the book added afterwards.
    expect(await batch(models, () => 'nothing')).toBe('nothing');
    await addBooks(library, { id: 'a' });
    expect(books.query().count()).toBe(1);
  });
});

describe('a model', () => {
  it('is the only one of its row, shows a prepared change at once and rows only a stored one', async () => {
    const { database, books } = library;
    const [book] = await addBooks(library, { id: 'one', pages: 1 });
    await database.write(() => {
      const prepared = books.find('one').prepareUpdate(setPages(2));
      expect(prepared).toBe(book);
      expect(books.query().first()?.pages).toBe(2);
      expect(books.query().firstRow()?.pages).toBe(1);
      expect(() => prepared.prepareDestroyPermanently()).toThrow('books/one already has a prepared update');
      database.batch([prepared]);
      expect(books.query().firstRow()?.pages).toBe(2);
    });
  });

  it('is not kept in memory by the write that it came from', async () => {
    setFlagsFromString('--expose-gc');
    // The flag affects contexts made after it is set, so the function is fetched from a new one.
    const collectGarbage: () => void = runInNewContext('gc');
    const rows = Array.from({ length: 1000 }, (_, index) => ({ id: `${index}` }));
    // The books are turned into weak references inside the chain, so that no variable of the test
    // holds on to them.
    const added = await addBooks(library, ...rows).then((all) => all.map((book) => new WeakRef(book)));
    // A weak reference keeps its target alive until the current job ends, so the collection has to
    // wait for a later one.
    await setImmediate();
    collectGarbage();
    expect(added.filter((book) => book.deref()).length).toBeLessThan(100);
  });
});

describe('reset', () => {
  it('leaves an empty database and tells work that spans it', async () => {
    const { database, books, storage } = library;
    const [book] = await addBooks(library, { id: 'old' });
    storage.setLocal('key', 'value');
    const resetCount = database.resetCount;
    database.assertNotResetSince(resetCount);
    // Prepared outside any draft, so it joins the database's uncommitted models, whose changes the
    // reset clears along with the rows.
    book?.prepareUpdate(setPages(1));
    await database.write(() => database.reset());
    expect([books.query().count(), storage.getLocal('key'), book?.preparedState]).toEqual([0, null, null]);
    expect(() => database.assertNotResetSince(resetCount)).toThrow('reset in the meantime');
    await addBooks(library, { id: 'old' });
  });
});

describe('a closed database', () => {
  it('refuses every read and write', async () => {
    const { database, books, storage } = library;
    const [book] = await addBooks(library, { id: 'a' });
    const rows = books.query().iterate();
    rows.next();
    expect(openStorages()).toContain(storage);
    storage.close();
    storage.close();
    expect(openStorages()).not.toContain(storage);
    const closed = 'database is not open';
    expect(() => books.find('a')).toThrow(closed);
    expect(() => storage.getLocal('key')).toThrow(closed);
    expect(() => rows.next()).toThrow();
    // Preparing a change still works on the model in memory. It is the batch that needs the
    // connection and fails.
    const update = book?.prepareUpdate(setPages(1));
    await expect(database.write(() => database.batch(update ? [update] : []))).rejects.toThrow(closed);
  });
});
