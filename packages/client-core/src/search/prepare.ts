import { setImmediate } from 'node:timers/promises';
import type { Database } from '@marwinto/object-store';
import { prepareLineKeywords } from '../reads/index.ts';
import { preparePartnerNames } from '../text-search/index.ts';
import { productIndexOf } from './product-index/index.ts';
import { prepareShopActivity } from './shop-activity.ts';

/**
 * Prepares the search after opening, so that the first keystrokes needn't wait. Searches are right without it, and are
 * served between its steps.
 */
export async function prepareProductSearch(
  database: Database,
  tenantId: string,
  pause: () => Promise<unknown> = () => setImmediate(),
): Promise<void> {
  await productIndexOf(database).prepare(pause);
  await preparePartnerNames(database, pause);
  await prepareShopActivity(database, tenantId, pause);
  await prepareLineKeywords(database, tenantId, pause);
}
