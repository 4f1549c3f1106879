import {
  listDocumentTimelineAdmin,
  listOperationLogsAdmin,
  listOperatorNames,
} from '@marwinto/client-core/document-center';
import { matchPurchaseImage } from '@marwinto/client-core/ocr';
import {
  PartnerStatements,
  readPartnerProductRanking,
  readRankedProductBills,
} from '@marwinto/client-core/partner-reports';
import {
  type ReportRuntime,
  readBusinessReports,
  readFigureDocuments,
  readProductDocuments,
  readPurchaseBreakdown,
  readReportAccountFlows,
  readSellerRanking,
  readSlowSellerDocuments,
  readStaffDocuments,
} from '@marwinto/client-core/reports';
import type { ClientRuntime } from '@marwinto/client-core/runtime';
import type { Database } from '@marwinto/object-store';
import type { LongReadName } from '@marwinto/shared/bridge';
import type { CatalogHandlers } from './family.ts';

/** Everything that long reads may use, because the second worker has nothing else. */
export interface LongReadDeps {
  readonly database: Database;
  readonly runtime: ReportRuntime & Pick<ClientRuntime, 'log' | 'partnerReports'>;
}

/** Reports, rankings, statements, the document centre, and what photographed notes mean. */
export function createLongReads({ database, runtime }: LongReadDeps): Pick<CatalogHandlers, LongReadName> {
  const statements = new PartnerStatements(database, runtime.partnerReports);
  return {
    listDocumentTimeline: (scope, options) => listDocumentTimelineAdmin(database, scope, options),
    listOperationLogs: (scope, options) => listOperationLogsAdmin(database, runtime.log, scope, options),
    listOperatorNames: (scope) => listOperatorNames(database, scope),

    readBusinessReports: (scope, filter) => readBusinessReports(database, scope, runtime, filter),
    readSellerRanking: (scope, filter) => readSellerRanking(database, scope, runtime, filter),
    figureDocuments: (scope, request) => readFigureDocuments(database, scope, request),
    purchaseBreakdown: (scope, range) => readPurchaseBreakdown(database, scope, range),
    accountFlows: (scope, { cursor, ...range }) => readReportAccountFlows(database, scope, range, cursor),
    staffDocuments: (scope, { staffId, ...range }) => readStaffDocuments(database, scope, range, staffId),
    productDocuments: (scope, { productBusinessId, ...range }) =>
      readProductDocuments(database, scope, range, productBusinessId),
    slowSellerDocuments: (scope, request) => readSlowSellerDocuments(database, scope, request),

    readPartnerStatement: (scope, partnerType, partnerId, options) =>
      statements.read(scope, { partnerType, partnerId }, options),
    async readPartnerProductRanking(scope, partnerType, partnerId, { limit, ...options }) {
      const partner = { partnerType, partnerId };
      const { partnerReports } = runtime;
      const ranking = await readPartnerProductRanking(database, scope, partner, partnerReports, options);
      return { ...ranking, items: ranking.items.slice(0, limit) };
    },
    rankedProductBills: (scope, request) =>
      readRankedProductBills(database, scope, runtime.partnerReports, request),

    matchPurchaseImage: (scope, input) => matchPurchaseImage(database, scope, input),
  };
}
