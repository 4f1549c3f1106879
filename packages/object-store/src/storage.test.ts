/*
 * Opens storages on temporary database files and checks what each connection, a second one on the
 * same file or a later one can see. The tests follow a file through its life: commits, bulks and
 * snapshots first, then migrations, refusals, backups and the names of errors. What has reached
 * the disk is judged through another connection or after a reopening, because a connection also
 * sees its own uncommitted changes. Files share one folder but never a path, so no test depends on
 * what another has left behind.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it } from 'vitest';
import {
  addColumns,
  backUpFile,
  boolean,
  createTable,
  date,
  type Migration,
  number,
  quickCheck,
  readFileVersion,
  Storage,
  sql,
  sqliteErrorName,
  text,
} from './index.ts';
import { addBooks, openLibrary, schema } from './testing/library.ts';

const folder = mkdtempSync(join(tmpdir(), 'object-store-'));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Only a path is made here. The file appears when a storage opens it for writing, and the tests
 * that need a missing file count on that.
 */
let files = 0;
const newFile = () => join(folder, `${++files}.db`);

/** A file of version 1 with one book. */
async function oldFile(): Promise<string> {
  const file = newFile();
  const library = openLibrary(file);
  await addBooks(library, { id: 'a', pages: 5 });
  // Closed before the path is handed on, so that the caller's storage is the only one on the file
  // and may migrate it.
  library.storage.close();
  return file;
}

describe('a storage', () => {
  it('has its commits on the disk when they return, beside readers that never wait', () => {
    const { storage } = openLibrary(newFile());
    expect(storage.first('pragma journal_mode')).toEqual({ journal_mode: 'wal' });
    expect(storage.first('pragma synchronous')).toEqual({ synchronous: 2 });
    storage.close();
  });

  it('keeps texts by key, each file its own', () => {
    const file = newFile();
    const { storage } = openLibrary(file);
    storage.setLocal('a', '1');
    // The second write to a key takes the `on conflict` branch and replaces the value. The quote
    // would break the statement if the value were pasted into it.
    storage.setLocal('a', "2'");
    storage.setLocal('b', '3');
    storage.removeLocal('b');
    storage.close();
    const again = openLibrary(file).storage;
    expect([again.getLocal('a'), again.getLocal('b')]).toEqual(["2'", null]);
    again.close();
  });

  it('reads plain rows by raw SQL with its values bound', async () => {
    const library = openLibrary();
    await addBooks(library, { id: "' or 1", is_lent: true }, { id: 'b' });
    const { storage } = library;
    const select = 'select id, is_lent, remark from books where id = ? or is_lent = ?';
    // `true` is bound as 1 and comes back as 1, since raw rows know no booleans. The id with the
    // quote matches as a plain text.
    expect(storage.all(select, ["' or 1", true])).toEqual([{ id: "' or 1", is_lent: 1, remark: null }]);
    // In SQL a comparison with null is never true, so not even a row whose column is null would
    // match.
    expect(storage.first(select, ['x', null])).toBeNull();
    expect(storage.run('update books set pages = ?', [3])).toBe(2);
    storage.close();
  });

  it('undoes a transaction that fails or tries to wait', () => {
    const { storage } = openLibrary();
    const change = () => storage.setLocal('key', 'value');
    const fail = () => {
      change();
      throw new Error('No');
    };
    expect(() => storage.transaction(fail)).toThrow('No');
    // An async function runs up to its first `await` at once, so the change is already made when
    // the promise is noticed. It has to be rolled back, not just refused.
    expect(() => storage.transaction(async () => change())).toThrow('cannot wait');
    // The inner call fails at its `begin immediate`, before its own work runs, and the outer one
    // then rolls back.
    expect(() => storage.transaction(() => storage.transaction(change))).toThrow('within a transaction');
    expect(storage.getLocal('key')).toBeNull();
    storage.transaction(change);
    expect(storage.getLocal('key')).toBe('value');
    storage.close();
  });

  it('gives the disk the steps of a bulk together, before anything else', () => {
    const file = newFile();
    const { storage } = openLibrary(file);
    // A second connection sees only what is committed, which makes it the witness for what the
    // steps have written.
    const reader = new Storage({ file, schema });
    const step = (key: string) => storage.bulkStep(() => storage.setLocal(key, 'x'));
    const onDisk = () => reader.all('select key from local_storage order by key').map(({ key }) => key);
    step('a');
    step('b');
    expect(onDisk()).toEqual([]);
    // Opening a transaction first commits the waiting bulk: 'a' and 'b' are stored by that commit,
    // and 'c' by its own.
    storage.transaction(() => storage.setLocal('c', 'x'));
    expect(onDisk()).toEqual(['a', 'b', 'c']);
    step('d');
    const fail = () => {
      throw new Error('broken');
    };
    // The failing step takes 'd' with it, because both belong to the same uncommitted bulk. The
    // next step opens a new one, so only 'e' joins the stored keys.
    expect(() => storage.bulkStep(fail)).toThrow('broken');
    step('e');
    storage.endBulk();
    expect(onDisk()).toEqual(['a', 'b', 'c', 'e']);
    reader.close();
    storage.close();
  });

  it('lets rows be changed while they are read one by one, and frees the table when the reader stops', async () => {
    const library = openLibrary();
    await addBooks(library, ...Array.from({ length: 50 }, (_, index) => ({ id: `${index}` })));
    const { storage, database, books } = library;
    let read = 0;
    for (const { id } of books.query().iterate()) {
      read++;
      const change = books.find(id).prepareUpdate((book) => book.setColumn('pages', read));
      await database.write(() => database.batch([change]));
    }
    expect(read).toBe(50);
    // Each book gets its running number as pages: 1 + 2 + … + 50 = 1275. A row that was skipped or
    // met twice would change the sum.
    expect(storage.first('select sum(pages) as pages from books')).toEqual({ pages: 1275 });

    // This also keeps the prepared `select *` with its old columns. The same text is asked again
    // below and shows the new column only because `execute` drops the kept statements.
    expect(storage.first('select * from books')).not.toHaveProperty('colour');
    // Leaving the loop early ends the generators and with them the open read, before the table is
    // altered.
    for (const _ of storage.iterate('select * from books')) break;
    storage.execute('alter table books add column colour text');
    expect(storage.first('select * from books')).toHaveProperty('colour');
    storage.close();
  });
});

