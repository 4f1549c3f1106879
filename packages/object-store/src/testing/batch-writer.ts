import { generateId } from '../ids.ts';
import { openLibrary, Shelf } from './library.ts';

/**
 * Replaces all books by the next edition, over and over, until it is killed. Each batch creates, updates and destroys,
 * and prints the edition once it is stored. Every other one is stored in steps, which a reader undoes now and then.
 */
const BOOKS = 400;
const [file, shelfId] = process.argv.slice(2);
if (!file || !shelfId) throw new Error('The file and the id of the shelf are missing');

const { database, books } = openLibrary(file);
const shelf = database.collection(Shelf).find(shelfId);
setInterval(() => books.query().count(), 20);
for (;;) {
  const edition = Number(shelf.name) + 1;
  const changes = await database.write(() => {
    const old = books.query().models();
    return [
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
    ];
  });
  const batch = () => {
    database.batch(changes);
    return true;
  };
  const isStored = edition % 2 === 1 && (await database.write(() => database.batchInSteps(changes, batch)));
  if (!isStored) await database.write(batch);
  process.stdout.write(`${edition}\n`);
}
