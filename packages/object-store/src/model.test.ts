import { afterAll, describe, expect, it } from 'vitest';
import { Database, model, number, ReadonlyFieldError, type RowOf, Storage, text, textOf } from './index.ts';
import { addBooks, type Book, openLibrary, Shelf } from './testing/library.ts';

const library = openLibrary();
const { database, books } = library;
afterAll(() => library.storage.close());

async function store(build: (book: Book) => void): Promise<RowOf<Book>> {
  const book = books.prepareCreate(build);
  await database.write(() => database.batch([book]));
  const row = books.findRow(book.id);
  if (!row) throw new Error('The book was not stored');
  return row;
}

describe('the properties of a model', () => {
  it('stand for the columns, each with its own type', async () => {
    const before = Date.now();
    const row = await store((book) => {
      book.title = '  Gödel \0 Escher 𠮷  ';
      book.price = 19.99;
      book.isLent = true;
      book.returnedAt = new Date(86_400_000);
    });
    expect(row).toEqual({
      id: expect.stringMatching(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/),
      _status: 'created',
      _changed: '',
      shelf_id: '',
      title: 'Gödel \0 Escher 𠮷',
      subtitle: null,
      remark: null,
      pages: 0,
      price: 19.99,
      is_lent: true,
      added_at: expect.any(Number),
      returned_at: 86_400_000,
      revision: 0,
    });
    const book = books.find(row.id);
    expect(book.addedAt.getTime()).toBeGreaterThanOrEqual(before);
    expect(book.returnedAt).toEqual(new Date(86_400_000));
    expect(book.serverRevision).toBe(0);
  });

  it('follow the id of another row', async () => {
    const shelf = database.collection(Shelf).prepareCreate((it) => {
      it.name = 'Top';
    });
    await database.write(() => database.batch([shelf]));
    const row = await store((book) => {
      book.title = 'On the shelf';
      book.shelfId = shelf.id;
    });
    expect(books.find(row.id).shelf).toBe(shelf);
  });

  it.each<[string, object, string]>([
    ['no number', { pages: Number.NaN }, 'books.pages cannot hold NaN'],
    ['no date', { returnedAt: new Date('?') }, 'books.returned_at cannot hold'],
    ['a value of another type', { title: { a: 1 } }, 'books.title cannot hold {"a":1}'],
    ['a read-only field', { serverRevision: 2 }, 'books.revision is marked read-only'],
  ])('refuse %s and leave the row as it was', async (_, values, message) => {
    const [book] = await addBooks(library, { id: message });
    const row = book?.raw;
    expect(() =>
      book?.prepareUpdate((it) => {
        it.pages = 7;
        Object.assign(it, values);
      }),
    ).toThrow(message);
    expect(book).toMatchObject({ raw: row, pages: 0, preparedState: null });
    expect(database.uncommitted.size).toBe(0);
  });

  it('are assigned only while a change is prepared', async () => {
    const [book] = await addBooks(library, { id: 'idle' });
    expect(() => {
      if (book) book.pages = 1;
    }).toThrow('books.pages is set outside prepareCreate and prepareUpdate');
    expect(() =>
      book?.prepareUpdate((it) => {
        // @ts-expect-error: the property is read-only
        it.serverRevision = 3;
      }),
    ).toThrow(ReadonlyFieldError);
    expect(() => book?.prepareUpdate((it) => it.setColumn('titel' as 'title', ''))).toThrow(
      'books has no column titel',
    );
  });
});

describe('a row', () => {
  it('remembers which columns wait to be pushed', async () => {
    const [book] = await addBooks(library, { id: 'tracked', title: 'Tracked', pages: 3 });
    if (!book) throw new Error('The book is missing');
    const update = (change: (it: Book) => void) =>
      database.write(() => database.batch([book.prepareUpdate(change)]));

    await update((it) => {
      it.pages = 3;
      it.raw.revision = 5;
    });
    expect(books.findRow('tracked')).toMatchObject({ revision: 5, _status: 'synced', _changed: '' });

    await update((it) => {
      it.subtitle = 'new';
      it.title = 'New';
      it.subtitle = 'newer';
    });
    expect(books.findRow('tracked')).toMatchObject({ _status: 'updated', _changed: 'subtitle,title' });

    const { id } = await store((it) => it.setColumn('title', 'Not pushed yet'));
    await database.write(() =>
      database.batch([books.find(id).prepareUpdate((it) => it.setColumn('pages', 1))]),
    );
    expect(books.findRow(id)).toMatchObject({ _status: 'created' });

    await database.write(() => database.batch([book.prepareMarkAsDeleted()]));
    expect(books.findOptional('tracked')).toBeNull();
    expect(books.deletedIds()).toEqual(['tracked']);
  });

  it('keeps its values for those who read it before a change', async () => {
    const [book] = await addBooks(library, { id: 'shared', pages: 1 });
    const row = book?.raw;
    book?.prepareUpdate((it) => {
      it.pages = 2;
    });
    expect([row?.pages, book?.pages]).toEqual([1, 2]);
    expect(book?.revert()).toBe(true);
    expect(book).toMatchObject({ pages: 1, preparedState: null });
  });
});

describe('a table', () => {
  it('may have any name and any columns but those that are taken', async () => {
    class Odd extends model('order"; drop table x', {
      group: textOf<'a' | 'b'>().indexed,
      'a "b"': number.named('quoted'),
    }) {}
    const storage = new Storage({ file: ':memory:', schema: { version: 1, tables: [Odd.table] } });
    const database = new Database(storage, [Odd]);
    const odd = database.collection(Odd).prepareCreate((it) => {
      it.group = 'a';
      it.quoted = 1;
    });
    await database.write(() => database.batch([odd]));
    await database.write(() => database.batch([odd.prepareUpdate((it) => it.setColumn('a "b"', 2))]));
    expect(database.collection(Odd).query().rows()).toMatchObject([{ group: 'a', 'a "b"': 2 }]);
    storage.close();

    for (const name of ['id', '_status', 'raw', 'prepared_state', 'revert']) {
      expect(() => model('t', { [name]: text })).toThrow(`t.${name} has a name that is taken`);
    }
    expect(() => model('t', { a_b: text, aB: text })).toThrow('t.aB has a name that is taken');
  });
});