describe('a read-only storage', () => {
  it('sees one state at a time of what another one writes', async () => {
    const file = newFile();
    const { storage } = openLibrary(file);
    storage.setLocal('price', '1');
    const reader = new Storage({ file, schema, isReadOnly: true });
    const version = reader.dataVersion;
    await reader.snapshot(async () => {
      // A plain `begin` fixes no state yet: SQLite takes its snapshot at the first read. Without
      // this read before the write, the reader would see '2' below.
      expect(reader.getLocal('price')).toBe('1');
      storage.setLocal('price', '2');
      await undefined;
      expect([reader.getLocal('price'), reader.dataVersion]).toEqual(['1', version]);
    });
    expect(reader.getLocal('price')).toBe('2');
    expect(reader.dataVersion).not.toBe(version);
    expect(() => reader.setLocal('price', '3')).toThrow('readonly');
    // The method is async, so the refusal arrives as a rejected promise and not as a throw.
    await expect(storage.snapshot(() => undefined)).rejects.toThrow('keep the writer waiting');
    reader.close();
    storage.close();
  });

  it('leaves a file alone that has yet to be made or migrated', async () => {
    // A read-only connection does not create a missing file, so opening it fails.
    expect(() => new Storage({ file: newFile(), schema, isReadOnly: true })).toThrow('unable to open');
    const file = await oldFile();
    const next = { ...schema, version: schema.version + 1 };
    expect(() => new Storage({ file, schema: next, isReadOnly: true })).toThrow('not yet');
    expect(readFileVersion(file)).toBe(schema.version);
  });
});

