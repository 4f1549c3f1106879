/*
 * Plays the server's side of a synchronisation against a small library and compares the rows,
 * their `_status` and their `_changed` afterwards. Pulls go through `applyRemoteChanges`, and
 * pushes collect the local changes first and confirm them later, so that a test can change rows in
 * between. Both run within `database.write`. Most tests share the `library` variable, which is
 * opened anew before each of them and closed after it. The last one builds its own storage,
 * because it needs migrations.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  addColumns,
  applyRemoteChanges,
  type ChangeSet,
  collectLocalChanges,
  createTable,
  Database,
  getLastPulledAt,
  getPullSchema,
  markChangesAsSynced,
  number,
  type RefusedRecord,
  Storage,
  setLastPulledAt,
  setLastPulledSchemaVersion,
  text,
} from './index.ts';
import { addBooks, type Library, openLibrary, Shelf, schema } from './testing/library.ts';

let library: Library;
beforeEach(() => {
  library = openLibrary();
});
afterEach(() => library.storage.close());

/**
 * Spread under the changes of a test, so that it names only the lists it is about.
 */
const nothing = { created: [], updated: [], deleted: [] };

function pull(
  changes: Partial<Parameters<typeof applyRemoteChanges>[1][string]>,
  options?: Parameters<typeof applyRemoteChanges>[2],
): Promise<readonly RefusedRecord[]> {
  const { database } = library;
  return database.write(() => applyRemoteChanges(database, { books: { ...nothing, ...changes } }, options));
}

function push(changes: ChangeSet, rejected?: Record<string, string[]>): Promise<void> {
  const { database } = library;
  return database.write(() => markChangesAsSynced(database, changes, rejected));
}

describe('changes from the server', () => {
  it('become rows, but for columns that were changed here and rows that were deleted here', async () => {
    const { books, database } = library;
    // `mine` is kept as an object, to show below that a pull also reaches records that are already
    // held.
    const [mine] = await addBooks(
      library,
      { id: 'mine', title: 'old', pages: 1, _status: 'updated', _changed: 'pages' },
      { id: 'deleted here', _status: 'deleted' },
      { id: 'deleted there', title: 'taken over', _status: 'updated', _changed: 'title' },
      { id: 'untouched' },
    );
    // Titles are unique, and 'deleted there' still holds the one that 'new' brings, so the
    // deletion has to make room before the insertion. 'mine' is sent as created although it exists
    // here, and is merged like an update. The `_status` and `_changed` that the server sends are
    // not taken over.
    await pull({
      created: [
        { id: 'new', title: 'taken over', pages: '7', colour: 'red', _status: 'deleted' },
        { id: 'mine', title: 'new', pages: 2, remark: null, constructor: 1, _status: 'synced', _changed: '' },
      ],
      updated: [
        { id: 'deleted here', title: 'new' },
        { id: 'new', pages: 8 },
      ],
      deleted: ['deleted there', 'unknown'],
    });
    // 'mine' keeps its own pages, since `_changed` names them, but takes the title. 'new' is
    // created and then updated by the same pull, so its pages end at 8.
    expect(books.query().rows()).toMatchObject([
      { id: 'mine', title: 'new', pages: 1, _status: 'updated', _changed: 'pages' },
      { id: 'untouched', title: 'untouched' },
      { id: 'new', title: 'taken over', pages: 8, remark: null, _status: 'synced', _changed: '' },
    ]);
    // A row deleted here is not revived by an update from the server: the deletion still has to be
    // pushed.
    expect(books.deletedIds()).toEqual(['deleted here']);
    expect(mine?.title).toBe('new');
    expect(Object.keys(collectLocalChanges(database).books ?? {})).toEqual(['created', 'updated', 'deleted']);
  });

  it('come without those that no row can hold', async () => {
    const { books } = library;
    await addBooks(library, { id: 'a', pages: 1 }, { id: 'b', pages: 1 });
    // 'twin' fails on the unique title, which the book 'a' already has because its title defaults
    // to its id. 'list' is unknown here, yet its value is refused all the same.
    const refused = await pull({
      created: [{ id: 'twin', title: 'a' }, { pages: 3 }, { id: 'new', pages: 4 }],
      updated: [
        { id: 'a', pages: 'many' },
        { id: 'b', pages: 2 },
        { id: 'list', pages: [1, 2] },
      ],
    });
    // The order is compared too, and it is not that of the input: 'twin' is sent first but
    // reported third.
    expect(refused).toEqual([
      { table: 'books', id: undefined, reason: 'The record has no id' },
      { table: 'books', id: 'a', reason: 'books.pages cannot hold many' },
      { table: 'books', id: 'twin', reason: 'UNIQUE constraint failed: books.title' },
      { table: 'books', id: 'list', reason: 'books.pages cannot hold [1,2]' },
    ]);
    expect(books.query().rows()).toMatchObject([
      { id: 'a', pages: 1 },
      { id: 'b', pages: 2 },
      { id: 'new', pages: 4 },
    ]);
  });

  it('come all or not at all when the file fails', async () => {
    const { books, database, storage } = library;
    const [held] = await addBooks(library, { id: 'a', pages: 1 });
    // Removes the table behind the back of the database, so that writing to it fails as a whole.
    // Such an error is no fault of a single record and must reject the pull instead of joining the
    // refused ones.
    storage.execute('drop table shelves');
    const changes = {
      books: { ...nothing, updated: [{ id: 'a', pages: 2 }] },
      shelves: { ...nothing, created: [{ id: 's' }] },
    };
    await expect(database.write(() => applyRemoteChanges(database, changes))).rejects.toThrow('shelves');
    expect(books.query().rows()).toMatchObject([{ id: 'a', pages: 1 }]);
    // The object in memory has to agree with the row: it must not show the 2 that was never
    // stored.
    expect(held?.pages).toBe(1);
  });

  // The server can only send a row created here if the push has reached it, so the row no longer
  // counts as created.
  it('prove that a row created here was pushed, though its answer never came', async () => {
    const { books } = library;
    const row = { pages: 2, remark: 'mine', _status: 'created', _changed: 'pages,remark' } as const;
    await addBooks(library, { id: 'same', _status: 'created' }, { id: 'changed', ...row });
    const updated = [
      { id: 'same', title: 'same' },
      { id: 'changed', title: 'theirs', pages: 2, remark: 'theirs' },
    ];
    await pull({ updated });
    // For 'changed', the pages are 2 on both sides and leave `_changed`. The remarks differ, so
    // the local one stays and waits as an update. The title was not changed here and is taken from
    // the server.
    expect(books.query().rows()).toMatchObject([
      { id: 'same', _status: 'synced', _changed: '' },
      { id: 'changed', title: 'theirs', remark: 'mine', _status: 'updated', _changed: 'remark' },
    ]);
    // The same records again, but in an append-only table the server's row wins entirely, and
    // nothing is left to push.
    await pull({ updated }, { appendOnlyTables: new Set(['books']) });
    expect(books.find('changed').raw).toMatchObject({ remark: 'theirs', _status: 'synced', _changed: '' });
  });
});

