import { canCreatePayment, canCreateStandaloneReceipt } from '@marwinto/client-core/database';
import {
  executePartnerBackfillReconciliation,
  loadPartnerReconciliationSnapshot,
  OpeningBalanceAdjustmentService,
} from '@marwinto/client-core/finance';
import {
  adjustPartnerOpeningBalanceAdmin,
  readPartnerOpeningBalanceAdmin,
} from '@marwinto/client-core/master-data';
import {
  deletePartnerAdmin,
  listPartnersPageForAdmin,
  savePartnerAdmin,
} from '@marwinto/client-core/partners';
import { confirmedRetailMode } from '@marwinto/client-core/tenant-settings';
import { matchesPermission } from '@marwinto/shared/access';
import type { CatalogScope, PARTNER_OPERATIONS, PartnerRef } from '@marwinto/shared/bridge';
import type { FamilyHandlers, HandlerDeps } from './family.ts';

/** Customers and suppliers, and what they owed before. */
export function createPartnerHandlers({ database, runtime }: HandlerDeps) {
  const openingBalances = new OpeningBalanceAdjustmentService(database, runtime.offlineWrites);
  return {
    listPartners: (scope, partnerType, keyword, options) =>
      listPartnersPageForAdmin(database, scope, partnerType, keyword, options),
    savePartner: (scope, input) => savePartnerAdmin(database, scope, input, runtime),
    deletePartner: async (scope, partnerType, id) =>
      void (await deletePartnerAdmin(scope, partnerType, id, runtime)),

    reconciliationPreview(scope, partner) {
      const canExecute = authorizeReconciliation(scope, partner);
      const { tenantId, shopId } = scope;
      const { plan, partnerBalance: balance } = loadPartnerReconciliationSnapshot({
        database,
        tenantId,
        shopId,
        ...partner,
      });
      return { canExecute, plan, balance };
    },
    async reconcilePartner(scope, partner) {
      if (!authorizeReconciliation(scope, partner)) throw new Error('无权执行历史核销');
      const { tenantId, shopId, userId: operatedBy, permissions } = scope;
      const user = { tenantId, shopId, operatedBy, permissions };
      return executePartnerBackfillReconciliation(runtime, { ...user, ...partner });
    },

    readPartnerOpeningBalance: (scope, partnerType, partnerId) =>
      readPartnerOpeningBalanceAdmin(openingBalances, scope, { partnerType, partnerId }),
    adjustPartnerOpeningBalance: (scope, partnerType, partnerId, targetAmount) =>
      adjustPartnerOpeningBalanceAdmin(openingBalances, scope, { partnerType, partnerId, targetAmount }),
  } satisfies FamilyHandlers<typeof PARTNER_OPERATIONS>;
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
