import { findLatestHeaderByBillNo, SalesOrder } from '@marwinto/client-core/database';
import {
  ensureStatementShareReady,
  ensureTicketShareReady,
  readPurchaseOrderPrefillAdmin,
  readSalesOrderPrefillAdmin,
} from '@marwinto/client-core/reads';
import { listDocumentTimelineAdmin, listOperationLogsAdmin } from '@marwinto/client-core/reads/timeline';
import {
  readBusinessReports,
  readPurchaseBreakdown,
  readReportAccountFlows,
  readSellerRanking,
  readStaffDocuments,
  readTodayDashboard,
} from '@marwinto/client-core/reports';
import { assertNoPendingChanges } from '@marwinto/client-core/sync';
import type { DocumentActions, ReportActions } from '@marwinto/shared/bridge';
import { readDocumentTicket } from './document-tickets.ts';
import type { HandlerDeps, Handlers } from './family.ts';

/** The document centre, tickets, what is shared, and the figures of the home screen. */
export function createDocumentHandlers(
  deps: HandlerDeps,
): Handlers<keyof DocumentActions | keyof ReportActions> {
  const { database, runtime } = deps;
  const requestSync = () => runtime.syncManager.sync({ reason: 'manual' });
  return {
    assertNoPendingChanges() {
      assertNoPendingChanges(database);
      return { ok: true };
    },

    documentTicket: (scope, request) => readDocumentTicket(deps, scope, request),
    async prepareShare(scope, request) {
      const { tenantId, shopId } = scope;
      if (request.target === 'statement') {
        const { customerId } = request;
        await ensureStatementShareReady(database, requestSync, { tenantId, shopId, customerId });
      } else {
        const { billNo } = request;
        const findHead = () => {
          const order = findLatestHeaderByBillNo(database, SalesOrder, { tenantId, billNo });
          return order?.shop_id === shopId ? order : undefined;
        };
        await ensureTicketShareReady(findHead, requestSync);
      }
      return { ok: true };
    },

    listDocumentTimeline: (scope, { options }) => listDocumentTimelineAdmin(database, scope, options),
    listOperationLogs: (scope, { options }) => listOperationLogsAdmin(runtime.log, scope, options),
    readOrderPrefill: (scope, { docKind, billNo }) =>
      docKind === 'purchaseOrder'
        ? readPurchaseOrderPrefillAdmin(database, scope, billNo)
        : readSalesOrderPrefillAdmin(database, scope, billNo),

    purchaseBreakdown: (scope, range) => readPurchaseBreakdown(database, scope, range),
    accountFlows: (scope, { cursor, ...range }) => readReportAccountFlows(database, scope, range, cursor),
    staffDocuments: (scope, { staffId, ...range }) => readStaffDocuments(database, scope, range, staffId),
    async readReports(scope, { filter }) {
      const todayDashboard = await readTodayDashboard(database, scope, runtime, filter.endDay);
      if (filter.todayOnly) return { todayDashboard };
      return {
        todayDashboard,
        businessReports: await readBusinessReports(database, scope, runtime, filter),
        sellerRanking: await readSellerRanking(database, scope, runtime, filter),
      };
    },
  };
}
