import type { STOCK_OPERATIONS } from '@marwinto/shared/bridge';
import type { CatalogClient } from './catalog-client.ts';
import type { FamilyServices } from './family.ts';
import { SHORT_LIMIT_MS, tryUpload } from './upload.ts';

export function stockServices(catalog: CatalogClient, getReachable: () => boolean | null) {
  const fetchNews = () => tryUpload(catalog, getReachable, { limitMs: SHORT_LIMIT_MS });
  return {
    async createInventoryCheck(input) {
      // The server drops a count whose goods another till has sold. Known here before, the sale refuses the count while
      // its lines are still in the form.
      await fetchNews();
      return await catalog.run('createInventoryCheck', [input]);
    },
    async voidInventoryCheck(billNo) {
      // Another till may have counted its goods since.
      await fetchNews();
      await catalog.run('voidInventoryCheck', [billNo]);
    },
  } satisfies FamilyServices<typeof STOCK_OPERATIONS>;
}
