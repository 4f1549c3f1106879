import { canPreviewReceiptSettlement } from '@marwinto/client-core/database';
import {
  executeFinanceWriteCommand,
  type FinanceWriteAction,
  listExpensesPage,
  listManualPaymentsPage,
  listManualReceiptsPage,
  loadPartnerUnsettledOrderCandidates,
} from '@marwinto/client-core/finance';
import { queryPartnerAccountBalance } from '@marwinto/client-core/reads';
import { confirmedRetailMode } from '@marwinto/client-core/tenant-settings';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  FINANCE_OPERATIONS,
  FinanceReceipt,
  SettlementPreviewAnswer,
} from '@marwinto/shared/bridge';
import type { FamilyHandlers, HandlerDeps } from './family.ts';

/** Handles money that comes in and goes out. */
export function createFinanceHandlers(deps: HandlerDeps) {
  const { database, runtime } = deps;

  const write = (scope: CatalogScope, action: FinanceWriteAction): Promise<FinanceReceipt> =>
    executeFinanceWriteCommand(database, scope, action, runtime, {
      isExternallyPending: deps.isRetailPendingForBill(scope),
    });
  /** Writes, and then fetches the rows that the server has written itself. */
  const writeAndFetch = async (scope: CatalogScope, action: FinanceWriteAction): Promise<FinanceReceipt> => {
    const receipt = await write(scope, action);
    await deps.syncAfterOnlineWrite();
    return receipt;
  };

  return {
    listReceipts: (scope, keyword, options) => listManualReceiptsPage(database, scope, keyword, options),
    listPayments: (scope, keyword, options) => listManualPaymentsPage(database, scope, keyword, options),
    listExpenses: (scope, keyword, options) => listExpensesPage(database, scope, keyword, options),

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
  } satisfies FamilyHandlers<typeof FINANCE_OPERATIONS>;
}

/** Reads what the partner owes and for which documents, to be shown before money is entered. */
function readSettlementPreview(
  { database }: HandlerDeps,
  { tenantId, shopId, permissions }: CatalogScope,
  direction: 'receipt' | 'payment',
  partnerId: string,
): SettlementPreviewAnswer {
  const isReceipt = direction === 'receipt';
  const retail = isReceipt && confirmedRetailMode(tenantId);
  const mayPreview = isReceipt
    ? canPreviewReceiptSettlement(permissions, retail)
    : matchesPermission(permissions, 'goods.purchase.create');
  if (!mayPreview) throw new Error('无权查看核销预览');
  if (retail) return { retail, balance: 0, candidates: [] };
  const partnerType = isReceipt ? 'customer' : 'supplier';
  const partner = { tenantId, shopId, partnerType, partnerId } as const;
  return {
    retail,
    balance: queryPartnerAccountBalance(database, partner),
    candidates: loadPartnerUnsettledOrderCandidates({ ...partner, database }),
  };
}
