import type { AdminProductRecord } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';

/** A sale waits for no more than one answer. */
const BATCH = 100;

/** The goods as they are now. Those that nobody answers for are left out. */
export async function readGoods(productIds: readonly string[]): Promise<readonly AdminProductRecord[]> {
  const products: AdminProductRecord[] = [];
  try {
    for (let from = 0; from < productIds.length; from += BATCH) {
      products.push(...(await account.ocrProducts(productIds.slice(from, from + BATCH), true)));
    }
  } catch {
    // The bill goes on with what it knows, as for whoever may not see the archive.
  }
  return products;
}
