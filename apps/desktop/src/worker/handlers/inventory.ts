import { createHash } from 'node:crypto';
import {
  assessTransferStockRows,
  createInventoryCheckAdmin,
  createInventoryTransferAdmin,
  listInventoryChecksPage,
  listInventoryTransferShops,
  listInventoryTransfersPage,
  voidInventoryCheckAdmin,
  voidInventoryTransferAdmin,
} from '@marwinto/client-core/inventory';
import { listPartnersPageForAdmin } from '@marwinto/client-core/partners';
import { listProductsForAdmin } from '@marwinto/client-core/products';
import {
  createPurchaseOrderAdmin,
  createPurchaseReturnAdmin,
  listPurchaseOrdersPage,
  listPurchaseRestockRecommendations,
  listPurchaseReturnsPage,
  voidPurchaseOrderAdmin,
  voidPurchaseReturnAdmin,
} from '@marwinto/client-core/purchases';
import {
  listInventoryStockOverview,
  queryInventoryBySkuBusinessIds,
  readInventorySkuMovements,
} from '@marwinto/client-core/reads';
import { executeCommandAttempt } from '@marwinto/client-core/trading';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  InventoryActions,
  ListOptions,
  TransferStockAssessment,
  TransferStockInput,
} from '@marwinto/shared/bridge';
import type { HandlerDeps, Handlers, ViewPatch } from './family.ts';

/** Purchases, counts and transfers. What they write leaves with the next synchronisation. */
export function createInventoryHandlers(deps: HandlerDeps): Handlers<keyof InventoryActions> {
  const { database, runtime, archiveSearch } = deps;
  return {
    listPurchases: (scope, { keyword, options }) => readPurchaseLists(deps, scope, keyword, options),
    async createPurchaseOrder(scope, { input }) {
      await executeCommandAttempt(database, scope, 'createPurchaseOrder', input, (billNo) =>
        createPurchaseOrderAdmin(database, scope, { ...input, billNo }, runtime),
      );
      return afterWrite(readPurchaseLists(deps, scope));
    },
    async voidPurchaseOrder(scope, { billNo }) {
      await voidPurchaseOrderAdmin(database, scope, billNo, runtime);
      return afterWrite(readPurchaseLists(deps, scope));
    },
    async createPurchaseReturn(scope, { input }) {
      await executeCommandAttempt(database, scope, 'createPurchaseReturn', input, (billNo) =>
        createPurchaseReturnAdmin(database, scope, { ...input, billNo }, runtime),
      );
      return afterWrite(readPurchaseLists(deps, scope));
    },
    async voidPurchaseReturn(scope, { billNo }) {
      await voidPurchaseReturnAdmin(database, scope, billNo, runtime);
      return afterWrite(readPurchaseLists(deps, scope));
    },
    purchaseRestockRecommendations: async (scope, { supplierId, limit }) => ({
      recommendations: await listPurchaseRestockRecommendations(database, scope, supplierId, archiveSearch, {
        limit,
      }),
    }),

    listInventory: (scope, { keyword, options }) => readInventoryLists(deps, scope, keyword, options),
    readSkuMovements: async (scope, { keyword, skuBusinessId }) => ({
      ...(await readInventoryLists(deps, scope, keyword)),
      inventorySkuMovements: await readInventorySkuMovements(database, scope, skuBusinessId, runtime),
    }),
    async createInventoryCheck(scope, { input }) {
      await executeCommandAttempt(database, scope, 'createInventoryCheck', input, (billNo) =>
        createInventoryCheckAdmin(database, scope, { ...input, billNo }, runtime),
      );
      return afterWrite(readInventoryLists(deps, scope));
    },
    async voidInventoryCheck(scope, { billNo }) {
      await voidInventoryCheckAdmin(database, scope, billNo, runtime);
      return afterWrite(readInventoryLists(deps, scope));
    },
    assessTransfer: (scope, request) => assessTransfer(deps, scope, request),
    async createInventoryTransfer(scope, { input }) {
      await executeCommandAttempt(database, scope, 'createInventoryTransfer', input, (billNo) =>
        createInventoryTransferAdmin(database, scope, { ...input, billNo }, runtime),
      );
      return afterWrite(readInventoryLists(deps, scope));
    },
    async voidInventoryTransfer(scope, { billNo }) {
      await voidInventoryTransferAdmin(database, scope, billNo, runtime);
      return afterWrite(readInventoryLists(deps, scope));
    },
  };
}

