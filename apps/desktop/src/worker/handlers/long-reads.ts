import { listDocumentTimelineAdmin, listOperationLogsAdmin } from '@marwinto/client-core/document-center';
import { readPartnerProductRanking, readPartnerStatement } from '@marwinto/client-core/reads';
import {
  type ReportRuntime,
  readBusinessReports,
  readPurchaseBreakdown,
  readReportAccountFlows,
  readSellerRanking,
  readStaffDocuments,
} from '@marwinto/client-core/reports';
import type { ClientRuntime } from '@marwinto/client-core/runtime';
import type { Database } from '@marwinto/object-store';
import type { LongReadName } from '@marwinto/shared/bridge';
import type { CatalogHandlers } from './family.ts';

/** All that these may use: the second worker has nothing else. */
export interface LongReadDeps {
  readonly database: Database;
  readonly runtime: ReportRuntime & Pick<ClientRuntime, 'log' | 'partnerReports'>;
}

/** Reports, rankings, statements and the document centre. */
export function createLongReads({ database, runtime }: LongReadDeps): Pick<CatalogHandlers, LongReadName> {
  return {
    listDocumentTimeline: (scope, options) => listDocumentTimelineAdmin(database, scope, options),
    listOperationLogs: (scope, options) => listOperationLogsAdmin(runtime.log, scope, options),

    readBusinessReports: (scope, filter) => readBusinessReports(database, scope, runtime, filter),
    readSellerRanking: (scope, filter) => readSellerRanking(database, scope, runtime, filter),
    purchaseBreakdown: (scope, range) => readPurchaseBreakdown(database, scope, range),
    accountFlows: (scope, { cursor, ...range }) => readReportAccountFlows(database, scope, range, cursor),
    staffDocuments: (scope, { staffId, ...range }) => readStaffDocuments(database, scope, range, staffId),

    readPartnerStatement: (scope, partnerType, partnerId, range = {}) =>
      readPartnerStatement(database, scope, { partnerType, partnerId }, runtime.partnerReports, range),
    readPartnerProductRanking: (scope, partnerType, partnerId, options) =>
      readPartnerProductRanking(database, scope, { partnerType, partnerId }, runtime.partnerReports, options),
  };
}
