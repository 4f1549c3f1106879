import { readFinancialDocument } from '@marwinto/client-core/finance';
import { mayViewPartners } from '@marwinto/client-core/reads';
import { readTodayDashboard, resolveReportShopScope } from '@marwinto/client-core/reports';
import { MAY_NOT, matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  FlowDocument,
  FlowDocumentRequest,
  REPORT_OPERATIONS,
} from '@marwinto/shared/bridge';
import type { FamilyHandlers, HandlerDeps } from './family.ts';

/** Handles the short reads for reports. The reports themselves are long reads. */
export function createReportHandlers(deps: HandlerDeps) {
  const { database, runtime } = deps;
  return {
    readTodayDashboard: (scope, day) => readTodayDashboard(database, scope, runtime, day),
    flowDocument: (scope, request) => readFlowDocument(deps, scope, request),
  } satisfies FamilyHandlers<typeof REPORT_OPERATIONS>;
}

/** Reads a document behind a report's figure, from all shops only for users who may see the reports of all. */
function readFlowDocument(
  { database }: HandlerDeps,
  scope: CatalogScope,
  { documentKind, id, allShops }: FlowDocumentRequest,
): FlowDocument {
  if (!matchesPermission(scope.permissions, 'reports.account.view')) throw new Error(MAY_NOT.readMoneyReport);
  const shopId = resolveReportShopScope(scope, allShops);
  const row = readFinancialDocument(database, documentKind, id, scope.tenantId, shopId);
  const { bill_no: billNo, amount, payment_method: method } = row;
  const document = { billNo, amount, method };
  if ('payee' in row) return { ...document, partner: row.payee, remark: row.description };
  const settled = { ...document, remark: row.remark, referenceNo: row.reference_no };
  if ('customer_name' in row) return { ...settled, partner: row.customer_name };
  return mayViewPartners(scope, 'supplier') ? { ...settled, partner: row.supplier_name } : settled;
}
