import { generateId } from '../ids.ts';
import { openLibrary, Shelf } from './library.ts';

/**
 * Replaces all books by the next edition, over and over, until it is killed. Each batch creates, updates and destroys,
 * and prints the edition once it is stored.
 */
const BOOKS = 400;
const [file, shelfId] = process.argv.slice(2);
if (!file || !shelfId) throw new Error('The file and the id of the shelf are missing');

const { database, books } = openLibrary(file);
const shelf = database.collection(Shelf).find(shelfId);
for (;;) {
  const edition = Number(shelf.name) + 1;
  await database.write(() => {
    const old = books.query().models();
    database.batch([
      ...old.slice(BOOKS / 2).map((book) => book.prepareDestroyPermanently()),
      shelf.prepareUpdate((it) => {
        it.name = String(edition);
      }),
      ...old.slice(0, BOOKS / 2).map((book) =>
        book.prepareUpdate((it) => {
          it.pages = edition;
        }),
      ),
      ...Array.from({ length: BOOKS - Math.min(old.length, BOOKS / 2) }, () =>
        books.prepareCreate((book) => {
          book.title = generateId();
          book.pages = edition;
        }),
      ),
    ]);
  });
  process.stdout.write(`${edition}\n`);
}
