import type { Database, ReadLocalEntries } from '@marwinto/object-store';
import { PENDING_TRADES_PREFIX } from '../online-trade.ts';

/** The keys of attempts, of the numbers that lead to them, of the counter's shown sale and of open trades. */
const KEY_PREFIXES = ['cmd-attempt', 'cashSale.', PENDING_TRADES_PREFIX];
/** A form isn't sent again after so many others. */
const MOST_ENTRIES = 1000;

/** Copies the attempts from the file that this database replaces, so that none of them is booked a second time. */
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
