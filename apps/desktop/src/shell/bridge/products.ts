/*
 * Deletes a product through the catalog and suggests names for a product code through the session.
 */
import type { PRODUCT_OPERATIONS } from '@marwinto/shared/bridge';
import type { CatalogRuns } from '../catalog-scope/index.ts';
import { suggestProductNamesInSession } from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import type { CatalogClient } from './catalog-client.ts';
import type { FamilyServices } from './family.ts';

export function productServices(catalog: CatalogClient, runs: CatalogRuns, session: DesktopSession) {
  return {
    // The rights are those that the server has confirmed, never the page's.
    deleteProductWithZeroing: (productBusinessId) =>
      catalog.run('zeroAndDeleteProduct', () => [productBusinessId, runs.getShopPermissionsContext()]),
    // The order matters: the catalog first gives the context for this code, which the service then
    // takes as input. If the catalog fails, the service isn't called.
    async suggestProductNames(code) {
      const existing = await catalog.run('nameSuggestionContext', [code]);
      return await suggestProductNamesInSession(session, code, existing);
    },
  } satisfies FamilyServices<typeof PRODUCT_OPERATIONS>;
}
