import {
  canCreatePayment,
  canCreateStandaloneReceipt,
  canPreviewReceiptSettlement,
} from '@marwinto/client-core/database';
import {
  executeFinanceWriteCommand,
  executePartnerBackfillReconciliation,
  type FinanceWriteAction,
  listExpensesPage,
  listManualPaymentsPage,
  listManualReceiptsPage,
  loadPartnerReconciliationSnapshot,
  loadPartnerUnsettledOrderCandidates,
  OpeningBalanceAdjustmentService,
  readFinancialDocument,
} from '@marwinto/client-core/finance';
import {
  adjustPartnerOpeningBalanceAdmin,
  readPartnerOpeningBalanceAdmin,
} from '@marwinto/client-core/master-data';
import { mayViewPartners, queryPartnerAccountBalance } from '@marwinto/client-core/reads';
import { resolveReportShopScope } from '@marwinto/client-core/reports';
import { confirmedRetailMode } from '@marwinto/client-core/tenant-settings';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  FinanceReceipt,
  FlowDocument,
  FlowDocumentRequest,
  PartnerRef,
  SettlementPreviewAnswer,
} from '@marwinto/shared/bridge';
import type { CatalogHandlers, HandlerDeps } from './family.ts';

/** Money that comes in and goes out, and what partners owe. */
export function createFinanceHandlers(deps: HandlerDeps) {
  const { database, runtime } = deps;
  const openingBalances = new OpeningBalanceAdjustmentService(database, runtime.offlineWrites);

  const write = (scope: CatalogScope, action: FinanceWriteAction): Promise<FinanceReceipt> =>
    executeFinanceWriteCommand(database, scope, action, runtime, {
      isExternallyPending: deps.isRetailPendingForBill(scope),
    });
  /** The server writes rows of its own for these. */
  const writeAndFetch = async (scope: CatalogScope, action: FinanceWriteAction): Promise<FinanceReceipt> => {
    const receipt = await write(scope, action);
    await deps.syncAfterOnlineWrite();
    return receipt;
  };

  return {
    listReceipts: (scope, keyword, options) => listManualReceiptsPage(database, scope, keyword, options),
    listPayments: (scope, keyword, options) => listManualPaymentsPage(database, scope, keyword, options),
    listExpenses: (scope, keyword, options) => listExpensesPage(database, scope, keyword, options),
    flowDocument: (scope, request) => readFlowDocument(deps, scope, request),

    createReceipt: (scope, input) => {
      const action = { kind: 'createReceipt', input } as const;
      return input.isStoredValueTopUp ? writeAndFetch(scope, action) : write(scope, action);
    },
    createPayment: (scope, input) => write(scope, { kind: 'createPayment', input }),
    createExpense: (scope, input) => write(scope, { kind: 'createExpense', input }),
    voidReceiptDoc: (scope, billNo) => writeAndFetch(scope, { kind: 'voidReceiptDoc', billNo }),
    voidPaymentDoc: (scope, billNo) => write(scope, { kind: 'voidPaymentDoc', billNo }),
    voidExpenseDoc: (scope, billNo) => write(scope, { kind: 'voidExpenseDoc', billNo }),

    settlementPreview: (scope, direction, partnerId) =>
      readSettlementPreview(deps, scope, direction, partnerId),
    reconciliationPreview(scope, partner) {
      const canExecute = authorizeReconciliation(scope, partner);
      const { plan, partnerBalance: balance } = loadPartnerReconciliationSnapshot({
        database,
        ...placeOf(scope),
        ...partner,
      });
      return { canExecute, plan, balance };
    },
    async reconcilePartner(scope, partner) {
      if (!authorizeReconciliation(scope, partner)) throw new Error('无权执行历史核销');
      const { userId: operatedBy, permissions } = scope;
      const user = { ...placeOf(scope), operatedBy, permissions };
      return executePartnerBackfillReconciliation(runtime, { ...user, ...partner });
    },

    readPartnerOpeningBalance: (scope, partnerType, partnerId) =>
      readPartnerOpeningBalanceAdmin(openingBalances, scope, { partnerType, partnerId }),
    adjustPartnerOpeningBalance: (scope, partnerType, partnerId, targetAmount) =>
      adjustPartnerOpeningBalanceAdmin(openingBalances, scope, { partnerType, partnerId, targetAmount }),
  } satisfies Partial<CatalogHandlers>;
}

const placeOf = ({ tenantId, shopId }: CatalogScope) => ({ tenantId, shopId });
/** Of all shops only for those who may see the reports of all. */
function readFlowDocument(
  { database }: HandlerDeps,
  scope: CatalogScope,
  { documentKind, id, allShops }: FlowDocumentRequest,
): FlowDocument {
  if (!matchesPermission(scope.permissions, 'reports.account.view')) throw new Error('无权查看资金报表');
  const shopId = resolveReportShopScope(scope, allShops);
  const row = readFinancialDocument(database, documentKind, id, scope.tenantId, shopId);
  const { bill_no: billNo, amount, payment_method: method } = row;
  const document = { billNo, amount, method };
  if ('payee' in row) return { ...document, partner: row.payee, remark: row.description };
  const settled = { ...document, remark: row.remark, referenceNo: row.reference_no };
  if ('customer_name' in row) return { ...settled, partner: row.customer_name };
  return mayViewPartners(scope, 'supplier') ? { ...settled, partner: row.supplier_name } : settled;
}

/** What the partner owes and for which documents, before money is entered. */
function readSettlementPreview(
  { database }: HandlerDeps,
  scope: CatalogScope,
  direction: 'receipt' | 'payment',
  partnerId: string,
): SettlementPreviewAnswer {
  const { permissions } = scope;
  const isReceipt = direction === 'receipt';
  const retail = isReceipt && confirmedRetailMode(scope.tenantId);
  const mayPreview = isReceipt
    ? canPreviewReceiptSettlement(permissions, retail)
    : matchesPermission(permissions, 'goods.purchase.create');
  if (!mayPreview) throw new Error('无权查看核销预览');
  if (retail) return { retail, balance: 0, candidates: [] };
  const partnerType = isReceipt ? 'customer' : 'supplier';
  const partner = { ...placeOf(scope), partnerType, partnerId } as const;
  return {
    retail,
    balance: queryPartnerAccountBalance(database, partner),
    candidates: loadPartnerUnsettledOrderCandidates({ ...partner, database }),
  };
}

/** Answers whether the user may also run it. */
function authorizeReconciliation(
  { tenantId, permissions }: CatalogScope,
  { partnerType, partnerId }: PartnerRef,
): boolean {
  if (!partnerId || !['customer', 'supplier'].includes(partnerType)) throw new Error('请选择有效往来单位');
  const may = (permission: string) => matchesPermission(permissions, permission);
  const isCustomer = partnerType === 'customer';
  const canExecute = isCustomer ? canCreateStandaloneReceipt(may) : canCreatePayment(may);
  if (!canExecute && !may(isCustomer ? 'customer.view' : 'goods.purchase.view_supplier')) {
    throw new Error('无权查看往来核销');
  }
  if (isCustomer && confirmedRetailMode(tenantId)) throw new Error('零售储值模式不进行欠款核销');
  return canExecute;
}
