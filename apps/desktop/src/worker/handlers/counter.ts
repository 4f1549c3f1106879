import { hash } from 'node:crypto';
import { readGoodsNow } from '@marwinto/client-core/inventory';
import { readOcrProducts } from '@marwinto/client-core/ocr';
import { loadPartnerProductQuote, loadSaleProductQuoteBatch } from '@marwinto/client-core/partner-reports';
import { listFinancePartners, searchQuickCatalog } from '@marwinto/client-core/partners';
import { acknowledgeRetailPendingWithAttempt } from '@marwinto/client-core/pending-recovery';
import { listProductsForAdmin, lookUpTag } from '@marwinto/client-core/products';
import { mayPickPartners, mayViewPhones } from '@marwinto/client-core/reads';
import { browseSales, finishAttempt, submitSale } from '@marwinto/client-core/sales';
import { billGoodsFilters } from '@marwinto/client-core/search';
import { acknowledgeSyncNotices } from '@marwinto/client-core/sync';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  AdminProductRecord,
  BillGoods,
  CatalogScope,
  COUNTER_OPERATIONS,
  CounterNews,
  MarkedProduct,
  QuickCatalog,
} from '@marwinto/shared/bridge';
import { bookInPlace } from './book-in-place.ts';
import type { FamilyHandlers, HandlerDeps } from './family.ts';
import { adjustCustomerPoints, readCustomerPoints } from './points.ts';

export function createCounterHandlers(deps: HandlerDeps) {
  const { database, runtime, archiveSearch, syncAfterOnlineWrite } = deps;

  async function searchCatalog(
    scope: CatalogScope,
    keyword: string,
    goods?: BillGoods,
  ): Promise<QuickCatalog> {
    const { tenantId, shopId, permissions } = scope;
    const found = await searchQuickCatalog(database, tenantId, keyword, {
      shopId,
      allowPhoneSearch: mayViewPhones(scope, 'customer'),
      goods: billGoodsFilters(matchesPermission(permissions, 'sensitive.inventory.view'), goods),
    });
    return mayPickPartners(scope, 'customer') ? found : { ...found, customers: [] };
  }

  /** The archive's lists only for those who may see them. */
  async function readCounter(scope: CatalogScope, knownMarks: readonly string[] = []): Promise<CounterNews> {
    const { permissions } = scope;
    const may = (permission: string) => matchesPermission(permissions, permission);
    return {
      ...(await searchCatalog(scope, '')),
      ...(may('goods.product.view') && {
        adminProducts: markAll(await listProductsForAdmin(database, scope, archiveSearch, ''), knownMarks),
      }),
      ...(may('customer.view') && {
        // The archive's own list has sums as well, for which all customers would be read.
        adminCustomers: listFinancePartners(database, scope, 'customer'),
      }),
    };
  }

  return {
    readCounter,
    catalog: searchCatalog,
    async submit(scope, input) {
      const isExternallyPending = deps.isRetailPendingForBill(scope);
      const attempt = await bookInPlace(deps, scope, 'sales_orders', input.replacesBillNo, () =>
        submitSale(database, scope, input, runtime, { isExternallyPending }),
      );
      await syncAfterOnlineWrite();
      return attempt;
    },
    next: async (scope, requestId) =>
      void (await finishAttempt(database, scope, requestId, deps.isRetailPendingForBill(scope))),
    browse: (scope, filter) => browseSales(database, scope, filter),

    quote: async (scope, partnerId, productId, partnerType) => ({
      quote: await loadPartnerProductQuote(database, scope, { partnerId, productId, partnerType }),
    }),
    quoteBatch: async (scope, customerId, productIds, partnerType) => ({
      quotes: await loadSaleProductQuoteBatch(database, scope, { customerId, productIds, partnerType }),
    }),

    customerPoints: (scope, request) => readCustomerPoints(deps, scope, request),
    adjustCustomerPoints: (scope, request) => adjustCustomerPoints(deps, scope, request),

    searchProducts: async (scope, keyword, options) => ({
      products: await listProductsForAdmin(database, scope, archiveSearch, keyword, options),
    }),
    lookupBarcode: (scope, rawCode, prefix) => lookUpTag(database, scope, rawCode, prefix),
    ocrProducts: (scope, productIds, withOffSale) =>
      readOcrProducts(database, scope, productIds, withOffSale),
    searchPartners: (scope, partnerType, keyword, options) => ({
      partners: listFinancePartners(database, scope, partnerType, keyword, options),
    }),
    goodsNow: (scope, productIds) => readGoodsNow(database, scope, productIds),

    acknowledgeRetailPending: async (scope, operationId) =>
      (await acknowledgeRetailPendingWithAttempt(database, runtime.onlineTrade, scope, operationId)) ?? null,
    acknowledgeSyncNotices: (scope, { ids }) => acknowledgeSyncNotices(database, scope, ids),
  } satisfies FamilyHandlers<typeof COUNTER_OPERATIONS>;
}

/** A sale changes few products. To take all others in again would keep the page from the next customer's scans. */
function markAll(
  products: readonly AdminProductRecord[],
  knownMarks: readonly string[],
): readonly MarkedProduct[] {
  return products.map((product) => {
    const mark = hash('sha256', JSON.stringify(product), 'base64url');
    return knownMarks.includes(mark) ? { mark } : { mark, product };
  });
}
