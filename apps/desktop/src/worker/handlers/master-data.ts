import {
  createMasterDataEntryAdmin,
  deleteMasterDataEntryAdmin,
  listMasterDataEntriesAdmin,
  updateMasterDataEntryAdmin,
} from '@marwinto/client-core/master-data';
import { readOcrProducts } from '@marwinto/client-core/ocr';
import {
  deletePartnerAdmin,
  listFinancePartners,
  listPartnersPageForAdmin,
  savePartnerAdmin,
} from '@marwinto/client-core/partners';
import {
  checkProductBarcodeConflictAdmin,
  checkProductCodeConflictAdmin,
  deleteProductAdmin,
  deleteProductWithInventoryZeroingAdmin,
  hydrateAdminProductsByBusinessIds,
  listProductsForAdmin,
  lookUpTag,
  readPurchaseAttributeSuggestionsAdmin,
  saveProductAdmin,
} from '@marwinto/client-core/products';
import { collectExistingProductsForSuggestion } from '@marwinto/client-core/reads';
import { fetchProductSalesQuantity } from '@marwinto/client-core/reports';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  AdminProductRecord,
  AttributeSuggestions,
  CatalogScope,
  ProductArchiveFilter,
  ProductArchivePage,
} from '@marwinto/shared/bridge';
import type { CatalogHandlers, HandlerDeps } from './family.ts';
import { processProductBatch, searchArchive } from './master-data-archive.ts';

/** Products, partners and the lists that they are described with. What is written leaves with the next synchronisation. */
export function createMasterDataHandlers(deps: HandlerDeps) {
  const { database, runtime, archiveSearch } = deps;
  const readSuggestions = keepAttributeSuggestions(database);

  function readSaved(scope: CatalogScope, businessId: string): AdminProductRecord | undefined {
    try {
      return hydrateAdminProductsByBusinessIds(database, scope, [businessId])[0];
    } catch {
      // What was written stands, and must not look failed.
      return undefined;
    }
  }

  async function readArchive(scope: CatalogScope, filter: ProductArchiveFilter): Promise<ProductArchivePage> {
    const { items, nextCursor } = await searchArchive(deps, scope, filter);
    const ids = items.map(({ productBusinessId }) => productBusinessId);
    const products = hydrateAdminProductsByBusinessIds(database, scope, ids);
    return { items: products, ...(nextCursor && { nextCursor }) };
  }

  return {
    searchProducts: async (scope, keyword, options) => ({
      products: await listProductsForAdmin(database, scope, archiveSearch, keyword, options),
    }),
    lookupBarcode: (scope, rawCode, prefix) => lookUpTag(database, scope, rawCode, prefix),
    ocrProducts: (scope, productIds, withOffSale) =>
      readOcrProducts(database, scope, productIds, withOffSale),
    searchPartners: (scope, partnerType, keyword, options) => ({
      partners: listFinancePartners(database, scope, partnerType, keyword, options),
    }),

    attributeSuggestions: readSuggestions,
    async saveProduct(scope, input) {
      const { productBusinessId: businessId } = await saveProductAdmin(database, scope, input, runtime);
      const product = readSaved(scope, businessId);
      return { businessId, ...(product && { product }) };
    },
    deleteProduct: async (scope, productBusinessId) =>
      void (await deleteProductAdmin(scope, productBusinessId, runtime)),
    zeroAndDeleteProduct: async (scope, productBusinessId, shops) =>
      void (await deleteProductWithInventoryZeroingAdmin(scope, productBusinessId, runtime, shops)),
    readProduct: (scope, productBusinessId) =>
      hydrateAdminProductsByBusinessIds(database, scope, [productBusinessId])[0] ?? null,
    archiveProductPage: readArchive,
    async batchProductPage(scope, filter) {
      const { items, ...page } = await readArchive(scope, filter);
      return {
        items: items.map(({ businessId: id, code, specMode, retailPrice, totalStock }) => ({
          ...{ id, code, specMode, retailPrice, totalStock },
        })),
        ...page,
      };
    },
    batchProducts: (scope, batch) => processProductBatch(deps, scope, batch),
    checkProductCodeConflict: (scope, check) => checkProductCodeConflictAdmin(database, scope, check),
    checkProductBarcodeConflict: (scope, check) => checkProductBarcodeConflictAdmin(database, scope, check),
    productSalesQuantity({ tenantId, shopId, permissions }, productId) {
      if (!matchesPermission(permissions, 'goods.product.view')) throw new Error('无权查看商品');
      return fetchProductSalesQuantity(database, { tenantId, shopId, productBusinessId: productId });
    },
    nameSuggestionContext({ tenantId, permissions }, code) {
      if (!matchesPermission(permissions, 'goods.product.create')) throw new Error('无权新建商品');
      return collectExistingProductsForSuggestion({ database, tenantId, currentProductCode: code });
    },

    listMasterData: (scope, dataType) => ({
      items: listMasterDataEntriesAdmin(database, scope, dataType),
    }),
    createMasterData: (scope, input) => createMasterDataEntryAdmin(runtime.masterData, scope, input),
    async updateMasterData(scope, input) {
      await updateMasterDataEntryAdmin(runtime.masterData, scope, input);
      return { ok: true };
    },
    async deleteMasterData(scope, type, id) {
      await deleteMasterDataEntryAdmin(runtime.masterData, scope, { type, id });
      return { ok: true };
    },

    listPartners: (scope, partnerType, keyword, options) =>
      listPartnersPageForAdmin(database, scope, partnerType, keyword, options),
    savePartner: (scope, input) => savePartnerAdmin(database, scope, input, runtime),
    deletePartner: async (scope, partnerType, id) =>
      void (await deletePartnerAdmin(scope, partnerType, id, runtime)),
  } satisfies Partial<CatalogHandlers>;
}

/** Suggestions save typing and change slowly, while counting them reads every purchase of half a year. */
const SUGGESTIONS_MS = 10 * 60_000;

function keepAttributeSuggestions(
  database: HandlerDeps['database'],
): (scope: CatalogScope) => Promise<AttributeSuggestions> {
  let kept: Promise<AttributeSuggestions> | undefined;
  let keptUntil = 0;
  return (scope) => {
    if (!kept || Date.now() > keptUntil) {
      keptUntil = Date.now() + SUGGESTIONS_MS;
      kept = readPurchaseAttributeSuggestionsAdmin(database, scope).catch(() => ({ colors: [], sizes: [] }));
    }
    return kept;
  };
}
