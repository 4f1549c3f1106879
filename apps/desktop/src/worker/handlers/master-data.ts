import {
  createMasterDataEntryAdmin,
  deleteMasterDataEntryAdmin,
  listMasterDataEntriesAdmin,
  updateMasterDataEntryAdmin,
} from '@marwinto/client-core/master-data';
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
  lookupProductByBarcodeForAdmin,
  readPurchaseAttributeSuggestionsAdmin,
  saveProductAdmin,
} from '@marwinto/client-core/products';
import { collectExistingProductsForSuggestion, readPartnerProductRanking } from '@marwinto/client-core/reads';
import { fetchProductSalesQuantity } from '@marwinto/client-core/reports';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  AttributeSuggestions,
  CatalogScope,
  MasterDataActions,
  PartnerListOptions,
} from '@marwinto/shared/bridge';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import type { HandlerDeps, Handlers, ViewPatch } from './family.ts';
import { processProductBatch, searchArchive } from './master-data-archive.ts';

/** Products, partners and the lists that they are described with. What is written leaves with the next synchronisation. */
export function createMasterDataHandlers(deps: HandlerDeps): Handlers<keyof MasterDataActions> {
  const { database, runtime, archiveSearch } = deps;
  const readSuggestions = keepAttributeSuggestions(database);

  async function readProductLists(scope: CatalogScope, keyword = ''): Promise<ViewPatch> {
    const seesSuppliers = matchesPermission(scope.permissions, 'goods.purchase.view_supplier');
    return {
      adminProducts: await listProductsForAdmin(database, scope, archiveSearch, keyword),
      attributeSuggestions: await readSuggestions(scope),
      ...(seesSuppliers && readPartnerList(deps, scope, 'supplier')),
    };
  }

  return {
    searchProducts: async (scope, { keyword, ...options }) => ({
      products: await listProductsForAdmin(database, scope, archiveSearch, keyword, options),
    }),
    lookupBarcode: (scope, { rawCode, prefix }) =>
      lookupProductByBarcodeForAdmin(database, scope, rawCode, { prefix }),
    searchPartners: (scope, { partnerType, keyword, limit }) => ({
      partners: listFinancePartners(database, scope, partnerType, keyword, { limit }),
    }),

    listProducts: (scope, { keyword }) => readProductLists(scope, keyword),
    async saveProduct(scope, { input }) {
      const { productBusinessId } = await saveProductAdmin(database, scope, input, runtime);
      return afterWrite(async () => {
        const [savedProduct] = hydrateAdminProductsByBusinessIds(database, scope, [productBusinessId]);
        return { savedProduct, ...(await readProductLists(scope)) };
      });
    },
    async deleteProduct(scope, { productBusinessId }) {
      await deleteProductAdmin(scope, productBusinessId, runtime);
      return afterWrite(() => readProductLists(scope));
    },
    async deleteProductWithZeroing(scope, { productBusinessId, ...shops }) {
      await deleteProductWithInventoryZeroingAdmin(scope, productBusinessId, runtime, shops);
      return afterWrite(() => readProductLists(scope));
    },
    async archiveProductPage(scope, filter) {
      const { items, nextCursor } = await searchArchive(deps, scope, filter);
      const ids = items.map(({ productBusinessId }) => productBusinessId);
      return { items: hydrateAdminProductsByBusinessIds(database, scope, ids), nextCursor };
    },
    async batchProductPage(scope, filter) {
      const { items, nextCursor } = await searchArchive(deps, scope, filter);
      return {
        items: items.map(({ productBusinessId: id, productCode: code }) => ({ id, code })),
        nextCursor,
      };
    },
    batchProducts: (scope, batch) => processProductBatch(deps, scope, batch),
    checkProductCodeConflict: (scope, check) => checkProductCodeConflictAdmin(database, scope, check),
    checkProductBarcodeConflict: (scope, check) => checkProductBarcodeConflictAdmin(database, scope, check),
    productSalesQuantity({ tenantId, shopId, permissions }, { productId }) {
      if (!matchesPermission(permissions, 'goods.product.view')) throw new Error('无权查看商品');
      return fetchProductSalesQuantity(database, { tenantId, shopId, productBusinessId: productId });
    },
    nameSuggestionContext({ tenantId, permissions }, { code }) {
      if (!matchesPermission(permissions, 'goods.product.create')) throw new Error('无权新建商品');
      return collectExistingProductsForSuggestion({ database, tenantId, currentProductCode: code });
    },

    listMasterData: (scope, { dataType }) => ({
      items: listMasterDataEntriesAdmin(database, scope, dataType),
    }),
    createMasterData: (scope, { input }) => createMasterDataEntryAdmin(runtime.masterData, scope, input),
    async updateMasterData(scope, { input }) {
      await updateMasterDataEntryAdmin(runtime.masterData, scope, input);
      return { ok: true };
    },
    async deleteMasterData(scope, { dataType: type, id }) {
      await deleteMasterDataEntryAdmin(runtime.masterData, scope, { type, id });
      return { ok: true };
    },

    listPartners: (scope, { partnerType, keyword, ...options }) =>
      readPartnerList(deps, scope, partnerType, keyword, options),
    async savePartner(scope, { input }) {
      await savePartnerAdmin(database, scope, input, runtime);
      return afterWrite(() => readPartnerList(deps, scope, input.partnerType));
    },
    async deletePartner(scope, { partnerType, id }) {
      await deletePartnerAdmin(scope, partnerType, id, runtime);
      return afterWrite(() => readPartnerList(deps, scope, partnerType));
    },
    async readPartnerProductRanking(scope, { partnerType, partnerId, ...options }) {
      const partner = { partnerType, partnerId };
      const { partnerReports } = runtime;
      return {
        ...readPartnerList(deps, scope, partnerType),
        partnerProductRanking: await readPartnerProductRanking(
          database,
          scope,
          partner,
          partnerReports,
          options,
        ),
      };
    },
  };
}

/** What was written stands: a list that can't be read must not make it look failed. */
async function afterWrite(read: () => ViewPatch | Promise<ViewPatch>): Promise<ViewPatch> {
  try {
    return await read();
  } catch {
    return {};
  }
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

function readPartnerList(
  { database }: HandlerDeps,
  scope: CatalogScope,
  partnerType: PartnerType,
  keyword = '',
  options: PartnerListOptions = {},
): ViewPatch {
  const { items, ...page } = listPartnersPageForAdmin(database, scope, partnerType, keyword, options);
  return partnerType === 'customer'
    ? { adminCustomers: items, adminCustomersPage: page }
    : { adminSuppliers: items, adminSuppliersPage: page };
}