describe('changes for the server', () => {
  it('wait until they are pushed, and longer when they were changed or rejected meanwhile', async () => {
    const { database, books } = library;
    const [created, changed, restored] = await addBooks(
      library,
      { id: 'created', _status: 'created' },
      { id: 'changed', _status: 'updated', _changed: 'title' },
      { id: 'restored', _status: 'deleted' },
      { id: 'rejected', _status: 'updated', _changed: 'pages' },
      { id: 'deleted', _status: 'deleted' },
      { id: 'synced' },
    );
    // Also tells the compiler that the three exist, as elements taken from a list may be
    // undefined.
    if (!created || !changed || !restored) throw new Error('The books are missing');
    const changes = collectLocalChanges(database);
    // Deleted rows are sent as bare ids, the others as whole rows. The synchronised one is absent.
    expect(changes).toEqual({
      books: {
        created: [created.raw],
        updated: [changed.raw, books.findRow('rejected')],
        deleted: ['restored', 'deleted'],
      },
    });

    // These changes fall between collecting and confirming, as if the user went on working while
    // the request was under way.
    const meanwhile = [
      changed.prepareUpdate((book) => book.setColumn('pages', 9)),
      restored.prepareUpdate(({ raw }) => {
        raw._status = 'updated';
      }),
    ];
    await database.write(() => database.batch(meanwhile));
    // The server has refused this id, so its row must stay as it is and be offered again.
    await push(changes, { books: ['rejected'] });

    expect(created.raw).toMatchObject({ _status: 'synced', _changed: '' });
    // 'changed' differs from what was pushed and 'restored' is no longer deleted, so the
    // confirmation must neither settle the one nor remove the other.
    expect(collectLocalChanges(database)).toEqual({
      books: { created: [], updated: [changed.raw, restored.raw, books.findRow('rejected')], deleted: [] },
    });
    // The title stays listed although it was pushed, so the next push offers both columns.
    expect(changed.raw._changed).toBe('title,pages');
    // Only once the server has confirmed the deletion does the row itself go.
    expect(books.findRow('deleted')).toBeNull();
  });
});

describe('the first pull after a migration', () => {
  it('asks for what the migrations have added since the last one', () => {
    const migrations = [
      { toVersion: 2, actions: [addColumns('shelves', { width: number })] },
      {
        toVersion: 3,
        actions: [
          createTable('authors', { name: text }),
          addColumns('authors', { born: number }),
          addColumns('shelves', { depth: number, height: number }),
        ],
      },
    ];
    // A new file is set up at version 3 at once, so these migrations never run. They only describe
    // what was added when.
    const storage = new Storage({ file: ':memory:', schema: { ...schema, version: 3 }, migrations });
    const database = new Database(storage, [Shelf]);
    const whole = { schemaVersion: 3, migration: null };
    // No pulled version has been saved yet, so there is nothing to compare with and no migration
    // to ask for.
    expect(getPullSchema(database)).toEqual({ ...whole, shouldSaveSchemaVersion: true });
    setLastPulledAt(database, 1000);
    expect(getLastPulledAt(database)).toBe(1000);
    setLastPulledSchemaVersion(database, 2);
    // Only the step after version 2 counts, so `width` is left out. `born` is not listed either,
    // because its table is new and is asked for as a whole.
    expect(getPullSchema(database)).toEqual({
      schemaVersion: 3,
      migration: {
        from: 2,
        tables: ['authors'],
        columns: [{ table: 'shelves', columns: ['depth', 'height'] }],
      },
      shouldSaveSchemaVersion: true,
    });
    setLastPulledSchemaVersion(database, 3);
    expect(getPullSchema(database)).toEqual({ ...whole, shouldSaveSchemaVersion: false });
    storage.close();
  });
});