/** What was written stands: a list that can't be read must not make it look failed. */
function afterWrite(lists: Promise<ViewPatch>): Promise<ViewPatch> {
  return lists.catch(() => ({}));
}

/** A user can void purchases without the right to see them: his lists are empty. */
async function readPurchaseLists(
  { database, archiveSearch }: HandlerDeps,
  scope: CatalogScope,
  keyword = '',
  options?: ListOptions,
): Promise<ViewPatch> {
  const may = (permission: string) => matchesPermission(scope.permissions, permission);
  const none = { items: [], hasMore: false, nextOffset: 0 };
  const seesPurchases = may('goods.purchase.view');
  const [orders, returns] = await Promise.all([
    seesPurchases ? listPurchaseOrdersPage(database, scope, keyword, options) : none,
    seesPurchases ? listPurchaseReturnsPage(database, scope, keyword, options) : none,
  ]);
  const suppliers = may('goods.purchase.view_supplier')
    ? await listPartnersPageForAdmin(database, scope, 'supplier')
    : undefined;
  return {
    purchaseOrders: orders.items,
    purchaseOrdersPage: pageOf(orders),
    purchaseReturns: returns.items,
    purchaseReturnsPage: pageOf(returns),
    ...(may('goods.product.view') && {
      adminProducts: await listProductsForAdmin(database, scope, archiveSearch, ''),
    }),
    ...(suppliers && {
      adminSuppliers: suppliers.items,
      adminSuppliersPage: { ...pageOf(suppliers), kpi: suppliers.kpi },
    }),
  };
}

async function readInventoryLists(
  { database, archiveSearch }: HandlerDeps,
  scope: CatalogScope,
  keyword = '',
  options?: ListOptions,
): Promise<ViewPatch> {
  const [inventoryStock, checks, transfers] = await Promise.all([
    listInventoryStockOverview(database, scope, archiveSearch, keyword),
    listInventoryChecksPage(database, scope, keyword, options),
    listInventoryTransfersPage(database, scope, keyword, options),
  ]);
  return {
    inventoryStock,
    inventoryChecks: checks.items,
    inventoryChecksPage: pageOf(checks),
    inventoryTransfers: transfers.items,
    inventoryTransfersPage: pageOf(transfers),
    transferShops: listInventoryTransferShops(database, scope),
    ...(matchesPermission(scope.permissions, 'goods.product.view') && {
      adminProducts: await listProductsForAdmin(database, scope, archiveSearch, ''),
    }),
  };
}

function pageOf({ hasMore, nextOffset }: { readonly hasMore: boolean; readonly nextOffset: number }) {
  return { hasMore, nextOffset };
}

function assessTransfer(
  { database }: HandlerDeps,
  { tenantId, shopId, permissions }: CatalogScope,
  { targetShopId, rows }: TransferStockInput,
): TransferStockAssessment {
  if (!matchesPermission(permissions, 'goods.inventory_transfer.create')) throw new Error('无权调拨库存');
  const skuIds = rows.map(({ skuId }) => skuId);
  const stock = queryInventoryBySkuBusinessIds(database, tenantId, shopId, skuIds);
  const assessment = assessTransferStockRows(
    { tenantId, sourceShopId: shopId, targetShopId },
    rows.map(({ skuId: skuBusinessId, label: productLabel, quantity }) => ({
      skuBusinessId,
      productLabel,
      quantity,
      inventory: stock.get(skuBusinessId) ?? 0,
    })),
    matchesPermission(permissions, 'sensitive.inventory.view'),
  );
  if (assessment.kind === 'ready') return assessment;
  return { ...assessment, key: createHash('sha256').update(assessment.key).digest('hex') };
}
