import { findLatestHeaderByBillNo, SalesOrder } from '@marwinto/client-core/database';
import { ensureStatementShareReady, ensureTicketShareReady } from '@marwinto/client-core/document-center';
import { assertMayViewStatement } from '@marwinto/client-core/partner-reports';
import { deleteProductWithInventoryZeroingAdmin } from '@marwinto/client-core/products';
import { collectExistingProductsForSuggestion } from '@marwinto/client-core/reads';
import { preparePreorderCheckoutInput } from '@marwinto/client-core/sales';
import { MAY_NOT, matchesPermission } from '@marwinto/shared/access';
import type { SHELL_ACTIONS } from '@marwinto/shared/bridge';
import { succeed } from './book-in-place.ts';
import { assertMayViewTicket, readDocumentTicket } from './document-tickets.ts';
import type { FamilyHandlers, HandlerDeps } from './family.ts';

/** Handles what the shell asks for before or after its own part of an operation. */
export function createShellHandlers(deps: HandlerDeps) {
  const { database, runtime } = deps;
  const requestSync = () => runtime.syncManager.sync({ reason: 'manual' });
  return {
    renderDocumentTicket: (scope, docKind, billNo, printContext) =>
      readDocumentTicket(deps, scope, docKind, billNo, printContext),
    async prepareShare(scope, target) {
      const { tenantId, shopId } = scope;
      if ('customerId' in target) {
        const { customerId } = target;
        assertMayViewStatement(scope, 'customer');
        await ensureStatementShareReady(database, requestSync, { tenantId, shopId, customerId });
        return;
      }
      const { billNo } = target;
      await assertMayViewTicket(deps, scope, 'salesOrder', billNo);
      const findHead = () => {
        const order = findLatestHeaderByBillNo(database, SalesOrder, { tenantId, billNo });
        return order?.shop_id === shopId ? order : undefined;
      };
      await ensureTicketShareReady(findHead, requestSync);
    },

    preparePreorderCheckout: (scope, input, preorderId) =>
      preparePreorderCheckoutInput(database, scope, input, runtime, preorderId),
    carryOverMoney: (scope, from, to) => succeed(deps, scope, { table: 'sales_orders', from, to }),

    zeroAndDeleteProduct: async (scope, productBusinessId, shops) =>
      void (await deleteProductWithInventoryZeroingAdmin(scope, productBusinessId, runtime, shops)),
    nameSuggestionContext({ tenantId, permissions }, code) {
      if (!matchesPermission(permissions, 'goods.product.create')) throw new Error(MAY_NOT.createProducts);
      return collectExistingProductsForSuggestion({ database, tenantId, currentProductCode: code });
    },
  } satisfies FamilyHandlers<typeof SHELL_ACTIONS>;
}
