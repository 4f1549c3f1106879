import { acknowledgeSyncNotices } from '@marwinto/client-core/sync';
import { acknowledgeRetailPendingWithAttempt } from '@marwinto/client-core/trading/pending-recovery';
import type { CatalogActionKind, CatalogSessionActions } from '@marwinto/shared/bridge';
import { createDocumentHandlers } from './documents.ts';
import type { HandlerDeps, Handlers, ViewActionKind } from './family.ts';
import { createFinanceHandlers } from './finance.ts';
import { createInventoryHandlers } from './inventory.ts';
import { createMasterDataHandlers } from './master-data.ts';
import { createSalesHandlers } from './sales.ts';

/** Everything that the worker answers. */
export type CatalogHandlers = Handlers<CatalogActionKind>;

export function createHandlers(deps: HandlerDeps): CatalogHandlers {
  const sales = createSalesHandlers(deps);
  return {
    ...createSessionHandlers(deps, sales.refreshLists),
    ...sales.handlers,
    ...createMasterDataHandlers(deps),
    ...createInventoryHandlers(deps),
    ...createFinanceHandlers(deps),
    ...createDocumentHandlers(deps),
  };
}

/** What a synchronisation brings is on the counter's lists. The session itself runs it, before. */
function createSessionHandlers(
  { database, runtime }: HandlerDeps,
  refreshLists: ReturnType<typeof createSalesHandlers>['refreshLists'],
): Handlers<keyof CatalogSessionActions> {
  return {
    sync: refreshLists,
    upload: refreshLists,
    recoverRetailPending: () => ({}),
    async acknowledgeRetailPending(scope, { operationId }) {
      const trade = await acknowledgeRetailPendingWithAttempt(
        database,
        runtime.onlineTrade,
        scope,
        operationId,
      );
      return trade ? { acknowledgedRetail: trade } : {};
    },
    acknowledgeSyncNotices(scope, { ids }) {
      acknowledgeSyncNotices(database, scope, ids);
      return {};
    },
  };
}

const VIEW_KINDS: Readonly<Record<ViewActionKind, true>> = {
  sync: true,
  upload: true,
  recoverRetailPending: true,
  acknowledgeRetailPending: true,
  acknowledgeSyncNotices: true,

  submit: true,
  next: true,
  browse: true,
  lookup: true,
  void: true,
  ticket: true,
  previewReturn: true,
  return: true,
  previewExchange: true,
  exchange: true,
  collect: true,
  voidReceipt: true,
  createSalesExchange: true,
  voidSalesExchange: true,
  listSalesExchanges: true,

  listProducts: true,
  saveProduct: true,
  deleteProduct: true,
  deleteProductWithZeroing: true,
  listPartners: true,
  savePartner: true,
  deletePartner: true,
  readPartnerProductRanking: true,

  listPurchases: true,
  createPurchaseOrder: true,
  voidPurchaseOrder: true,
  createPurchaseReturn: true,
  voidPurchaseReturn: true,
  listInventory: true,
  readSkuMovements: true,
  createInventoryCheck: true,
  voidInventoryCheck: true,
  createInventoryTransfer: true,
  voidInventoryTransfer: true,

  listFinance: true,
  readPartnerStatement: true,
  readReports: true,
};

export function isViewKind(kind: CatalogActionKind): kind is ViewActionKind {
  return kind in VIEW_KINDS;
}
