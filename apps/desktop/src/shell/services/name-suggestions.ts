import { requestProductNameSuggestions } from '@marwinto/client-core/server';
import { MAY_NOT } from '@marwinto/shared/access';
import { runSessionGuardedRequest } from './guarded-requests.ts';
import type { MediaAiHost } from './hosts.ts';

/** At most three names for a new product, none of which the shop has already. */
export function suggestProductNamesInSession(
  host: MediaAiHost,
  productCode: string,
  existingProducts: readonly string[],
): Promise<readonly string[]> {
  return runSessionGuardedRequest(
    host,
    'goods.product.create',
    MAY_NOT.createProducts,
    '获取命名建议需要联网',
    async () => {
      // Imported here, because it brings the readings of all Chinese characters, for which no window should wait.
      const { extractProductNameSuggestionPinyin, normalizeSuggestedProductNameCandidates } = await import(
        '@marwinto/shared/product-identity'
      );
      const candidates = await requestProductNameSuggestions(host.clients.v2Client, {
        productCode,
        existingProducts: [...existingProducts],
        pinyinSyllables: [...extractProductNameSuggestionPinyin(productCode)],
        excludedCandidates: [],
      });
      return normalizeSuggestedProductNameCandidates(candidates, productCode, []);
    },
  );
}
