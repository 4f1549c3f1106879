import {
  readPurchaseOrderPrefillAdmin,
  readSaleDeal,
  readSalesOrderPrefillAdmin,
} from '@marwinto/client-core/reads';
import type { DOCUMENT_OPERATIONS } from '@marwinto/shared/bridge';
import type { FamilyHandlers, HandlerDeps } from './family.ts';

export function createDocumentHandlers({ database }: HandlerDeps) {
  return {
    readOrderPrefill: (scope, docKind, billNo) =>
      docKind === 'purchaseOrder'
        ? readPurchaseOrderPrefillAdmin(database, scope, billNo)
        : readSalesOrderPrefillAdmin(database, scope, billNo),
    readSaleDeal: (scope, billNo) => readSaleDeal(database, scope, billNo),
  } satisfies FamilyHandlers<typeof DOCUMENT_OPERATIONS>;
}
