import { findLatestHeaderByBillNo, SalesOrder } from '@marwinto/client-core/database';
import { ensureStatementShareReady, ensureTicketShareReady } from '@marwinto/client-core/document-center';
import { assertMayViewStatement } from '@marwinto/client-core/partner-reports';
import {
  readPurchaseOrderPrefillAdmin,
  readSaleDeal,
  readSalesOrderPrefillAdmin,
} from '@marwinto/client-core/reads';
import { readTodayDashboard } from '@marwinto/client-core/reports';
import { assertNoPendingChanges } from '@marwinto/client-core/sync';
import { assertMayViewTicket, readDocumentTicket } from './document-tickets.ts';
import type { CatalogHandlers, HandlerDeps } from './family.ts';

/** Tickets, what is shared, and the figures of the home screen. */
export function createDocumentHandlers(deps: HandlerDeps) {
  const { database, runtime } = deps;
  const requestSync = () => runtime.syncManager.sync({ reason: 'manual' });
  return {
    assertNoPendingChanges() {
      assertNoPendingChanges(database);
      return { ok: true };
    },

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

    readOrderPrefill: (scope, docKind, billNo) =>
      docKind === 'purchaseOrder'
        ? readPurchaseOrderPrefillAdmin(database, scope, billNo)
        : readSalesOrderPrefillAdmin(database, scope, billNo),

    readSaleDeal: (scope, billNo) => readSaleDeal(database, scope, billNo),

    readTodayDashboard: (scope, day) => readTodayDashboard(database, scope, runtime, day),
  } satisfies Partial<CatalogHandlers>;
}
