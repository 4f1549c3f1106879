/*
 * Sets up a small library of shelves and books on the object store, in memory unless a file is
 * named. The two model classes supply the tables of the schema, and opening joins a storage for
 * that schema with a database that knows both classes. Rows can then be added in one write.
 */
import {
  boolean,
  type Collection,
  creationTime,
  Database,
  date,
  model,
  number,
  type Schema,
  Storage,
  text,
} from '../index.ts';

export class Shelf extends model('shelves', { name: text.trimmed }) {}

export class Book extends model('books', {
  shelf_id: text.indexed,
  title: text.trimmed,
  subtitle: text.optional,
  remark: text.optional,
  pages: number,
  price: number.optional,
  is_lent: boolean,
  added_at: creationTime,
  returned_at: date.optional,
  revision: number.readonly.named('serverRevision'),
}) {
  get shelf(): Shelf | null {
    return this.related(Shelf, this.shelfId);
  }
}

export const schema: Schema = {
  version: 1,
  tables: [Shelf.table, Book.table],
  // Only the setup script gets the unique index, so two books can't share a title.
  extraSql: (sql, kind) => (kind === 'setup' ? `${sql}create unique index one_title on books (title);` : sql),
};

export interface Library {
  readonly database: Database;
  readonly storage: Storage;
  readonly books: Collection<Book>;
}

export function openLibrary(file = ':memory:'): Library {
  const storage = new Storage({ file, schema });
  const database = new Database(storage, [Shelf, Book]);
  return { database, storage, books: database.collection(Book) };
}

/** Stores books as if they had come from the server, unless they say otherwise. */
export async function addBooks(
  { database, books }: Library,
  ...rows: readonly Partial<Book['raw']>[]
): Promise<Book[]> {
  return database.write(() => {
    // The title falls back to the row's id because titles are unique; the spread comes last so
    // that a row can override both defaults.
    const added = rows.map((row) => books.prepareCreateFromRaw({ title: row.id, _status: 'synced', ...row }));
    database.batch(added);
    return added;
  });
}
