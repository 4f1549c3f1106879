import {
  createPurchaseOrderAdmin,
  createPurchaseReturnAdmin,
  listPurchaseOrdersPage,
  listPurchaseRestockRecommendations,
  listPurchaseReturnsPage,
  voidPurchaseOrderAdmin,
  voidPurchaseOrderForCopy,
  voidPurchaseReturnAdmin,
} from '@marwinto/client-core/purchases';
import { executeCommandAttempt } from '@marwinto/client-core/trading';
import { matchesPermission } from '@marwinto/shared/access';
import type { CatalogScope, PURCHASE_OPERATIONS } from '@marwinto/shared/bridge';
import { bookInPlace } from './book-in-place.ts';
import type { FamilyHandlers, HandlerDeps } from './family.ts';

/** Handles purchases. What is written is sent with the next synchronisation. */
export function createPurchaseHandlers(deps: HandlerDeps) {
  const { database, runtime, archiveSearch, syncAfterOnlineWrite } = deps;
  return {
    listPurchaseOrders: (scope, keyword, options) =>
      seesPurchases(scope) ? listPurchaseOrdersPage(database, scope, keyword, options) : NOTHING,
    listPurchaseReturns: (scope, keyword, options) =>
      seesPurchases(scope) ? listPurchaseReturnsPage(database, scope, keyword, options) : NOTHING,
    createPurchaseOrder: (scope, input) =>
      bookInPlace(deps, scope, 'purchase_orders', input.replacesBillNo, () =>
        executeCommandAttempt(database, scope, 'createPurchaseOrder', input, (billNo) =>
          createPurchaseOrderAdmin(database, scope, { ...input, billNo }, runtime),
        ),
      ),
    voidPurchaseOrder: (scope, billNo, isReopened) =>
      isReopened
        ? voidPurchaseOrderForCopy(database, scope, billNo, runtime, syncAfterOnlineWrite)
        : voidPurchaseOrderAdmin(database, scope, billNo, runtime),
    createPurchaseReturn: (scope, input) =>
      executeCommandAttempt(database, scope, 'createPurchaseReturn', input, (billNo) =>
        createPurchaseReturnAdmin(database, scope, { ...input, billNo }, runtime),
      ),
    voidPurchaseReturn: async (scope, billNo) =>
      void (await voidPurchaseReturnAdmin(database, scope, billNo, runtime)),
    purchaseRestockRecommendations: async (scope, supplierId, limit) => ({
      recommendations: await listPurchaseRestockRecommendations(database, scope, supplierId, archiveSearch, {
        limit,
      }),
    }),
  } satisfies FamilyHandlers<typeof PURCHASE_OPERATIONS>;
}

/** A user can void purchases without the right to see them: his lists are empty. */
const NOTHING = { items: [], hasMore: false, nextOffset: 0 };
const seesPurchases = ({ permissions }: CatalogScope): boolean =>
  matchesPermission(permissions, 'goods.purchase.view');
