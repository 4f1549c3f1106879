import type { Database } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  AdminProductRecord,
  CatalogScope,
  PurchaseImageInput,
  PurchaseImageMatch,
} from '@marwinto/shared/bridge';
import { SUPPLIER_PARTNER_QUOTE_POLICY } from '@marwinto/shared/pricing';
import { loadPartnerQuotes } from '../partner-reports/index.ts';
import { hydrateAdminProductsByBusinessIds } from '../products/index.ts';
import { createProductSearchContext } from '../search/index.ts';
import { fetchPurchaseOcrCatalogCandidates, type PurchaseOcrCandidate } from './catalogue.ts';
import { selectBestOcrCandidate } from './matching.ts';

const MAX_CANDIDATES = 12;

/** The products that the lines of a photographed delivery note name. */
export function matchPurchaseImage(
  database: Database,
  scope: CatalogScope,
  { supplierId, rows }: PurchaseImageInput,
): PurchaseImageMatch {
  const needed = ['goods.purchase.create', 'goods.product.view'];
  if (!needed.every((permission) => matchesPermission(scope.permissions, permission))) {
    throw new Error('无权检索进货商品');
  }
  const { tenantId, shopId, defaultBaseUnit } = scope;
  const candidatesByCode = fetchPurchaseOcrCatalogCandidates(createProductSearchContext(database, tenantId), {
    proposedCodes: rows.map(({ code }) => code),
    supplierId,
    limit: MAX_CANDIDATES,
  });
  const candidates = [...candidatesByCode.values()].flat();
  const deals = loadPartnerQuotes(database, {
    ...SUPPLIER_PARTNER_QUOTE_POLICY,
    tenantId,
    shopId,
    partnerId: supplierId,
    productBusinessIds: [...new Set(candidates.map(({ productBusinessId }) => productBusinessId))],
  });
  const best = rows.map(({ code, ...written }) =>
    selectBestOcrCandidate({
      ...written,
      proposedCode: code,
      candidates: candidatesByCode.get(code.trim()) ?? [],
      supplierDealByProductBusinessId: deals.byProduct,
      preferredSupplierId: supplierId,
      tenantDefaultBaseUnit: defaultBaseUnit,
    }),
  );
  const idOf = ({ productBusinessId }: PurchaseOcrCandidate): string => productBusinessId;
  const named = best.map((match) => (match && !match.isOnlyFit ? match.named.map(idOf) : []));
  return {
    products: readOcrProducts(database, scope, [
      ...best.flatMap((match) => (match ? idOf(match.candidate) : [])),
      ...named.flat(),
    ]),
    matches: best.map((match) => (match?.isOnlyFit ? idOf(match.candidate) : null)),
    candidates: named,
  };
}

/** The products on sale among those that a document names, or all that there are. */
export function readOcrProducts(
  database: Database,
  scope: CatalogScope,
  productBusinessIds: readonly string[],
  withOffSale = false,
): readonly AdminProductRecord[] {
  const products = hydrateAdminProductsByBusinessIds(database, scope, [...new Set(productBusinessIds)]);
  return products.filter(({ status }) => withOffSale || status === 'active');
}
