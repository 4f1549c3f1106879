import { type Database, readLocalEntries } from '@marwinto/object-store';

/** Of all attempts, of the numbers that lead to them, and of the sale that the counter shows. */
const KEY_PREFIXES = ['cmd-attempt', 'cashSale.'];
/** Nobody sends a form again after so many others. */
const MOST_ENTRIES = 1000;

/** Goes on knowing what forms have sent to the file that this database replaces: none of it is to be booked again. */
export function takeOverCommandAttempts({ storage }: Pick<Database, 'storage'>, previousFile: string): void {
  const entries = KEY_PREFIXES.flatMap((prefix) =>
    readLocalEntries(previousFile, prefix, MOST_ENTRIES).toReversed(),
  );
  storage.transaction(() => {
    for (const [key, text] of entries) {
      if (storage.getLocal(key) === null) storage.setLocal(key, text);
    }
  });
}
