import {
  createSalesExchangeAdmin,
  listSalesExchangesPage,
  previewRefund,
  voidSalesExchangeAdmin,
} from '@marwinto/client-core/exchanges';
import { executeCommandAttempt } from '@marwinto/client-core/trading';
import type { EXCHANGE_OPERATIONS } from '@marwinto/shared/bridge';
import type { FamilyHandlers, HandlerDeps } from './family.ts';
import { assertAccepted, assertStillStands } from './other-tills.ts';

export function createExchangeHandlers(deps: HandlerDeps) {
  const { database, runtime, syncAfterOnlineWrite } = deps;
  return {
    previewRefund: async (scope, customerId, netAmount) =>
      previewRefund(database, scope, customerId, netAmount),
    async createSalesExchange(scope, input) {
      const booked = await executeCommandAttempt(
        database,
        scope,
        'createSalesExchange',
        input,
        (billNo) => createSalesExchangeAdmin(database, scope, { ...input, billNo }, runtime),
        { isExternallyPending: deps.isRetailPendingForBill(scope) },
      );
      await syncAfterOnlineWrite();
      return booked;
    },
    async voidSalesExchange(scope, billNo) {
      await assertStillStands(deps, scope, 'sales_exchanges', billNo);
      const startedAt = Date.now();
      await voidSalesExchangeAdmin(database, scope, billNo, runtime);
      await syncAfterOnlineWrite();
      assertAccepted(deps, scope, `退换货单 ${billNo}`, startedAt);
    },
    listSalesExchanges: (scope, keyword, options) =>
      listSalesExchangesPage(database, scope, keyword, options),
  } satisfies FamilyHandlers<typeof EXCHANGE_OPERATIONS>;
}