describe('a migration', () => {
  // Listed with the later version first on purpose: version 3 multiplies by a column that version
  // 2 adds and fills, so running them as listed would fail.
  const migrations: Migration[] = [
    { toVersion: 3, actions: [sql('update books set pages = pages * weight')] },
    {
      toVersion: 2,
      actions: [
        createTable('authors', { name: text.indexed }),
        addColumns('books', { weight: number, isbn: text, is_new: boolean, sold_at: date.optional }),
        sql('update books set weight = 2'),
      ],
    },
  ];

  it('brings an old file up to date in the order of the versions', async () => {
    const file = await oldFile();
    const storage = new Storage({ file, schema: { ...schema, version: 3 }, migrations });
    expect(storage.migratedFrom).toBe(1);
    // Pages are 5 * 2 = 10. The required columns that no statement fills get the empty value of
    // their kind, while the optional date stays null.
    expect(storage.first('select pages, weight, isbn, is_new, sold_at from books')).toEqual({
      pages: 10,
      weight: 2,
      isbn: '',
      is_new: 0,
      sold_at: null,
    });
    expect(storage.all('select * from authors')).toEqual([]);
    storage.close();
    expect(readFileVersion(file)).toBe(3);

    // The version now equals the schema's, so nothing runs. A second run would make the pages 20.
    const again = new Storage({ file, schema: { ...schema, version: 3 }, migrations });
    expect(again.migratedFrom).toBeNull();
    again.close();
  });

  it('that fails leaves the old file usable', async () => {
    const file = await oldFile();
    // Versions 2 and 3 succeed before this one fails. As all of them share one transaction, their
    // columns and tables must vanish too.
    const failing = [...migrations, { toVersion: 4, actions: [sql('update missing set a = 1')] }];
    const open = () => new Storage({ file, schema: { ...schema, version: 4 }, migrations: failing });
    expect(open).toThrow('no such table: missing');

    const library = openLibrary(file);
    expect(library.books.query().rows()).toMatchObject([{ id: 'a', pages: 5 }]);
    expect(library.storage.first('select * from books')).not.toHaveProperty('weight');
    await addBooks(library, { id: 'b' });
    library.storage.close();
  });

  // The numbers are the wanted and the found version. The only migration leads to 5 and so starts
  // from 4: a file of version 1 is too old for it, and one of version 2 is too new for a program
  // that wants 1.
  it.each([
    ['newer than the program', 1, 2],
    ['older than the first migration', 5, 1],
  ])('is refused for a file that is %s', (_, wanted, found) => {
    const file = newFile();
    // A new file has version 0 and is set up directly at the version found, without any migration.
    new Storage({ file, schema: { ...schema, version: found } }).close();
    const later = [{ toVersion: 5, actions: [] }];
    expect(() => new Storage({ file, schema: { ...schema, version: wanted }, migrations: later })).toThrow(
      `No migration leads from version ${found} of the database to ${wanted}`,
    );
    expect(readFileVersion(file)).toBe(found);
  });
});

describe('a database file', () => {
  it('can be backed up while it is in use', async () => {
    const [file, copy] = [newFile(), newFile()];
    const library = openLibrary(file);
    await addBooks(library, { id: 'a' });
    await backUpFile(file, copy);
    await addBooks(library, { id: 'b' });
    library.storage.close();
    expect([quickCheck(copy), readFileVersion(copy)]).toEqual(['ok', 1]);
    const backup = openLibrary(copy);
    // The copy holds the state at the time of the backup, so 'b', added afterwards, is not in it.
    expect(backup.books.query().rows()).toMatchObject([{ id: 'a' }]);
    backup.storage.close();
  });

  it('names the cause of a failure', () => {
    // Answers undefined when nothing is thrown. A null therefore proves that the work did fail,
    // with an error that has no SQLite name.
    const errorOf = (work: () => unknown) => {
      try {
        work();
      } catch (error) {
        return sqliteErrorName(error);
      }
    };
    // This source file serves as one that exists but is no database.
    expect(errorOf(() => readFileVersion(import.meta.filename))).toBe('SQLITE_NOTADB');
    expect(errorOf(() => readFileVersion(newFile()))).toBeNull();
    expect(errorOf(() => JSON.parse('?'))).toBeNull();
  });
});
