import type { Database, ReadLocalEntries } from '@marwinto/object-store';
import { PENDING_TRADES_PREFIX } from '../online-trade.ts';

/** Of all attempts, of the numbers that lead to them, of the sale that the counter shows, and of trades without an answer. */
const KEY_PREFIXES = ['cmd-attempt', 'cashSale.', PENDING_TRADES_PREFIX];
/** Nobody sends a form again after so many others. */
const MOST_ENTRIES = 1000;

/** Goes on knowing what forms have sent to the file that this database replaces: none of it is to be booked again. */
export function takeOverCommandAttempts(
  { storage }: Pick<Database, 'storage'>,
  readPrevious: ReadLocalEntries,
): void {
  const entries = KEY_PREFIXES.flatMap((prefix) => readPrevious(prefix, MOST_ENTRIES).toReversed());
  storage.transaction(() => {
    for (const [key, text] of entries) {
      if (storage.getLocal(key) === null) storage.setLocal(key, text);
    }
  });
}
